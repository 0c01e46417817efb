// Pixel state that glPushAttrib and glPushClientAttrib save.
#pragma once

#include "client/core/forward.h"

struct PixelModeAttribs {
  float scale[5], bias[5];  // red, green, blue, alpha, depth
  float postColorMatrixScale[4], postColorMatrixBias[4];
  float zoomX, zoomY;
  std::int32_t indexShift, indexOffset;
  bool mapColor, mapStencil;
  bool transferAtDefaults;  // no glPixelTransfer call has been accepted yet
  float postConvolutionScale[4], postConvolutionBias[4];
  GLenum readBuffer;           // what reads use
  GLenum readBufferRequested;  // as passed
};

struct PixelStoreModes {
  bool swapBytes, lsbFirst;
  std::int32_t rowLength, skipRows, skipPixels, alignment, imageHeight, skipImages;
};
