// Saves the attribute groups of glPushAttrib from a context, and restores them to it or to another one.
#pragma once

#include "client/context/state/attribs.h"

// The enables are saved with every mask.
void saveGroups(ContextRecord* ctx, GLbitfield mask, AttribState& saved);

// Has the same effect as if the application had set every value itself.
void restoreGroups(ContextRecord* ctx, GLbitfield mask, const AttribState& saved);

// Texture state of GL_TEXTURE_BIT. Only the targets in texturePushRecord are saved: code that is about to change
// another one first calls __glZOXUpdatePushAttribForTextureBit.
void saveTextures(ContextRecord* ctx, AttribState& saved);
void restoreTextures(ContextRecord* ctx, const AttribState& saved);
void recordTheSameTextures(ContextRecord* a, ContextRecord* b);
void restoreTextureEnables(ContextRecord* ctx, const AttribState& saved);

// An entry of AttribStacks::inherited: state copied from another context before this one had a drawable. The oldest
// copy comes first.
struct InheritedState : AttributeStackEntry {
  InheritedState* next;
};
InheritedState* inheritedBy(const ContextRecord* ctx);
