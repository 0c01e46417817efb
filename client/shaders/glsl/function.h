// The code of one function, with register numbers that are local to it. The linker, which knows all functions and both
// stages, has tables that map them to the program's registers.
#pragma once

#include <deque>
#include <map>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include "client/shaders/glsl/emission.h"

namespace glsl {

struct CallEntry {
  std::string callee;
  int index;                     // set by the linker: the callee's index in the list of functions
  std::int32_t resultRegisters;  // as declared for the caller; the name encodes only the parameters
};

// A program's copies of the shaders' symbols, by name. The linker assigns registers in these copies, so that the
// shaders can be part of other programs.
using SymbolMap = std::map<std::string, Symbol>;
// Null: no symbol of that name.
template <class Map>
auto findSymbol(Map& map, const std::string& name) {
  const auto found = map.find(name);
  return found == map.end() ? nullptr : &found->second;
}
std::set<std::string> namesOf(const SymbolMap& a, const SymbolMap& b);

struct ZOXFunction {
  std::string name;                  // with its parameter types: "main(", "f(f1;vf2;"
  std::int32_t resultRegisters = 0;  // 0: void
  Tokens code, constantCode;
  std::vector<CallEntry> calls;  // IL_CALL has an index into it
  std::vector<Symbol*> uniforms, varyings, attributes, globals, samplers, outputs;
  std::vector<std::uint32_t> samplerArguments;  // passed by its calls, in the order of the calls
  std::vector<const Symbol*> addressedArrays;   // with run-time indices: their temporaries must stay consecutive

  std::int32_t floatConstantCount = 0, attributeRegisters = 0, uniformRegisters = 0, varyingRegisters = 0,
               globalTempRegisters = 0, samplerCount = 0, tempRegisters = 0, samplerParameterCount = 0;
  std::int32_t argumentRegisters = 0;  // of the call or return that is being generated
  std::int32_t argumentSpace = 0;      // most argument registers that its own parameters and result need
  bool usesFragCoord = false;

  // Used while code is generated
  Symbol* constantTableSymbols[2] = {};
  Symbol* killRegister = nullptr;
  Operand returnFlag;  // above 0.0 after an early return
  bool returned = false, hasEarlyReturn = false;
  std::unordered_map<long long, Symbol*> symbolMap;  // by the front end's id

  // Used while it is linked: tables from the function's registers to the program's. generateTables starts a new link.
  void generateTables(const SymbolMap& uniformMap, const SymbolMap& varyingMap, const SymbolMap& globalMap,
                      const SymbolMap& attributeMap, const SymbolMap& samplerMap);
  std::vector<int> uniformIds, uniformFields, varyingIds, attributeIds, globalIds, samplerIds;
  std::size_t samplerArgumentCursor = 0;
  std::vector<int> boundSamplers;  // by sampler parameter: the program's sampler
};

// Temporary that discards the fragment when it is below 0.0. Shaders cannot declare a name with a '$'.
inline constexpr const char* killRegisterName = "$kill";

}  // namespace glsl
