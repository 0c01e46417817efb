// Vertex entries that turn each point into a quad of the point's size, with four vertices in the vertex cache.
#include <algorithm>

#include "client/context/current_context.h"
#include "client/vertex/vertex_pipeline.h"

namespace {

constexpr int corners[4][2] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};

void replaceCoordinates(const ContextRecord* ctx, SoftwareVertex* vertex, const int (&corner)[2]) {
  if (!ctx->attribs.enables.flags[ENABLE_POINT_SPRITE]) return;
  for (int unit = 0; unit < ctx->limits.textureCoords; ++unit) {
    if (!ctx->attribs.point.replacesCoordinates(unit)) continue;
    vertex->texture[unit][0] = static_cast<float>(corner[0]);
    vertex->texture[unit][1] = static_cast<float>(corner[1]);
    vertex->texture[unit][2] = 0;
  }
}

template <int size>
void pointVertex(const GLfloat* v) {
  if constexpr (size == 4)
    if (v[3] == 1) return pointVertex<3>(v);
  ContextRecord* ctx = currentContext();
  SoftwareVertex point = {};
  ctx->vertex.cache.saveProc(ctx, &point);
  const float position[4] = {v[0], v[1], size > 2 ? v[2] : 0, size > 3 ? v[3] : 1};
  std::copy_n(position, 4, point.obj);
  __glXForm4(point.clip, position, &ctx->vertex.transform.modelview[0]->mvp);
  __glVCachePointQuad(
      ctx, &point,
      ctx->attribs.current.edgeFlag | std::uint32_t{size - 1} << VERTEX_SIZE_SHIFT | VERTEX_CLIP | VERTEX_FRONT_COLOR);
}

}  // namespace

extern "C" {

void __glVCachePointQuad(ContextRecord* ctx, SoftwareVertex* point, std::uint32_t flags) {
  const float *clip = point->clip, w = clip[3];
  if (!(w - clip[2] >= 0) || !(w + clip[2] >= 0)) return;
  point->flags = flags;
  point->color = point->frontColor;
  const float half = __glCalcAttenuatedPointSize(ctx, point) * 0.5f * w;
  const float reach[2] = {half / ctx->attribs.viewport.scale[0], half / ctx->attribs.viewport.scale[1]};

  VertexCacheRecord* cache = &ctx->vertex.cache;
  for (const auto& corner : corners) {
    if (cache->count >= vertexBatch) flushVertexBatch(ctx, cache);
    if (static_cast<std::uint32_t>(cache->count) >= cache->capacity) return;
    cache->sizeMask |= 2;
    SoftwareVertex* vertex = cache->vertices + cache->count;
    cache->count += cache->step;
    cache->saveProc(ctx, vertex);
    // Lighting and clip planes use the point's own position.
    std::copy_n(point->obj, 4, vertex->obj);
    for (int i = 0; i < 2; ++i) vertex->clip[i] = corner[i] ? clip[i] + reach[i] : clip[i] - reach[i];
    vertex->clip[2] = clip[2];
    vertex->clip[3] = w;
    constexpr std::uint32_t sides =
        VERTEX_OUTSIDE_LEFT | VERTEX_OUTSIDE_RIGHT | VERTEX_OUTSIDE_BOTTOM | VERTEX_OUTSIDE_TOP;
    const std::uint32_t codes = frustumCodes(vertex->clip) & sides;
    vertex->flags = flags | codes;
    vertex->color = vertex->frontColor;
    vertex->frontColor[3] = point->color[3];
    cache->clipOr |= codes;
    cache->clipAnd &= codes;
    replaceCoordinates(ctx, vertex, corner);
  }
}

void __glim_PointVertexCache2fv_c(const GLfloat* v) { pointVertex<2>(v); }
void __glim_PointVertexCache3fv_c(const GLfloat* v) { pointVertex<3>(v); }
void __glim_PointVertexCache4fv_c(const GLfloat* v) { pointVertex<4>(v); }

}  // extern "C"
