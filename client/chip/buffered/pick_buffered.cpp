// Selects how buffered vertices are stored and drawn in the current state: which attributes, and by which routines.
#include "client/chip/buffered/buffered_vertices.h"
#include "client/context/chip/array_streams.h"
#include "client/context/context.h"
#include "client/context/shaders/program_inputs.h"
#include "client/context/state/shared_objects.h"
#include "client/shaders/vertex/ffx_derived.h"
#include "client/state/stages.h"
#include "client/vertex/vertex_pipeline.h"

namespace {

constexpr std::uint64_t bit(int array) { return std::uint64_t{1} << array; }

struct Needs {
  bool lighting, color, secondary, normals;
  bool blending, streams, fog;
  std::uint32_t units;

  explicit Needs(const ContextRecord* ctx) {
    const EnableFlags& enabled = ctx->attribs.enables.flags;
    const TransformPath& path = ctx->chipContext.path;
    const FfxState& ffx = ctx->vertexPrograms.ffx;
    lighting = enabled[ENABLE_LIGHTING];
    color = !lighting || enabled[ENABLE_COLOR_MATERIAL];
    secondary = !lighting && readsSecondaryColor(ctx->attribs.enables.flags);
    normals = lighting || path.normalMap || path.sphereMap;
    blending = enabled[ENABLE_VERTEX_BLEND];
    streams = blending && path.blendStreams > 1;
    fog = readsFogCoordinate(ctx);
    units = 0;
    for (int i = 0; i < ffx.activeUnitCount; ++i) units |= 1u << ffx.activeUnits[i];
  }

  std::uint64_t read() const {
    return (color ? bit(BUFFERED_COLOR) : 0) | (secondary ? bit(BUFFERED_SECONDARY) : 0) |
           std::uint64_t{units} << BUFFERED_TEX_COORD | (blending ? bit(BUFFERED_WEIGHTS) : 0) |
           (streams ? bit(BUFFERED_STREAM_POSITION) | bit(BUFFERED_STREAM_NORMAL) : 0) |
           (fog ? bit(BUFFERED_FOG_COORD) : 0);
  }

  // PN triangles get their shape from the normals, whether or not the state reads these otherwise.
  SaveVertexProc saveVertex(bool curved) const {
    if (fog) return __glZOXTCLSaveProcTable[72 + (blending ? 1 + streams : 0)];
    const int coordinates = units > 1 ? 2 : units ? 1 : 0;
    return __glZOXTCLSaveProcTable[color + 2 * (normals || curved) + 4 * coordinates + 12 * secondary +
                                   24 * (blending ? 1 + streams : 0)];
  }

  int row() const {
    const int coordinates = units == 0 ? 0 : units == 1 ? 1 : units == 3 ? 2 : 3;
    const int colors = lighting               ? color ? SENDS_COLOR_AND_NORMAL : SENDS_NORMAL
                       : secondary || normals ? SENDS_BOTH_COLORS_AND_NORMAL
                                              : SENDS_COLOR;
    return coordinates + 4 * colors + 16 * (blending || fog);
  }
};

std::uint8_t programCoordinates(ContextRecord* ctx) {
  std::uint32_t sets = 0;
  const SharedObjects shared(ctx);
  for (const ProgramInput& input : inputsInUse(ctx))
    if (input.array >= ARRAY_TEX_COORD && input.array < ARRAY_TEX_COORD + maxTextureCoords)
      sets |= 1u << (input.array - ARRAY_TEX_COORD);
  return static_cast<std::uint8_t>(sets);
}

}  // namespace

void pickBufferedProcs(ContextRecord* ctx) {
  const TransformPath& path = ctx->chipContext.path;
  TCLVertexCache& cache = *ctx->chipContext.buffered;
  const PNTriangleState& surface = ctx->vertex.pnTriangles;
  const bool programmed = vertexStageProgrammed(ctx);
  const Needs needs(ctx);
  cache.read = needs.read();
  if (programmed) {
    cache.texCoordSets = programCoordinates(ctx);
    cache.read = bit(BUFFERED_COLOR) | bit(BUFFERED_SECONDARY) | bit(BUFFERED_FOG_COORD) |
                 std::uint64_t{cache.texCoordSets} << BUFFERED_TEX_COORD;
  }
  cache.saveVertex = programmed ? __glZOXTCLSaveGLSLBoundState : needs.saveVertex(path.pnTessellation);
  cache.savePlain = cache.saveVertex;
  cache.saveWithMaterial = __glZOXTCLSaveMaterialsProcTable[ctx->attribs.lighting.twoSide];
  if (!path.vertexCacheMode) {
    cache.endPrimitive = TavikVcacheMeshEndPrimTable;
    cache.drawStreams = TavikVcacheMeshDrawTable;
    return;
  }
  cache.drawStreams = nullptr;
  cache.endPrimitive = cache.drawPatches = TavikVcacheEndPrimTable[programmed ? programRow : needs.row()];
  if (!path.pnTessellation) return;
  constexpr std::uint64_t fast = bit(BUFFERED_COLOR) | bit(BUFFERED_TEX_COORD) | bit(BUFFERED_TEX_COORD + 1);
  const bool slow = programmed || needs.normals || cache.read & ~fast;
  cache.endPrimitive =
      __glZOXTCLSwPNTriangleSubdivideProcs[(surface.pointMode & 1) + 2 * (surface.normalMode & 1) + 4 * slow];
}
