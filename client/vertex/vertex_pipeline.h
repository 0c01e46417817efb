// The routines that the software pipeline is put together from. Which of them are in effect follows from the state:
// pick_vertex_cache.cpp.
#pragma once

#include <cmath>

#include "client/context/context.h"
#include "client/context/texture/active_unit.h"
#include "client/state/stages.h"

#define CACHED_DRAWERS(DRAWER) \
  DRAWER(Points)               \
  DRAWER(Lines)                \
  DRAWER(LineLoop)             \
  DRAWER(LineStrip)            \
  DRAWER(Triangles)            \
  DRAWER(TriangleStrip)        \
  DRAWER(TriangleFan)          \
  DRAWER(Quads)                \
  DRAWER(QuadStrip)            \
  DRAWER(Polygon)

// What a vertex takes, in VertexCacheRecord::saveForm; how many texture sets go along is counted in steps of saveForms.
enum : int { SAVED_NORMAL = 1, SAVED_FOG = 2, SAVED_COLOR = 4, SAVED_BOTH_COLORS = 8 };
constexpr int saveForms = 12;

extern "C" {
// By size mask
extern const VertexStageProc __glValidateVCacheProcs[8], __glValidateVCacheEyeOnlyProcs[8];
extern const VertexStageProc __glXformVCacheProcs_c[8], __glMultiXformVCacheProcs_c[8];

// By primitive. The NFM ones draw polygons whose edges matter.
extern const VertexStageProc __glDrawCachedProcs[primitiveCount], __glDrawNFMCachedProcs[primitiveCount];
extern const IndexedDrawProc __glDrawIndexedProcs[primitiveCount], __glDrawNFMIndexedProcs[primitiveCount];
// While triangles are curved
extern const VertexStageProc __glDrawPNCachedProcs[primitiveCount];
extern const IndexedDrawProc __glDrawPNIndexedProcs[primitiveCount];
#define DRAWER(name)                                                       \
  void __glDrawCached##name(ContextRecord* ctx, VertexCacheRecord* cache); \
  void __glDrawIndexed##name(ContextRecord* ctx, VertexCacheRecord* cache, int count, const std::uint32_t* indices);
CACHED_DRAWERS(DRAWER)
#undef DRAWER

// How a new vertex takes the current attributes
extern void (*const RGBSaveProcs[36])(ContextRecord* ctx, SoftwareVertex* vertex);
void __glVCSaveTextures(ContextRecord* ctx, SoftwareVertex* vertex);
void __glVCSaveWeights(ContextRecord* ctx, SoftwareVertex* vertex);
void __glVCSaveTexturesAndWeights(ContextRecord* ctx, SoftwareVertex* vertex);
void __glVCSaveVertexShader(ContextRecord* ctx, SoftwareVertex* vertex);
void __glVCSaveVertexShaderWeights(ContextRecord* ctx, SoftwareVertex* vertex);
void __glVCSaveILVertexShader(ContextRecord* ctx, SoftwareVertex* vertex);

// Stages
#define STAGE(name) void name(ContextRecord* ctx, VertexCacheRecord* cache);
STAGE(__glVCacheXformToEye2_c)
STAGE(__glVCacheXformToEye3_c)
STAGE(__glVCacheXformToEye4_c)
STAGE(__glVCacheMultiXformToEye2_c)
STAGE(__glVCacheMultiXformToEye3_c)
STAGE(__glVCacheMultiXformToEye4_c)
STAGE(__glVCacheClipCheckUser_c)
STAGE(__glVCacheCalcWindow_c)
STAGE(__glVCacheXformNormal_c)
STAGE(__glVCacheNormalizeNormal_c)
STAGE(__glVCacheRescaleNormal_c)
STAGE(__glVCacheMultiNormal_c)
STAGE(__glVCacheCalcTexture)
STAGE(__glVCacheCalcPointSize)
STAGE(__glVCacheFogLinear)
STAGE(__glVCacheFogExp)
STAGE(__glVCacheFogExp2)
STAGE(__glVCacheFogCoordLinear)
STAGE(__glVCacheFogCoordExp)
STAGE(__glVCacheFogCoordExp2)
STAGE(__glVCacheFogCopy)
STAGE(__glVCacheFogCoordCopy)
STAGE(__glVCacheFogNop)
// Runs the program of the application on the vertices that have not seen it yet.
STAGE(__glVertexShaderTransform)
#undef STAGE
void __glVCacheCalcColor(ContextRecord* ctx, VertexCacheRecord* cache, int face);
// Four corners in place of a point whose clip coordinates are known.
void __glVCachePointQuad(ContextRecord* ctx, SoftwareVertex* point, std::uint32_t flags);
float __glCalcAttenuatedPointSize(ContextRecord* ctx, SoftwareVertex* vertex);

#define VALIDATE(name) void name(ContextRecord* ctx, SoftwareVertex* vertex, std::uint32_t needs);
VALIDATE(__glValidateVertex2)
VALIDATE(__glValidateVertex3)
VALIDATE(__glValidateVertex4)
VALIDATE(__glMultiValidateVertex2)
VALIDATE(__glMultiValidateVertex3)
VALIDATE(__glMultiValidateVertex4)
#undef VALIDATE
std::int32_t __glClipCheckFrustum(ContextRecord* ctx, SoftwareVertex* vertex);
std::int32_t __glClipCheckAll(ContextRecord* ctx, SoftwareVertex* vertex);
void __glXformToWindow(ContextRecord* ctx, SoftwareVertex* vertex);  // unless it must be clipped
void __glMultiModelXFormNormal(ContextRecord* ctx, SoftwareVertex* vertex);
void __glMultiModelXForm2MVP(ContextRecord* ctx, float result[4], const float v[2]);
void __glMultiModelXForm3MVP(ContextRecord* ctx, float result[4], const float v[3]);
void __glMultiModelXForm4MVP(ContextRecord* ctx, float result[4], const float v[4]);

// Can what is in use be drawn with? Under the lock of the shared objects.
int __glCurrentProgramsValid(ContextRecord* ctx);
// The same for rectangles of pixels, which have no vertices.
int __glCurrentFragmentProgramValid(ContextRecord* ctx);

void __glMultiPickVcacheProcs(ContextRecord* ctx);
void __glVertexShaderPickVcacheProcs(ContextRecord* ctx);
void __glPickVCacheFogProc(ContextRecord* ctx);
void __glPickVCacheSaveProc(ContextRecord* ctx, VertexCacheRecord* cache);
}

