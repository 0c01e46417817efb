#pragma once

#include "client/context/pixel/transfer_state.h"

extern "C" {
void __glInitHistogramState(ContextRecord* ctx);
void __glFreeHistogramState(ContextRecord* ctx);
void __glInitMinmaxState(ContextRecord* ctx);
void __glFreeMinmaxState(ContextRecord* ctx);

// GL_NO_ERROR, or the error to raise.
GLenum __glCheckHistogramArgs(ContextRecord* ctx, GLenum target, GLsizei width, GLenum internalFormat);
GLenum __glCheckMinmaxArgs(ContextRecord* ctx, GLenum target, GLenum internalFormat);

// 1: the record describes the new histogram, whose counts are still undefined.
int __glResizeHistogram(ContextRecord* ctx, HistogramRecord* record, GLboolean isProxy, GLsizei width,
                        GLenum internalFormat, GLboolean sink);
void __glClearHistogram(ContextRecord* ctx, HistogramRecord* record);
void __glSetMinmaxFormat(ContextRecord* ctx, MinmaxRecord* record, GLenum internalFormat, GLboolean sink);
void __glResetMinmaxValues(ContextRecord* ctx, MinmaxRecord* record);
}
