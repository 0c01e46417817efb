// Which colour buffers are drawn to.
#pragma once

#include "client/core/forward.h"

// 0, or the error. Visuals differ in what they have.
GLenum checkDrawBuffer(const ContextRecord* ctx, GLenum mode);

// Draws to these from now on, as glDrawBuffersZOX would; the list has been checked. glPopAttrib restores with it.
void setDrawBuffers(ContextRecord* ctx, int count, const GLenum* buffers);
