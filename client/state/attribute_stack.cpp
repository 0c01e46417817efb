// glPushAttrib, glPopAttrib, and the copy of state from one context into another.
#include <utility>

#include "client/context/entry/locks.h"
#include "client/context/state/setter.h"
#include "client/dispatch/gl_routines.h"
#include "client/state/attribute_groups.h"

namespace {

bool hadDrawable(const ContextRecord* ctx) { return ctx->misc.makeCurrentFlags & CONTEXT_SET_UP; }

// Null: out of memory.
InheritedState* newCopy(ContextRecord* source, GLbitfield mask) {
  auto* copy = static_cast<InheritedState*>(source->imports.calloc(1, sizeof(InheritedState)));
  if (copy)
    copy->mask = mask;
  else
    __glSetError(GL_OUT_OF_MEMORY);
  return copy;
}

// Applies a copy of the source's state, and frees it. All state is reset when a context gets its first drawable, so
// until then the copy is only kept.
void give(ContextRecord* destination, ContextRecord* source, InheritedState* copy) {
  if (!hadDrawable(destination)) {
    InheritedState* last = nullptr;
    for (InheritedState* older = inheritedBy(destination); older; older = older->next) {
      older->mask &= ~copy->mask;
      last = older;
    }
    if (last)
      last->next = copy;
    else
      destination->misc.stacks.inherited = copy;
    return;
  }
  // The viewport can only be applied to a drawable.
  GLDrawable*& drawable = destination->entry.draw;
  GLDrawable* const own = drawable;
  if (!own) drawable = source->entry.draw;
  restoreGroups(destination, copy->mask, copy->saved);
  drawable = own;
  source->imports.free(copy);
}

}  // namespace

InheritedState* inheritedBy(const ContextRecord* ctx) {
  return static_cast<InheritedState*>(ctx->misc.stacks.inherited);
}

extern "C" {

void __glim_PushAttrib(GLbitfield mask) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  AttribStacks& stacks = ctx->misc.stacks;
  if (stacks.top == stacks.base + ctx->limits.attribStack) {
    __glSetError(GL_STACK_OVERFLOW);
    return;
  }
  AttributeStackEntry*& entry = *stacks.top;
  if (!entry) entry = static_cast<AttributeStackEntry*>(ctx->imports.calloc(1, sizeof(AttributeStackEntry)));
  if (!entry) {
    __glSetError(GL_OUT_OF_MEMORY);
    return;
  }
  entry->mask = mask;
  saveGroups(ctx, mask, entry->saved);
  stacks.top++;
}

void __glim_PopAttrib() {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  AttribStacks& stacks = ctx->misc.stacks;
  if (stacks.top == stacks.base) {
    __glSetError(GL_STACK_UNDERFLOW);
    return;
  }
  __glZOXValidateDelayedEnables(ctx);
  const AttributeStackEntry& entry = **--stacks.top;
  restoreGroups(ctx, entry.mask, entry.saved);
}

int __glCopyContext(ContextRecord* destination, ContextRecord* source, GLbitfield mask) {
  if (destination == source) return 1;
  if (!destination->exports.copy) destination->exports.copy = source->exports.copy;
  if (mask & GL_TEXTURE_BIT) recordTheSameTextures(destination, source);
  mask &= ~GL_MULTISAMPLE_BIT;
  const bool isNew = !hadDrawable(source);
  InheritedState* const copy = newCopy(source, isNew ? mask & ~(GL_VIEWPORT_BIT | GL_SCISSOR_BIT) : mask);
  if (!copy) return 0;
  saveGroups(source, copy->mask, copy->saved);
  if (isNew) {
    // The source has initial values and what it has inherited itself. Its buffers depend on a drawable that it lacks.
    const GLenum buffer = destination->misc.visual.doubleBuffered ? GL_BACK : GL_FRONT;
    copy->saved.colorBuffer.requestedDrawBuffers[0] = buffer;
    copy->saved.pixel.readBuffer = copy->saved.pixel.readBufferRequested = buffer;
  }
  const bool isKept = !hadDrawable(destination);
  give(destination, source, copy);
  if (isNew && isKept) copy->mask = 0;  // the destination's first drawable will set initial values
  for (const InheritedState* from = inheritedBy(source); from; from = from->next) {
    InheritedState* const again = newCopy(source, from->mask & mask);
    if (!again) return 0;
    again->saved = from->saved;
    give(destination, source, again);
  }
  return 1;
}

void __glTakeInheritedState(ContextRecord* ctx) {
  InheritedState* copy = inheritedBy(ctx);
  if (!copy) return;
  {
    const ProcessLockGuard lock;  // another thread may be copying from this context
    ctx->misc.stacks.inherited = nullptr;
  }
  while (copy) {
    restoreGroups(ctx, copy->mask, copy->saved);
    ctx->imports.free(std::exchange(copy, copy->next));
  }
}

void __icd_glFreeAttributeState(ContextRecord* ctx) {
  AttribStacks& stacks = ctx->misc.stacks;
  for (InheritedState* copy = inheritedBy(ctx); copy;) ctx->imports.free(std::exchange(copy, copy->next));
  stacks.inherited = nullptr;
  if (!stacks.base) return;
  for (int i = 0; i < ctx->limits.attribStack; i++) ctx->imports.free(stacks.base[i]);
  ctx->imports.free(stacks.base);
  stacks.base = stacks.top = nullptr;
}

}  // extern "C"
