// What the stages behind want of a vertex that a program has shaded: its fog.
#include <algorithm>
#include <cmath>

#include "client/context/shaders/vertex_program_state.h"
#include "client/context/vertex/software_vertex.h"
#include "client/shaders/vertex_programs/il_variant.h"
#include "client/state/stages.h"

namespace {

float factorOf(const FogAttribs& fog, float coordinate) {
  const double reach = double{fog.density} * coordinate;
  switch (fog.mode) {
    case GL_EXP:
      return static_cast<float>(std::exp(-reach));
    case GL_EXP2:
      return static_cast<float>(std::exp(-reach * reach));
    default:
      return (fog.end - coordinate) * fog.linearScale;
  }
}

bool computesFog(ContextRecord* ctx) {
  if (!vertexShaderInUse(ctx) || ctx->chip.vertexShader.runProgram == __glVertexShaderRunProgram) return false;
  const ILVertexShaderVariant* variant = settledVariant(ctx);
  return variant && variant->program.computesFog;
}

}  // namespace

// Under the lock.
extern "C" int __glVertexShaderPostRun(ContextRecord* ctx, SoftwareVertex* vertex) {
  const auto& enabled = ctx->attribs.enables.flags;
  const VaryingRouting routing = varyingRouting(ctx);
  if (routing.fog && !routing.fogInSecondary() && fragmentStage(ctx) != FragmentStage::glsl) {
    const float coordinates[4] = {vertex->fogCoord, 0, 0, 1};
    std::ranges::copy(coordinates, vertex->texture[routing.fogSet]);
  }
  const bool fixed = enabled[ENABLE_FOG] && !fragmentStageReplaced(ctx);
  vertex->fog = fixed && !computesFog(ctx) ? factorOf(ctx->attribs.fog, vertex->fogCoord) : vertex->fogCoord;
  vertex->flags |= VERTEX_FOG;
  return 0;
}
