// The driver's options, by their tokens in its list.
#pragma once

enum MolenOption : int {
  OPTION_DESKTOP_SETUP = 22,
  OPTION_MONITOR_LAYOUT = 23,
  OPTION_OVERLAY_ON_CRTC2 = 24,
  OPTION_SCREEN_OVERLAP = 28,
  OPTION_IGNORE_EDID = 29,
  OPTION_NO_TV = 61,
};
