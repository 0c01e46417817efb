// A linker handle: one program of up to two stages. Everything that linking finds out lives here; the shaders'
// compilers are only read.
#pragma once

#include <array>
#include <span>

#include "client/shaders/glsl/call_graph.h"

struct ShBindingTable;

namespace glsl {

// All symbols of one name in a stage.
struct LinkedSymbol {
  const Symbol* symbol = nullptr;  // the one with the largest array
  SymbolType type;
  ElementList elementsUsed;
  std::int32_t ilId = -1;      // its first register; -1: it has none
  std::int32_t component = 0;  // where a scalar that shares its register starts
};
using SymbolMap = std::map<std::string, LinkedSymbol>;

struct LinkedStage {
  bool present = false;
  CallGraphAnalyser callGraph;
  std::vector<const ZOXFunction*> globalScopes;
  SymbolMap uniforms, samplers, attributes, varyings, globals;
  bool usesFragCoord = false, hasLoop = false;
};

// One register of a fragment program's samplers, and where the program names it.
struct SamplerInfo {
  SymbolDimension dimension = DIMENSION_SCALAR;
  std::size_t declarationIndex = 0;
  std::vector<std::size_t> texturePositions;
};

class TZOXLinker : public TShHandleBase {
 public:
  TZOXLinker* getAsLinker() override { return this; }

  bool link(std::span<TZOXCompiler* const> compilers);

  std::array<std::vector<std::uint32_t>, 2> objectCode;
  std::array<int, 2> uniformStoreSize = {};
  int loopBits = 0;
  std::vector<ShUniformInfo> uniformList;
  std::vector<ShVaryingInfo> varyingList;
  std::vector<ShAttributeInfo> attributeList;
  std::vector<ShSamplerInfo> samplerList;

  const ShUniformInfo* findUniform(const char* name) const;
  const ShAttributeInfo* findAttribute(const char* name) const;
  // 0, or -1 for a unit that does not exist or is to hold textures of two kinds; nothing is changed then.
  int PatchSamplers(std::span<const int> units);

  // Stored for the caller; linking does not read them.
  const ShBindingTable *appAttributeBindings = nullptr, *fixedAttributeBindings = nullptr;
  std::span<const int> excludedAttributes;

 private:
  void clear();
  bool CheckUniformMatch(LinkedStage& vertex, LinkedStage& fragment);
  bool CheckVaryingMatch(LinkedStage& vertex, LinkedStage& fragment);
  void addVarying(const std::string& name, int type, int size, int ilId, int code);
  void CreateAttributeList(const SymbolMap& attributes);
  void CreateUniformList(const SymbolMap& vertex, const SymbolMap& fragment);
  void CreateSamplerList(const SymbolMap& vertex, const SymbolMap& fragment);
  const char* keep(std::string text) { return strings_.emplace_back(std::move(text)).c_str(); }

  std::deque<std::string> strings_;             // of the four lists
  std::vector<SamplerInfo> samplerRecords_;     // by the fragment stage's sampler number
  std::vector<std::int32_t> fragmentSamplers_;  // by entry of samplerList: its record; -1: only vertex shaders use it
};

// ---- The steps of a link, in their order ----

// Takes a symbol into the map. False after a message: another shader of the stage has the name for something else.
bool CheckTypeAddUnique(SymbolMap& map, const Symbol& symbol, TInfoSink& sink);
void AssignAttributeILIds(SymbolMap& attributes);
int AssignILIds(SymbolMap& map);
int AssignUniformILIds(SymbolMap& uniforms);  // returns how many registers they take

struct FinalCode {
  std::vector<std::uint32_t> tokens;
  int constants = 0;  // registers, uniforms included
  std::vector<SamplerInfo> samplers;
};
// False after a message.
bool generateFinalCode(const LinkedStage& stage, ShLanguage language, int uniformRegisters, TInfoSink& sink,
                       FinalCode& result);

}  // namespace glsl
