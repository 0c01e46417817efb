// Which colour buffers are drawn to.
#pragma once

#include "client/core/forward.h"

// 0, or the GL error if the visual has no such buffer.
GLenum checkDrawBuffer(const ContextRecord* ctx, GLenum mode);

// Sets the draw buffers like glDrawBuffersZOX, without checking the list. glPopAttrib uses it too.
void setDrawBuffers(ContextRecord* ctx, int count, const GLenum* buffers);