// The procedures that work on single vertices.
void pickVertexValidation(ContextRecord* ctx);

// Programs of the application on single vertices. The inputs lie where a saved vertex has them, the outputs where the
// rasteriser looks. prepareVertexProgram: false when there is none to run.
bool prepareVertexProgram(ContextRecord* ctx);
void runVertexProgram(ContextRecord* ctx, SoftwareVertex* vertex);
void takeCurrentAttributes(ContextRecord* ctx, SoftwareVertex* vertex);

// Of vertices that several indices share: 20 MB.
constexpr std::uint32_t mostSharedVertices = 16384;

// Draws vertices that have clip coordinates: all that lie in the cache, or those that the indices name. False: nothing
// of them can be seen.
bool drawTransformed(ContextRecord* ctx, VertexCacheRecord* cache, int count = 0,
                     const std::uint32_t* indices = nullptr);
// Draws what waits, and keeps what the primitive needs again.
void flushVertexBatch(ContextRecord* ctx, VertexCacheRecord* cache);

// Does it read GL's own attributes alone? The vertices that are made of a curved triangle have no others.
bool programTakesPatches(ContextRecord* ctx);
// Are triangles curved? Level 0 leaves them as they are.
inline bool curvesTriangles(ContextRecord* ctx) {
  return ctx->attribs.enables.flags[ENABLE_PN_TRIANGLES] && ctx->vertex.pnTriangles.tessellationLevel >= 1 &&
         (!vertexStageProgrammed(ctx) || programTakesPatches(ctx));
}
// Draws the patch that a triangle stands for.
void drawCurvedTriangle(ContextRecord* ctx, SoftwareVertex* a, SoftwareVertex* b, SoftwareVertex* c);
// Before a waiting vertex is lit, which takes its normal into eye space and leaves nothing of its material.
void keepForPatch(const ContextRecord* ctx, SoftwareVertex* vertex);

// For GL_COLOR_MATERIAL: the colour that the material has now, and lighting of one vertex with another colour.
const float* followedColor(const ContextRecord* ctx);
void lightWithMaterial(ContextRecord* ctx, const float (&color)[4], SoftwareVertex* vertex, std::uint32_t needs);

// How far outside each plane of the view volume: strictly.
inline std::uint32_t frustumCodes(const float clip[4]) {
  const float x = clip[0], y = clip[1], z = clip[2], w = clip[3];
  return (x < -w ? VERTEX_OUTSIDE_LEFT : 0u) | (x > w ? VERTEX_OUTSIDE_RIGHT : 0u) |
         (y < -w ? VERTEX_OUTSIDE_BOTTOM : 0u) | (y > w ? VERTEX_OUTSIDE_TOP : 0u) |
         (z < -w ? VERTEX_OUTSIDE_NEAR : 0u) | (z > w ? VERTEX_OUTSIDE_FAR : 0u);
}

// Divided, scaled and moved by the steps that the chip takes, so that both find the same places.
inline void setWindow(const ContextRecord* ctx, SoftwareVertex* vertex) {
  const ViewportAttribs& viewport = ctx->attribs.viewport;
  const float* clip = vertex->clip;
  const float w = clip[3] != 0 ? clip[3] : INFINITY;
  vertex->window[0] = clip[0] / w * viewport.scale[0] + viewport.center[0];
  vertex->window[1] = clip[1] / w * viewport.scale[1] + viewport.center[1];
  vertex->window[2] = clip[2] / w * viewport.scale[2] + viewport.centerZ;
  vertex->window[3] = 1 / w;
}

// The fourth word of a normal, for matrices that are not affine: then it is transformed as a plane through the vertex.
inline float planeConstant(const Matrix& inverse, const float p[4], const float n[3]) {
  if (inverse.type != MATRIX_GENERAL || p[3] == 0) return 0;
  const float distance = -(p[0] * n[0] + p[1] * n[1] + p[2] * n[2]);
  return p[3] == 1 ? distance : distance / p[3];
}

// Computes the texture coordinates of these sets.
inline void calcTextureSets(ContextRecord* ctx, SoftwareVertex* vertex, std::uint32_t sets) {
  ActiveUnit active(ctx);
  for (int unit = 0; unit < ctx->limits.textureCoords; ++unit) {
    if (!(sets >> unit & 1) || !ctx->procs.calcTexture[unit]) continue;
    active.select(unit);
    ctx->procs.calcTexture[unit](ctx, vertex);
  }
}

inline void completeVertex(ContextRecord* ctx, SoftwareVertex* vertex, std::uint32_t needs) {
  if ((vertex->flags & needs) != needs)
    ctx->procs.validateVertex[(vertex->flags & VERTEX_SIZE) >> VERTEX_SIZE_SHIFT](ctx, vertex, needs);
}
