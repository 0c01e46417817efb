// The groups of state that glPushAttrib names, taken out of a context and put back into it or into another one.
#pragma once

#include "client/context/state/attribs.h"

// The enables are saved with every mask.
void saveGroups(ContextRecord* ctx, GLbitfield mask, AttribState& saved);

// Ends as if the application had set every value itself.
void restoreGroups(ContextRecord* ctx, GLbitfield mask, const AttribState& saved);

// The part of GL_TEXTURE_BIT. Only the targets in texturePushRecord are saved: code that is about to change another
// one first calls __glZOXUpdatePushAttribForTextureBit.
void saveTextures(ContextRecord* ctx, AttribState& saved);
void restoreTextures(ContextRecord* ctx, const AttribState& saved);
void recordTheSameTextures(ContextRecord* a, ContextRecord* b);
void restoreTextureEnables(ContextRecord* ctx, const AttribState& saved);
