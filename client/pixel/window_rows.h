// Rows of an image on their way into the window, for glDrawPixels and glCopyPixels.
#pragma once

#include <algorithm>
#include <cstring>
#include <vector>

#include "client/pixel/convolved_rows.h"

inline bool shrinksColumns(const PixelSpanInfo* info) { return info->zoomX > -1 && info->zoomX < 1; }

// Of a row, the groups that a shrunken image shows.
inline const void* shownGroups(PixelSpanInfo* info, const void* row, int components, void* out) {
  const auto* from = static_cast<const float*>(row);
  auto* to = static_cast<float*>(out);
  info->rowWidth = info->columns;
  for (int i = 0; i < info->columns; from += info->pixelArray[i++] * components, to += components)
    std::memcpy(to, from, static_cast<std::size_t>(components) * sizeof(float));
  return out;
}

// How `groups` of the result lie on the window's columns.
inline std::vector<std::int32_t> spreadOverColumns(ContextRecord* ctx, PixelSpanInfo* info, int groups) {
  std::vector<std::int32_t> pixelArray(static_cast<std::size_t>(std::max(groups, info->columns)) + 2);
  info->pixelArray = pixelArray.data();
  info->rowWidth = groups;
  __glComputeSpanPixelArray(ctx, info);
  // Rounding may leave a column more than groups to show: it repeats the last.
  for (int i = 0, at = 0; shrinksColumns(info) && i < info->columns; at += pixelArray[i++])
    if (at + pixelArray[i] >= groups) pixelArray[i] = 0;
  return pixelArray;
}

// Calls nextRow() for each source row, in order, and draws those that reach a row of the window which no earlier one
// has covered. nextRow(false) may leave the reading out. An image is filtered whole and shrunk afterwards; others lose
// the columns that do not show before anything else is done with them.
template <class NextRow>
void drawRows(ContextRecord* ctx, PixelSpanInfo* info, NextRow nextRow) {
  const bool filters = info->convolutionFilter, shrinks = shrinksColumns(info);
  const int groups = info->width + (filters ? ctx->pixel.convolution2DWidthChange : 0);
  if (groups <= 0) return;
  const std::vector<std::int32_t> pixelArray = spreadOverColumns(ctx, info, groups);
  SpanRows rows(ctx, info, shrinks && !filters ? info->columns : info->width);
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
    rows.newRow();
    const void* row = i < info->height ? nextRow(rows, needed) : nullptr;
    if (needed) row = convolved.run(rows, i, row);
    if (shows && filters && shrinks) row = shownGroups(info, row, 4, rows.first());
    if (shows) info->renderProc(ctx, info, row);
  }
}
