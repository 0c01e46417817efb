// Linker for one program of up to two stages. It works on copies of the shaders' symbols, and each link resets the
// other state that it keeps in their functions, so a shader can be part of several programs.
#pragma once

#include <array>

#include "client/shaders/glsl/call_graph.h"

namespace glsl {

// A sampler register, and the tokens of the program that refer to it.
struct SamplerInfo {
  SymbolDimension dimension;
  std::size_t declarationIndex;
  std::vector<std::size_t> texturePositions;
};

struct StageCode;

struct LinkedStage {
  bool present = false;
  bool unrolls = true;                  // all its shaders were compiled with unrollLoops
  std::vector<ZOXFunction*> functions;  // initialisers of globals (last shader first), main, all called functions
  std::size_t globalCount = 0;          // number of initialisers among them
  SymbolMap uniforms, samplers, varyings, outputs, globals;
  bool usesFragCoord = false;

  std::int32_t reserved = 0;    // temporaries for call arguments
  std::int32_t globalsEnd = 0;  // first temporary after the globals
  std::int32_t uniformsEnd = 0;
  std::vector<std::int32_t> temporaryBases, constantBases;  // by function: offsets of its register numbers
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
  // Takes one texture unit per sampler, in the order of the sampler list. -1, without any change: a unit does not
  // exist, or samplers of different types have the same one.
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
  Texts texts;                              // strings of the four lists
  std::vector<SamplerInfo> samplerRecords;  // of the fragment stage, by sampler register
  int loopBits = 0;
};

// ---- Steps of a link ----

// Merges the symbols into the map. False, with a message: declarations of the same name conflict.
bool CheckTypeAddUnique(SymbolMap& map, const std::vector<Symbol*>& symbols, TInfoSink& sink);
// These assign registers and return the first free one.
int AssignAttributeILIds(SymbolMap& attributes);
int AssignILIds(SymbolMap& map, int first);
int AssignUniformILIds(SymbolMap& uniforms, int first);

// Code before and after a stage's functions (stage_frame.cpp).
void declareAttributes(const SymbolMap& attributes, Tokens& declarations);
void declareInputs(LinkedStage& stage);  // built-in varyings and gl_FragCoord
void declareVaryings(LinkedStage& vertex, LinkedStage& fragment, std::int32_t registers);
void declareSamplers(LinkedStage& stage, std::vector<SamplerInfo>& records);
void writeFrame(LinkedStage& stage);
void WriteDummyFragmentOutput(Tokens& code);

// Generates the stage's instructions, with calls inlined and, where possible, without loops and branches. False: error,
// with a message.
bool generateInstructions(const LinkedStage& stage, ShLanguage language, StageCode& code, TInfoSink& sink);
// Writes the stage's program. Returns the number of its constant registers, including uniforms; -1: error, with a
// message.
int generateFinalCode(const LinkedStage& stage, ShLanguage language, StageCode& code,
                      std::vector<SamplerInfo>& samplerRecords, Tokens& stageCode, TInfoSink& sink);

}  // namespace glsl
