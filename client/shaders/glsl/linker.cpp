#include <algorithm>

#include "client/shaders/glsl/linked_code.h"

namespace glsl {

namespace {

// Gives each function its own range of registers, and fills the tables that map its register numbers to the program's.
void numberRegisters(LinkedStage& stage, const SymbolMap& attributes) {
  std::int32_t temporaries = stage.globalsEnd - ownTemporaries, constants = stage.uniformsEnd;
  for (ZOXFunction* function : stage.functions) {
    stage.temporaryBases.push_back(temporaries);
    stage.constantBases.push_back(constants);
    temporaries += function->tempRegisters;
    constants += function->floatConstantCount;
    function->generateTables(stage.uniforms, stage.varyings, stage.globals, attributes, stage.samplers);
  }
  stage.temporariesEnd = temporaries + ownTemporaries;
}

}  // namespace

void TZOXLinker::clear() {
  objectCode = {};
  for (CallGraphAnalyser& graph : callGraph) graph.clear();
  uniformStoreSize = {};
  uniformList.clear();
  varyingList.clear();
  attributeList.clear();
  samplerList.clear();
  samplerRecords.clear();
  texts.clear();
}

bool TZOXLinker::collectFunctions(std::span<TCompiler* const> compilers, std::array<LinkedStage, 2>& stages) {
  loopBits = 0;
  for (TCompiler* compiler : compilers) {
    LinkedStage& stage = stages[compiler->language];
    stage.present = true;
    stage.unrolls &= compiler->unrollsLoops();
    if (compiler->hasLoop) loopBits |= 1 << compiler->language;
    stage.functions.insert(stage.functions.begin(), &compiler->globalScope);
    if (!callGraph[compiler->language].addFunctionSet(compiler->functions, infoSink)) return false;
  }
  for (const ShLanguage language : {SH_VERTEX, SH_FRAGMENT}) {
    LinkedStage& stage = stages[language];
    if (!stage.present) continue;
    if (!callGraph[language].resolve(stage.functions, infoSink)) return false;
    stage.globalCount = stage.functions.size();
    const std::vector<ZOXFunction*>& called = callGraph[language].getFunctions();
    stage.functions.insert(stage.functions.end(), called.begin(), called.end());
  }
  return true;
}

// Collects the symbols of all functions. False: declarations conflict. All lists are checked, to report other conflicts
// too.
bool TZOXLinker::collectSymbols(LinkedStage& stage, SymbolMap& attributes) {
  bool fits = true;
  for (const ZOXFunction* function : stage.functions) {
    fits &= CheckTypeAddUnique(stage.varyings, function->varyings, infoSink);
    fits &= CheckTypeAddUnique(stage.uniforms, function->uniforms, infoSink);
    fits &= CheckTypeAddUnique(attributes, function->attributes, infoSink);
    fits &= CheckTypeAddUnique(stage.outputs, function->outputs, infoSink);
    fits &= CheckTypeAddUnique(stage.samplers, function->samplers, infoSink);
    fits &= CheckTypeAddUnique(stage.globals, function->globals, infoSink);
    stage.usesFragCoord |= function->usesFragCoord;
    stage.reserved = std::max(stage.reserved, function->argumentSpace);
  }
  stage.globalsEnd = AssignILIds(stage.globals, stage.reserved);
  return fits;
}

// The code shows which elements of uniform arrays are used. Both stages must agree on them, so uniforms get their final
// registers in a second pass.
bool TZOXLinker::generateStages(std::array<LinkedStage, 2>& stages, const SymbolMap& attributes) {
  std::array<StageCode, 2> code;
  std::array<std::vector<SamplerInfo>, 2> records;
  for (const ShLanguage language : {SH_VERTEX, SH_FRAGMENT}) {
    LinkedStage& stage = stages[language];
    AssignILIds(stage.samplers, 0);
    stage.uniformsEnd = AssignUniformILIds(stage.uniforms, 0);
    if (!stage.present) continue;
    numberRegisters(stage, attributes);
    declareSamplers(stage, records[language]);
    writeFrame(stage);
    if (!generateInstructions(stage, language, code[language], infoSink)) return false;
    findUsedElements(code[language], stage.uniforms);
  }
  placeVaryings(stages[SH_VERTEX], code[SH_VERTEX], stages[SH_FRAGMENT], code[SH_FRAGMENT]);
  CheckUniformMatch(stages[SH_VERTEX].uniforms, stages[SH_FRAGMENT].uniforms);
  for (const ShLanguage language : {SH_VERTEX, SH_FRAGMENT}) {
    moveUniforms(code[language], stages[language].uniforms);
    if (!stages[language].present) continue;
    uniformStoreSize[language] = generateFinalCode(stages[language], language, code[language], records[language],
                                                   objectCode[language], infoSink);
    if (uniformStoreSize[language] < 0) return false;
  }
  samplerRecords = std::move(records[SH_FRAGMENT]);  // only its samplers get texture units
  return true;
}

bool TZOXLinker::link(std::span<TCompiler* const> compilers) {
  clear();
  std::array<LinkedStage, 2> stages;
  auto& [vertex, fragment] = stages;
  SymbolMap attributes;
  if (!collectFunctions(compilers, stages)) return false;

  bool fits = true;
  for (LinkedStage& stage : stages) fits &= collectSymbols(stage, attributes);
  if (fragment.globals.contains("gl_FragColor") && fragment.globals.contains("gl_FragData")) {
    infoSink.info += "Shader wrote to 'gl_FragColor' and 'gl_FragData', only one can be written to.\n";
    return false;
  }
  if (vertex.present && !vertex.outputs.contains("gl_Position")) {
    infoSink.info += "The vertex shader does not write gl_Position.\n";
    return false;
  }
  fits &= CheckVaryingMatch(vertex.varyings, fragment.varyings, vertex.globals);
  fits &= CheckUniformMatch(vertex.uniforms, fragment.uniforms);
  if (!fits) return false;

  AssignAttributeILIds(attributes);
  declareAttributes(attributes, vertex.declarations);
  declareInputs(fragment);
  if (!generateStages(stages, attributes)) return false;
  CreateAttributeList(attributes);
  CreateUniformList(vertex.uniforms, fragment.uniforms);
  CreateSamplerList(vertex.samplers, fragment.samplers);
  return true;
}

}  // namespace glsl
