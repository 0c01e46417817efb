// The chip's memory for the fast-clear flags of depth tiles: a clear sets flags instead of writing to the buffer.
#pragma once

#include <cstdint>
#include <vector>

namespace chip {

class FastClearFlags {
 public:
  static constexpr std::uint32_t unitsPerTile = 16, units = 1u << 22;

  // False: the range exceeds this memory.
  bool fill(std::uint64_t start, std::uint64_t count, bool cleared) {
    if (start + count > units) return false;
    if (tiles.empty()) tiles.resize(units / unitsPerTile);
    for (std::uint64_t unit = start; unit < start + count; unit += unitsPerTile) tiles[unit / unitsPerTile] = cleared;
    return true;
  }
  // The flag of the tile of 16 by 16 pixels at (x, y), 1: cleared. Null: nothing was ever cleared, or the tile is
  // outside this memory. With four pipes the flags of 2 by 2 tiles are adjacent.
  std::uint8_t* tile(std::uint32_t position, std::uint32_t pitch, bool fourPipes, std::uint32_t x, std::uint32_t y) {
    std::uint64_t index;
    if (fourPipes)
      index = (position + std::uint64_t{2} * pitch * (y / 32) + 2 * (x & ~31u)) / unitsPerTile + (y >> 4 & 1) * 2 +
              (x >> 4 & 1);
    else
      index = (position + std::uint64_t{pitch} * (y / 16) + (x & ~15u)) / unitsPerTile;
    return index < tiles.size() ? &tiles[index] : nullptr;
  }

 private:
  std::vector<std::uint8_t> tiles;
};

}  // namespace chip
