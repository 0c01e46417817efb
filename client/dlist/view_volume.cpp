// Executes the records with bounding boxes: tests the boxes against the view volume, to cull what is invisible.
#include <cstring>
#include <utility>

#include "client/context/context.h"
#include "client/dlist/bounds.h"
#include "client/dlist/execute.h"
#include "client/state/stages.h"

namespace {

bool followMatrices(const ContextRecord* ctx) {
  const EnableFlags& enabled = ctx->attribs.enables.flags;
  return !vertexStageProgrammed(ctx) && !enabled[ENABLE_VERTEX_BLEND] && !enabled[ENABLE_PN_TRIANGLES] &&
         !ctx->vertex.transform.viewportCorrected;
}

float widest(const ContextRecord* ctx) {
  const PointAttribs& point = ctx->attribs.point;
  const EnableFlags& enabled = ctx->attribs.enables.flags;
  const float points = point.attenuated || enabled[ENABLE_POINT_SPRITE] ? ctx->limits.aliasedPointSizeMax : point.size;
  return std::max(points, ctx->attribs.line.width);
}

std::uint32_t skipOf(const std::uint8_t* at) {
  std::uint32_t skip;
  std::memcpy(&skip, at, sizeof skip);
  return skip;
}

void switchClipping(ContextRecord* ctx, int on) {
  if (ctx->chip.setHWClipping) ctx->chip.setHWClipping(ctx, on);
}

}  // namespace

ViewVolume::ViewVolume(const ContextRecord* ctx) : ctx_(ctx), known_(followMatrices(ctx)) {
  const TransformState& transform = ctx->vertex.transform;
  __glMultMatrix(&toClip_, &transform.modelview[0]->matrix, &transform.projection->matrix);
  const float guard = ctx->lists.optimizer.boxGuard, width = widest(ctx);
  const ViewportAttribs& viewport = ctx->attribs.viewport;
  reach_[0] = guard + (width > 1 ? width / static_cast<float>(std::max(viewport.width, 1)) : 0);
  reach_[1] = guard + (width > 1 ? width / static_cast<float>(std::max(viewport.height, 1)) : 0);
  reach_[2] = guard;
}

void ViewVolume::look(const float point[3], Sides& sides) const {
  const auto transformed = [point](const Matrix& matrix, int row) {
    const float* m = matrix.m + row;
    return m[0] * point[0] + m[4] * point[1] + m[8] * point[2] + m[12];
  };
  const float w = transformed(toClip_, 3);
  std::uint32_t crossed = 0, behind = 0;
  for (int i = 0; i < 3; ++i) {
    const float value = transformed(toClip_, i), far = reach_[i] * w;
    crossed |= (std::uint32_t{!(value >= -w)} | std::uint32_t{!(value <= w)} << 1) << 2 * i;
    behind |= (std::uint32_t{value < -far} | std::uint32_t{value > far} << 1) << 2 * i;
  }
  if (const std::uint32_t planes = ctx_->attribs.enables.clipPlaneEnables) {
    const Matrix& modelview = ctx_->vertex.transform.modelview[0]->matrix;
    float eye[4];
    for (int i = 0; i < 4; ++i) eye[i] = transformed(modelview, i);
    for (int i = 0; i < maxClipPlanes; ++i) {
      if (!(planes >> i & 1)) continue;
      const float* plane = ctx_->attribs.transform.eyeClipPlanes[i];
      const float distance = plane[0] * eye[0] + plane[1] * eye[1] + plane[2] * eye[2] + plane[3] * eye[3];
      crossed |= std::uint32_t{!(distance >= 0)} << (6 + i);
      behind |= std::uint32_t{distance < 0} << (6 + i);
    }
  }
  sides.some |= crossed;
  sides.all &= behind;
}

ListBox ViewVolume::find(const ListBounds& bounds) const {
  if (!known_) return ListBox::CROSSING;
  Sides sides;
  for (int corner = 0; corner < 8; ++corner) look(bounds.corner(corner).data(), sides);
  return sides.all ? ListBox::OUTSIDE : sides.some ? ListBox::CROSSING : ListBox::INSIDE;
}

extern "C" {

// The payload has three prisms, each of which contains everything up to EndGlobalBBox, and the distance to skip if one
// of them is invisible.
const std::uint8_t* __glle_GlobalBBox(ContextRecord* ctx, const std::uint8_t* payload, std::uint32_t bytes) {
  const std::uint8_t* const next = payload + bytes;
  if (ctx->dirty.inBeginEnd) return next;
  const ViewVolume view(ctx);
  if (!view.isKnown()) return next;
  constexpr int prisms = 3, corners = 16;
  const auto* point = reinterpret_cast<const float*>(payload);
  std::uint32_t crossed = ~0u;
  for (int prism = 0; prism < prisms; ++prism) {
    ViewVolume::Sides sides;
    for (int corner = 0; corner < corners; ++corner, point += 3) view.look(point, sides);
    if (sides.all) return payload + skipOf(payload + bytes - 4);
    crossed &= sides.some;
  }
  if (crossed) return next;
  ctx->lists.box = ListBox::INSIDE;
  ctx->lists.unclipped = true;
  switchClipping(ctx, 0);
  return next;
}

const std::uint8_t* __glle_EndGlobalBBox(ContextRecord* ctx, const std::uint8_t* payload, std::uint32_t) {
  if (std::exchange(ctx->lists.unclipped, false)) switchClipping(ctx, 1);
  ctx->lists.box = ListBox::UNKNOWN;
  return payload + skipOf(payload);
}

void __glle_LocalBBox(ContextRecord* ctx, const std::uint8_t* payload, std::uint32_t) {
  if (ctx->dirty.inBeginEnd || ctx->lists.unclipped) return;
  ListBounds bounds;
  std::memcpy(bounds.axis, payload, sizeof bounds.axis);
  ctx->lists.box = ViewVolume(ctx).find(bounds);
}

void __glle_EndLocalBBox(ContextRecord* ctx, const std::uint8_t*, std::uint32_t) { ctx->lists.box = ListBox::UNKNOWN; }
}
