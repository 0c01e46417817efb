// The order in which the boxes of a region can be copied without one writing where a later one still reads: bands go
// from the bottom when all moves down, and the boxes of each band from the right when they move there.
#pragma once

#include <algorithm>
#include <vector>

#include "xf86screen.h"

template <class Item, class TopOf>
void orderForCopy(std::vector<Item>& items, TopOf topOf, bool down, bool right) {
  const auto reverseBands = [&] {
    for (auto band = items.begin(); band != items.end();) {
      const auto next = std::find_if(band, items.end(), [&](const Item& item) { return topOf(item) != topOf(*band); });
      std::reverse(band, next);
      band = next;
    }
  };
  if (down) {
    std::reverse(items.begin(), items.end());
    reverseBands();
  }
  if (right) reverseBands();
}
