// Builds the list of a transfer's procedures.
#pragma once

#include "client/context/pixel/pixel_span.h"

struct SpanPick {
  ContextRecord* ctx;
  PixelSpanInfo* info;
  PixelSpanRequest* request;
  bool unit, magnify;  // width is kept or reduced; kept or enlarged
  bool modify;         // glPixelTransfer changes something
  bool imaging;        // and stages of the imaging subset follow

  void add(SpanProc proc) {
    if (proc) info->spanProcs[info->spanProcCount++] = proc;
  }
};

bool isPackedType(GLenum type);
bool isColorFormat(GLenum format);  // also the driver's own formats, but not GL_INTENSITY

// The filter for images with these dimensions; null: none, or one without weights.
const ConvolutionFilterRecord* filterOf(const ContextRecord* ctx, const PixelSpanInfo* info);

void pickReadProc(SpanPick& pick, bool& packed);  // packed: pixels are read in the destination's type
void pickRenderProc(SpanPick& pick);

extern "C" {
void __glPickColorTableSpanProcs(ContextRecord* ctx, PixelSpanInfo* info);
void __glPickConvolutionSpanProcs(ContextRecord* ctx, PixelSpanInfo* info);
void __glPickColorMatrixSpanProcs(ContextRecord* ctx, PixelSpanInfo* info);
int __glPickHistogramMinmaxSpanProcs(ContextRecord* ctx, PixelSpanInfo* info);  // 1: the transfer ends there
}
