// State that depends on the GLSL program in use.
#include "client/context/state/setter.h"
#include "client/shaders/fragment/compile/arb_program.h"
#include "client/shaders/programs/objects.h"
#include "client/state/stages.h"

extern "C" {

void __glslZOXSetupFragmentShaderData(ContextRecord* ctx, GLSLProgramObject* program) {
  const auto& tokens = program->link.stage[SH_FRAGMENT].tokens;
  program->fragment = {};
  program->fragment.tokens.assign(tokens.begin(), tokens.end());
  program->fragment.valid = __glZOXFPScanBinaryIL(ctx, program->fragment);
}

int __glslZOXSetupFragmentShaderDerivedState(ContextRecord* ctx) {
  static const ParsedFragmentProgram nothing;
  GlslState& glsl = ctx->glsl;
  glsl.outputs = vertexStage(ctx) == VertexStage::glsl ? glsl.currentProgram->link.outputs : VertexOutputs{};
  const bool linked = fragmentStage(ctx) == FragmentStage::glsl;
  const ParsedFragmentProgram& use = linked ? glsl.currentProgram->fragment : nothing;
  glsl.readsSecondaryColor = use.readsSecondaryColor;
  glsl.readsFogCoord = use.needsFogCoord;
  glsl.readsPosition = use.readsPosition;
  glsl.writesDepth = use.writesDepth;
  glsl.discards = use.usesKill;
  glsl.fragmentUnits = use.texCoordMask;
  if (linked)
    deriveFragmentState(ctx, use, true);
  else
    __glSetupFragmentProgramDerivedState(ctx);
  return 1;
}

}  // extern "C"
