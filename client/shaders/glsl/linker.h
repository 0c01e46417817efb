// The linker: one program of up to two stages. It works on copies of the shaders' symbols; what else it notes in their
// functions is made anew by each link, so a shader can be part of any number of programs.
#pragma once

#include <array>

#include "client/shaders/glsl/call_graph.h"

namespace glsl {

// One register of a fragment program's samplers, and where the program names it.
struct SamplerInfo {
  SymbolDimension dimension;
  std::size_t declarationIndex;
  std::vector<std::size_t> texturePositions;
};

struct StageCode;

struct LinkedStage {
  bool present = false;
  bool unrolls = true;                  // all its shaders were compiled so
  std::vector<ZOXFunction*> functions;  // initialisers of globals, the shader attached last first; main; what it calls
  std::size_t globalCount = 0;          // of them: initialisers
  SymbolMap uniforms, samplers, varyings, outputs, globals;
  bool usesFragCoord = false;

  std::int32_t reserved = 0;    // temporaries for the arguments of calls
  std::int32_t globalsEnd = 0;  // the first temporary behind the globals
  std::int32_t uniformsEnd = 0;
  std::vector<std::int32_t> temporaryBases, constantBases;  // by function; what is added to its own numbers
  std::int32_t temporariesEnd = 0;

  Tokens declarations, outputDeclarations, closingCode;
};

class TZOXLinker : public TLinker {
 public:
  bool link(std::span<TCompiler* const> compilers) override;

  const std::uint32_t* getObjectCode(int language) const override;
  int getObjectCodeSize(int language) const override;
  int GetUniformOffset(const char* name, int language) const override;
  int GetUniformType(const char* name, int language) const override;
  int GetAttributeOffset(const char* name, int language) const override;
  int GetAttributeType(const char* name, int language) const override;
  int GetUniformStoreSize(int language) const override;
  void GetUniformList(unsigned& count, const ShUniformInfo** list) const override;
  void GetAttributeList(unsigned& count, const ShAttributeInfo** list) const override;
  void GetVaryingList(unsigned& count, const ShVaryingInfo** list) const override;
  void GetSamplerList(unsigned& count, const ShSamplerInfo** list) const override;
  // Takes the texture units in the order of the list. -1 for a unit that does not exist or is to hold textures of two
  // kinds; nothing is changed then.
  int PatchSamplers(unsigned count, const int* units) override;
  int GetHasLoop() const override { return loopBits; }

 private:
  void clear();
  bool collectFunctions(std::span<TCompiler* const> compilers, std::array<LinkedStage, 2>& stages);
  bool collectSymbols(LinkedStage& stage, SymbolMap& attributes);
  bool CheckUniformMatch(SymbolMap& vertex, SymbolMap& fragment);
  bool generateStages(std::array<LinkedStage, 2>& stages, const SymbolMap& attributes);
  bool CheckVaryingMatch(SymbolMap& vertex, SymbolMap& fragment, const SymbolMap& vertexGlobals);
  void addVarying(const std::string& name, const Symbol& symbol, int size, int ilId, int code);
  void CreateAttributeList(const SymbolMap& attributes);
  void CreateUniformList(const SymbolMap& vertex, const SymbolMap& fragment);
  void CreateSamplerList(const SymbolMap& vertex, const SymbolMap& fragment);

  std::array<Tokens, 2> objectCode;
  std::array<CallGraphAnalyser, 2> callGraph;
  std::array<int, 2> uniformStoreSize = {};
  std::vector<ShUniformInfo> uniformList;
  std::vector<ShVaryingInfo> varyingList;
  std::vector<ShAttributeInfo> attributeList;
  std::vector<ShSamplerInfo> samplerList;
  Texts texts;                              // of the four lists
  std::vector<SamplerInfo> samplerRecords;  // by the fragment stage's sampler register
  int loopBits = 0;
};

// ---- The steps of a link ----

// Takes symbols into the map. False after a message: another shader of the stage has a name for something else.
bool CheckTypeAddUnique(SymbolMap& map, const std::vector<Symbol*>& symbols, TInfoSink& sink);
// They return the first register that is free.
int AssignAttributeILIds(SymbolMap& attributes);
int AssignILIds(SymbolMap& map, int first);
int AssignUniformILIds(SymbolMap& uniforms, int first);

// What stands before and behind a stage's functions (stage_frame.cpp).
void declareAttributes(const SymbolMap& attributes, Tokens& declarations);
void declareInputs(LinkedStage& stage);  // that have names of GL's
void declareVaryings(LinkedStage& vertex, LinkedStage& fragment, std::int32_t registers);
void declareSamplers(LinkedStage& stage, std::vector<SamplerInfo>& records);
void writeFrame(LinkedStage& stage);
void WriteDummyFragmentOutput(Tokens& code);

// The stage's instructions, as straight as they get. False after a message.
bool gatherCode(const LinkedStage& stage, ShLanguage language, StageCode& code, TInfoSink& sink);
// Writes the stage's program. Returns how many constant registers it has, uniforms included, or -1 after a message.
int generateFinalCode(const LinkedStage& stage, ShLanguage language, StageCode& code,
                      std::vector<SamplerInfo>& samplerRecords, Tokens& stageCode, TInfoSink& sink);

}  // namespace glsl
