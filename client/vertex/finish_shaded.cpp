// Finishes a vertex after its vertex program: sets its fog.
#include <algorithm>

#include "client/context/shaders/program_inputs.h"
#include "client/context/shaders/varying_sets.h"
#include "client/context/shaders/vertex_program_state.h"
#include "client/context/vertex/software_vertex.h"
#include "client/state/fog_factor.h"

namespace {

// The chip only interpolates texture coordinate sets: other inputs of a fragment program are copied to free ones.
void fillSets(ContextRecord* ctx, SoftwareVertex& vertex) {
  const auto fill = [&](int set, const float(&values)[4]) {
    if (set >= 0) std::ranges::copy(values, vertex.texture[set]);
  };
  const float fog[4] = {vertex.fogCoord, 0, 0, 1};
  if (const VaryingSets* linked = linkedVaryingsInUse(ctx)) {
    fill(linked->fog, fog);
    for (unsigned i = 0; i < maxGenericVaryings; ++i) fill(linked->generic[i], vertex.texture[softwareVertexSets + i]);
    return;
  }
  const VaryingRouting routing = varyingRouting(ctx);
  if (routing.fog && !routing.fogInSecondary()) fill(routing.fogSet, fog);
}

}  // namespace

// The caller holds the lock of the shared objects.
extern "C" int __glVertexShaderPostRun(ContextRecord* ctx, SoftwareVertex* vertex) {
  const auto& enabled = ctx->attribs.enables.flags;
  if (!ctx->path.softwareRaster) fillSets(ctx, *vertex);
  const bool fixed = enabled[ENABLE_FOG] && !hasFragmentFog(ctx);
  vertex->fog = fixed ? fogFactor(ctx->attribs.fog, ctx->attribs.fog.mode, vertex->fogCoord) : vertex->fogCoord;
  // The chip gets `fog` in place of the secondary colour's alpha. If fog is passed elsewhere, it must be that alpha.
  if (!ctx->path.softwareRaster && fragmentStageReplaced(ctx) && !varyingRouting(ctx).fogInSecondary())
    vertex->fog = vertex->secondaryColor[3];
  vertex->flags |= VERTEX_FOG;
  return 0;
}
