#include "client/shaders/glsl/linker.h"

#include <algorithm>

namespace glsl {

namespace {

// Returns false after a name met two types; all names are looked at.
bool collect(LinkedStage& stage, const ZOXFunction& function, TInfoSink& sink) {
  bool fits = true;
  for (const Symbol* symbol : function.interface) {
    const auto add = [&](SymbolMap& map) { fits &= CheckTypeAddUnique(map, *symbol, sink); };
    switch (symbol->freq) {
      case FREQ_UNIFORM:
        add(isSampler(symbol->type.dimension) ? stage.samplers : stage.uniforms);
        break;
      case FREQ_ATTRIBUTE:
        add(stage.attributes);
        break;
      case FREQ_VARYING:
      case FREQ_BUILT_IN_VARYING:
        add(stage.varyings);
        break;
      case FREQ_FRAGMENT_POSITION:
        stage.usesFragCoord = true;
        break;
      case FREQ_GLOBAL:
        add(stage.globals);
        if (symbol->output == FREQ_VARYING || symbol->output == FREQ_BUILT_IN_VARYING) add(stage.varyings);
        break;
      default:
        break;
    }
  }
  return fits;
}

}  // namespace

void TZOXLinker::clear() {
  objectCode = {};
  uniformStoreSize = {};
  loopBits = 0;
  uniformList.clear();
  varyingList.clear();
  attributeList.clear();
  samplerList.clear();
  samplerRecords_.clear();
  fragmentSamplers_.clear();
  strings_.clear();
}

bool TZOXLinker::link(std::span<TZOXCompiler* const> compilers) {
  clear();
  std::array<LinkedStage, 2> stages;
  auto& [vertex, fragment] = stages;
  for (TZOXCompiler* compiler : compilers) {
    LinkedStage& stage = stages[compiler->language];
    stage.present = true;
    if (compiler->hasLoop) loopBits |= 1 << compiler->language;
    stage.globalScopes.push_back(&compiler->globalScope);
    if (!stage.callGraph.addFunctionSet(compiler->functions, infoSink)) return false;
  }
  for (LinkedStage& stage : stages)
    if (stage.present && !stage.callGraph.resolve(stage.globalScopes, infoSink)) return false;

  bool fits = true;
  for (LinkedStage& stage : stages) {
    for (auto scope = stage.globalScopes.rbegin(); scope != stage.globalScopes.rend(); ++scope)
      fits &= collect(stage, **scope, infoSink);
    for (const ZOXFunction* function : stage.callGraph.getFunctions()) fits &= collect(stage, *function, infoSink);
  }
  if (fragment.globals.contains("gl_FragColor") && fragment.globals.contains("gl_FragData")) {
    infoSink.info += "Shader wrote to 'gl_FragColor' and 'gl_FragData', only one can be written to.\n";
    return false;
  }
  fits &= CheckVaryingMatch(vertex, fragment);
  fits &= CheckUniformMatch(vertex, fragment);
  if (!fits) return false;

  AssignAttributeILIds(vertex.attributes);
  for (const ShLanguage language : {SH_VERTEX, SH_FRAGMENT}) {
    LinkedStage& stage = stages[language];
    AssignILIds(stage.samplers);
    const int uniforms = AssignUniformILIds(stage.uniforms);
    if (!stage.present) continue;
    FinalCode code;
    if (!generateFinalCode(stage, language, uniforms, infoSink, code)) return false;
    uniformStoreSize[language] = code.constants;
    objectCode[language] = std::move(code.tokens);
    if (language == SH_FRAGMENT) samplerRecords_ = std::move(code.samplers);
  }
  CreateAttributeList(vertex.attributes);
  CreateUniformList(vertex.uniforms, fragment.uniforms);
  CreateSamplerList(vertex.samplers, fragment.samplers);
  return true;
}

}  // namespace glsl
