// Rows of an image on their way into the window, for glDrawPixels and glCopyPixels.
#pragma once

#include <cstdlib>
#include <vector>

#include "client/pixel/span_rows.h"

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
  float y = info->y;
  for (int i = 0; i < info->height; ++i) {
    info->y = y;
    y += info->zoomY;
    const bool shows = int(y) != info->startRow;
    const void* row = nextRow(rows, shows);
    if (shows) info->renderProc(ctx, info, rows.run(row));
  }
}
