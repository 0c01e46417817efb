// glPushAttrib, glPopAttrib, and the copy of state from one context into another.
#include <utility>

#include "client/context/state/setter.h"
#include "client/dispatch/gl_routines.h"
#include "client/state/attribute_groups.h"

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
  // All state is reset when a context gets its first drawable, so the copy is not applied before that.
  const bool waits =
      source->misc.makeCurrentFlags & CONTEXT_SET_UP && !(destination->misc.makeCurrentFlags & CONTEXT_SET_UP);
  AttributeStackEntry* copy = waits ? destination->misc.stacks.inherited : nullptr;
  if (!copy) copy = static_cast<AttributeStackEntry*>(source->imports.calloc(1, sizeof(AttributeStackEntry)));
  if (!copy) {
    __glSetError(GL_OUT_OF_MEMORY);
    return 0;
  }
  if (!destination->exports.copy) destination->exports.copy = source->exports.copy;
  if (mask & GL_TEXTURE_BIT) recordTheSameTextures(destination, source);
  mask &= ~GL_MULTISAMPLE_BIT;
  saveGroups(source, mask, copy->saved);
  copy->mask |= mask;
  if (waits) {
    destination->misc.stacks.inherited = copy;
    return 1;
  }

  // The viewport can only be applied to a drawable.
  GLDrawable*& drawable = destination->entry.draw;
  GLDrawable* const own = drawable;
  if (!own) drawable = source->entry.draw;
  restoreGroups(destination, mask, copy->saved);
  drawable = own;
  source->imports.free(copy);
  return 1;
}

void __glTakeInheritedState(ContextRecord* ctx) {
  AttributeStackEntry* const copy = std::exchange(ctx->misc.stacks.inherited, nullptr);
  if (!copy) return;
  restoreGroups(ctx, copy->mask, copy->saved);
  ctx->imports.free(copy);
}

void __icd_glFreeAttributeState(ContextRecord* ctx) {
  AttribStacks& stacks = ctx->misc.stacks;
  ctx->imports.free(stacks.inherited);
  stacks.inherited = nullptr;
  if (!stacks.base) return;
  for (int i = 0; i < ctx->limits.attribStack; i++) ctx->imports.free(stacks.base[i]);
  ctx->imports.free(stacks.base);
  stacks.base = stacks.top = nullptr;
}

}  // extern "C"
