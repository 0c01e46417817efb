// glDrawPixels in software.
#include "client/context/pixel/pixel_procs.h"
#include "client/pixel/pixel_rectangles.h"
#include "client/pixel/window_rows.h"

extern "C" {

void __glSlowPickDrawPixels(ContextRecord* ctx, int width, int height, GLenum format, GLenum type, const void* pixels,
                            int packed) {
  PixelSpanInfo info;
  __glInitDrawPixelsInfo(ctx, &info, width, height, format, type, pixels);
  __glLoadUnpackModes(ctx, &info, packed);
  if (!__glClipDrawPixels(ctx, &info)) return;
  __glInitUnpacker(ctx, &info);
  __glGenericPickDrawPixels(ctx, &info);
}

void __glGenericPickDrawPixels(ContextRecord* ctx, PixelSpanInfo* info) {
  PixelSpanRequest request{SPAN_MEMORY, SPAN_FRAMEBUFFER, SPAN_DRAW_PIXELS, true};
  info->spanProcCount = 0;
  __glPickPixelSpanProcs(ctx, info, &request);
  info->renderProc = request.renderProc;
  drawRows(ctx, info, [info](SpanRows&, bool) {
    const void* row = info->src.current;
    info->src.current += info->src.rowIncrement;
    return row;
  });
}
}
