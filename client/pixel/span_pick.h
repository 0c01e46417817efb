// How the list of a transfer's procedures is put together.
#pragma once

#include "client/context/pixel/pixel_span.h"

struct SpanPick {
  ContextRecord* ctx;
  PixelSpanInfo* info;
  PixelSpanRequest* request;
  bool unit, magnify;  // the image keeps its width or shrinks; keeps it or grows
  bool modify;         // glPixelTransfer changes something
  bool imaging;        // and stages of the imaging subset follow

  void add(SpanProc proc) {
    if (proc) info->spanProcs[info->spanProcCount++] = proc;
  }
};

bool isPackedType(GLenum type);
bool isColorFormat(GLenum format);  // also the driver's own; GL_INTENSITY is none

// What an image of these dimensions is convolved with; null: nothing, or a filter without weights.
const ConvolutionFilterRecord* filterOf(const ContextRecord* ctx, const PixelSpanInfo* info);

void pickReadProc(SpanPick& pick, bool& packed);  // packed: it writes what the application wants
void pickRenderProc(SpanPick& pick);

extern "C" {
void __glPickColorTableSpanProcs(ContextRecord* ctx, PixelSpanInfo* info);
void __glPickConvolutionSpanProcs(ContextRecord* ctx, PixelSpanInfo* info);
void __glPickColorMatrixSpanProcs(ContextRecord* ctx, PixelSpanInfo* info);
int __glPickHistogramMinmaxSpanProcs(ContextRecord* ctx, PixelSpanInfo* info);  // 1: the transfer ends there
}
