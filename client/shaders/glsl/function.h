// What the code generator makes of a shader: instructions that name symbols instead of registers. Only the linker knows
// every function and both stages, and gives the registers their numbers; it changes nothing here, so a shader can be
// part of any number of programs and be linked again.
#pragma once

#include <deque>
#include <string>
#include <vector>

#include "client/shaders/glsl/symbol.h"

namespace glsl {

struct Reference {
  const Symbol* symbol = nullptr;   // null: reads only the constants 0.0 and 1.0
  std::int32_t offset = 0;          // registers from the symbol's first
  std::uint32_t modifier = 0;       // of the shader language, for a source or a destination
  const Symbol* address = nullptr;  // a scalar whose value is added to the register number
};

// A call's operand is in the label's place the index of its CallSite. A lookup has its sampler in sources[2].
struct Instruction {
  std::uint32_t token = 0;
  std::uint32_t call = 0;
  Reference destination;
  Reference sources[3];
};

struct CallSite {
  std::string callee;
  std::int32_t resultRegisters = 0;  // as the caller has declared the function; names tell only the parameters
  std::vector<Reference> samplers;   // by parameter; the others have no symbol
};

struct ZOXFunction {
  std::string name;  // with its parameter types: "main(", "f(f1;vf2;"
  std::vector<Instruction> code;
  std::vector<CallSite> calls;
  std::vector<const Symbol*> parameters;
  const Symbol* result = nullptr;
  std::vector<Symbol*> interface;  // uniforms, samplers, attributes, varyings, outputs and globals that it uses
};

// Marks the fragment as discarded once it is below zero. No shader can declare a name like this.
inline constexpr const char* killRegisterName = "$kill";

}  // namespace glsl
