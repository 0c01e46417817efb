// Adjustments of the TV picture by the user, with options or with requests of the extension.
#pragma once

#include "display/screen/options.h"
#include "display/screen/screen_record.h"

struct TvAdjustment {
  int option;
  const char* name;
  int MolenTVState::*value;
  int minimum, maximum;
};
constexpr TvAdjustment tvHSize = {OPTION_TV_H_SIZE_ADJ, "TVHSizeAdj", &MolenTVState::tvHSizeAdj, -30, 30},
                       tvVSize = {OPTION_TV_V_SIZE_ADJ, "TVVSizeAdj", &MolenTVState::tvVSizeAdj, -6, 6},
                       tvHPosition = {OPTION_TV_H_POS_ADJ, "TVHPosAdj", &MolenTVState::tvHPosAdj, -30, 30},
                       tvVPosition = {OPTION_TV_V_POS_ADJ, "TVVPosAdj", &MolenTVState::tvVPosAdj, -6, 6},
                       tvHStart = {OPTION_TV_H_START_ADJ, "TVHStartAdj", &MolenTVState::tvHStartAdj, -30, 30},
                       tvColour = {OPTION_TV_COLOR_ADJ, "TVColorAdj", &MolenTVState::tvColorAdj, 0, 255};
