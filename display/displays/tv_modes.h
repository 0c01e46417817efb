// Modes for TV output.
#pragma once

constexpr int tvStandardCount = 6;

struct TvControllerTiming {
  int crtcHTotal, crtcVTotal, hSyncStart, vSyncStart, hSyncEnd, vSyncEnd;
};
struct TvMode {
  int width, height;
  struct {
    int hTotal, vTotal;
  } totals[tvStandardCount];
  TvControllerTiming ntsc, others;
};
constexpr int tvModeCount = 14;
extern const TvMode tvModes[tvModeCount];

int findTvMode(int width, int height);  // returns its row; -1: none
