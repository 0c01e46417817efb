// Procedures that apply a filter's rows to a row of an image, for each base format, border mode and kind of filter.
#pragma once

#include <type_traits>

#include "client/context/pixel/pixel_span.h"

#define CONVOLVERS_OF(CONVOLVER, format, name)          \
  CONVOLVER(format, GL_REDUCE, Reduce##name)            \
  CONVOLVER(format, GL_CONSTANT_BORDER, Constant##name) \
  CONVOLVER(format, GL_REPLICATE_BORDER, Replicate##name)
#define CONVOLVERS(CONVOLVER)                      \
  CONVOLVERS_OF(CONVOLVER, GL_ALPHA, A)            \
  CONVOLVERS_OF(CONVOLVER, GL_RGB, RGB)            \
  CONVOLVERS_OF(CONVOLVER, GL_RGBA, RGBA)          \
  CONVOLVERS_OF(CONVOLVER, GL_LUMINANCE, L)        \
  CONVOLVERS_OF(CONVOLVER, GL_LUMINANCE_ALPHA, LA) \
  CONVOLVERS_OF(CONVOLVER, GL_INTENSITY, I)

extern "C" {
#define CONVOLVER(format, border, name)                           \
  std::remove_pointer_t<ConvolveRowsProc> __glConvolveRows##name; \
  std::remove_pointer_t<ConvolveRowsProc> __glConvolveRowsSeparable##name;
CONVOLVERS(CONVOLVER)
#undef CONVOLVER
}
