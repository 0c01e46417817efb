// GL_SELECT: writes hit records, with the name stack and the depth range of what would be drawn.
#include <algorithm>

#include "client/context/state/setter.h"
#include "client/context/swrast/raster_procs.h"
#include "client/dispatch/gl_routines.h"
#include "client/vertex/triangle_faces.h"

namespace {

constexpr float depthScale = 4294964992.0f;

// False: the buffer is full.
bool write(SelectionState& selection, std::uint32_t word) {
  if (selection.overflow) return false;
  if (selection.writePointer >= selection.buffer + selection.size) {
    selection.overflow = true;
    return false;
  }
  *selection.writePointer++ = word;
  return true;
}

std::uint32_t depthOf(float z) {
  const float scaled = z * depthScale;
  return static_cast<std::uint32_t>(scaled > 0 ? static_cast<std::int64_t>(std::min(scaled, depthScale)) : 0);
}

void openHit(SelectionState& selection, std::uint32_t depth) {
  selection.hitOpen = true;
  selection.currentHit = nullptr;
  if (!write(selection, static_cast<std::uint32_t>(selection.nameStackTop - selection.nameStack))) return;
  ++selection.hitCount;
  std::uint32_t* const depths = selection.writePointer;
  if (!write(selection, depth) || !write(selection, depth)) return;
  selection.currentHit = depths;
  for (const std::uint32_t* name = selection.nameStack; name != selection.nameStackTop; ++name) write(selection, *name);
}

// Null: not in selection mode, or inside glBegin.
SelectionState* selecting() {
  ContextRecord* ctx = contextOutsideBegin();
  return ctx && ctx->misc.renderMode == GL_SELECT ? &ctx->vertex.selection : nullptr;
}

}  // namespace

extern "C" {

void __glSelectHit(ContextRecord* ctx, float z) {
  SelectionState& selection = ctx->vertex.selection;
  if (selection.overflow) return;
  const std::uint32_t depth = depthOf(z);
  if (!selection.hitOpen) return openHit(selection, depth);
  if (!selection.currentHit) return;
  selection.currentHit[0] = std::min(selection.currentHit[0], depth);
  selection.currentHit[1] = std::max(selection.currentHit[1], depth);
}

void __glSelectPoint(ContextRecord* ctx, SoftwareVertex* vertex) { __glSelectHit(ctx, vertex->window[2]); }

void __glSelectLine(ContextRecord* ctx, SoftwareVertex* a, SoftwareVertex* b) {
  __glSelectHit(ctx, a->window[2]);
  __glSelectHit(ctx, b->window[2]);
}

// The polygon mode makes no difference.
void __glSelectTriangle(ContextRecord* ctx, SoftwareVertex* a, SoftwareVertex* b, SoftwareVertex* c, std::uint8_t) {
  if (TriangleFace(ctx, a, b, c).culled()) return;
  for (const SoftwareVertex* vertex : {a, b, c}) __glSelectHit(ctx, vertex->window[2]);
}

void __glim_SelectBuffer(GLsizei size, GLuint* buffer) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  if (size < 0) return __glSetError(GL_INVALID_VALUE);
  if (ctx->misc.renderMode == GL_SELECT) return __glSetError(GL_INVALID_OPERATION);
  SelectionState& selection = ctx->vertex.selection;
  selection.overflow = false;
  selection.buffer = selection.writePointer = buffer;
  selection.size = size;
}

void __glim_InitNames() {
  if (SelectionState* selection = selecting()) {
    selection->nameStackTop = selection->nameStack;
    selection->hitOpen = false;
  }
}

void __glim_LoadName(GLuint name) {
  SelectionState* selection = selecting();
  if (!selection) return;
  if (selection->nameStackTop == selection->nameStack) return __glSetError(GL_INVALID_OPERATION);
  selection->nameStackTop[-1] = name;
  selection->hitOpen = false;
}

void __glim_PushName(GLuint name) {
  SelectionState* selection = selecting();
  if (!selection) return;
  if (selection->nameStackTop - selection->nameStack >= currentContext()->limits.nameStack)
    return __glSetError(GL_STACK_OVERFLOW);
  *selection->nameStackTop++ = name;
  selection->hitOpen = false;
}

void __glim_PopName() {
  SelectionState* selection = selecting();
  if (!selection) return;
  if (selection->nameStackTop == selection->nameStack) return __glSetError(GL_STACK_UNDERFLOW);
  --selection->nameStackTop;
  selection->hitOpen = false;
}

}  // extern "C"
