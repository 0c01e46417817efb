// Rows of an image on their way into the window, for glDrawPixels and glCopyPixels.
#pragma once

#include <cstdlib>
#include <vector>

#include "client/pixel/convolved_rows.h"

// Calls nextRow() for each source row, in order, and draws those that reach a row of the window which no earlier one
// has covered. nextRow(false) may leave the reading out.
template <class NextRow>
void drawRows(ContextRecord* ctx, PixelSpanInfo* info, NextRow nextRow) {
  std::vector<std::int32_t> pixelArray(std::size_t(info->columns) + 2);
  info->pixelArray = pixelArray.data();
  __glComputeSpanPixelArray(ctx, info);
  if (info->zoomX > -1 && info->zoomX < 1) info->width = std::abs(info->endCol - info->startCol);
  SpanRows rows(ctx, info, info->width);
  if (!rows) return;
  ConvolvedRows convolved(ctx, info);
  if (!convolved) return;
  float y = info->y;
  for (int i = 0; i < convolved.count(); ++i) {
    bool shows = convolved.givesRow(i);
    if (shows) {
      info->y = y;
      y += info->zoomY;
      shows = int(y) != info->startRow;
    }
    const bool needed = shows || convolved.convolves();
    const void* row = i < info->height ? nextRow(rows, needed) : nullptr;
    if (needed) row = convolved.run(rows, i, row);
    if (shows) info->renderProc(ctx, info, row);
  }
}
