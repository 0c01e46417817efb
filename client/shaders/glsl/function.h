// What the code generator makes of a function: instructions whose registers count within the function. Only the linker
// knows every function and both stages; its tables say which registers of the program these are.
#pragma once

#include <deque>
#include <map>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include "client/shaders/glsl/emit_functions.h"

namespace glsl {

struct CallEntry {
  std::string callee;
  int index;                     // the linker's: the callee's place in the list of functions
  std::int32_t resultRegisters;  // as the caller has declared the function; names tell only the parameters
};

// Copies of a stage's symbols, one for each name, which linking numbers anew: the shaders keep theirs, so that they can
// be part of other programs.
using SymbolMap = std::map<std::string, Symbol>;
// Null: the map has none of that name.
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
  std::vector<CallEntry> calls;  // an instruction has the index of its entry
  std::vector<Symbol*> uniforms, varyings, attributes, globals, samplers, outputs;
  std::vector<std::uint32_t> samplerArguments;  // what its calls pass, in the order of the calls
  std::vector<const Symbol*> addressedArrays;   // temporaries that only a run-time index reaches: they stay in a row

  std::int32_t floatConstantCount = 0, attributeRegisters = 0, uniformRegisters = 0, varyingRegisters = 0,
               globalTempRegisters = 0, samplerCount = 0, tempRegisters = 0, samplerParameterCount = 0;
  std::int32_t argumentRegisters = 0;  // of the call, or of the return, that is being generated
  std::int32_t argumentSpace = 0;      // as many as its own parameters and results may need
  bool usesFragCoord = false;

  // While it is generated
  Symbol* constantTableSymbols[2] = {};
  Symbol* killRegister = nullptr;
  Operand returnFlag;  // above zero after a return that something can follow
  bool returned = false, hasEarlyReturn = false;
  std::unordered_map<long long, Symbol*> symbolMap;  // by the front end's id

  // While it is linked: the program's registers by the function's. generateTables starts a new link.
  void generateTables(const SymbolMap& uniformMap, const SymbolMap& varyingMap, const SymbolMap& globalMap,
                      const SymbolMap& attributeMap, const SymbolMap& samplerMap);
  std::vector<int> uniformIds, uniformFields, varyingIds, attributeIds, globalIds, samplerIds;
  std::size_t samplerArgumentCursor = 0;
  std::vector<int> boundSamplers;  // by sampler parameter: the program's sampler
};

// Marks the fragment as discarded once it is below zero. No shader can declare a name like this.
inline constexpr const char* killRegisterName = "$kill";

}  // namespace glsl
