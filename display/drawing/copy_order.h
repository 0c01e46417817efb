// Sorts the boxes of a region so that no copy overwrites the source of a later one: if the region moves down, bands are
// copied from the bottom up; if it moves right, the boxes of each band from right to left.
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
