// Whether a query runs. All that is drawn goes through the depth test then, where it is counted.
#pragma once

#include "client/context/state/enables.h"

inline bool countsFragments(const EnableFlags& enabled) {
  return enabled[ENABLE_OCCLUSION_TEST] || enabled[ENABLE_QUERY_ACTIVE];
}
