// The value of an option, or its default if it is not set, and the source that the log reports.
#pragma once

#include "display/screen/screen_record.h"

template <class T>
struct Chosen {
  T value;
  XMessage source;
};

inline Chosen<int> chooseNumber(const XScreen* screen, MolenOption option) {
  int value;
  if (xf86IsOptionSet(screen->options, option) && xf86GetOptValInteger(screen->options, option, &value))
    return {value, X_CONFIG};
  return {molenOptionRows[option].value, X_DEFAULT};
}
inline Chosen<bool> chooseFlag(const XScreen* screen, MolenOption option) {
  int value;
  if (xf86IsOptionSet(screen->options, option) && xf86GetOptValBool(screen->options, option, &value))
    return {value != 0, X_CONFIG};
  return {molenOptionRows[option].value != 0, X_DEFAULT};
}
