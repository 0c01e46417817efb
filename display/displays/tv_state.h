// State of a screen's TV output.
#pragma once

#include <cstdint>

struct TvTiming {
  std::int64_t t[21];
};

struct MolenTVState {
  int tvEncoder;   // generation: 3, 2, or 0: none
  int tvStandard;  // 0 NTSC, 1 PAL, 2 PAL-M, 3 PAL-SCART, 4 PAL-CN, 5 PAL-K1
  std::uint8_t tvJapan, tvTimingSaved;
  int tvHSyncOffset, tvHSyncWidth, tvHBlank;
  int tvVSyncOffset, tvVSyncWidth, tvVBlank;
  int tvRefClock;
  int tvHStartAdj, tvHSizeAdj, tvHPosAdj, tvVSizeAdj, tvVPosAdj, tvColorAdj;
  int tvDefHStart, tvDefHSize, tvDefHPos, tvDefVSize, tvDefVPos, tvDefColor;
  TvTiming tvTiming;
};
