// Tables of the byte offsets of a surface's pixels, by column and row. In every layout the offset is the sum of whole
// tiles plus, inside the tile, the exclusive or of one value for the column and one for the row.
#pragma once

#include <memory>
#include <vector>

#include "platform/chip/lanes.h"
#include "platform/chip/surface_layout.h"

namespace chip {

constexpr std::uint32_t surfaceLimit = 4096;  // columns and rows count modulo this

class PixelMap {
 public:
  PixelMap(const Layout& layout, unsigned pixelBytes)
      : inside(layout.tiling == Tiling::linear ? 0 : layout.tileBytes() - 1), column(surfaceLimit), row(surfaceLimit) {
    for (std::uint32_t i = 0; i < surfaceLimit; ++i) {
      column[i] = static_cast<std::uint32_t>(layout.place(i * pixelBytes, 0));
      row[i] = static_cast<std::uint32_t>(layout.place(0, i));
    }
  }
  std::uint32_t at(std::uint32_t x, std::uint32_t y) const {
    const std::uint32_t c = column[x & (surfaceLimit - 1)], r = row[y & (surfaceLimit - 1)];
    return ((c ^ r) & inside) + (c & ~inside) + (r & ~inside);
  }
  // The same for eight pixels, from the table entries of their columns and rows.
  LANES_INLINE static void join(IntLanes& place, const IntLanes& c, const IntLanes& r, const IntLanes& inside) {
    place = ((c ^ r) & inside) + (c & ~inside) + (r & ~inside);
  }
  const std::uint32_t* columns() const { return column.data(); }
  const std::uint32_t* rows() const { return row.data(); }
  std::uint32_t insideBits() const { return inside; }

 private:
  std::uint32_t inside;
  std::vector<std::uint32_t> column, row;
};

// A cache of pixel maps, as textures and buffers share a few pitches.
using PixelMapPointer = std::shared_ptr<const PixelMap>;
class PixelMaps {
 public:
  PixelMapPointer get(const Layout& layout, unsigned pixelBytes) {
    for (const Entry& entry : entries)
      if (entry.tiling == layout.tiling && entry.pitch == layout.pitch && entry.pixelBytes == pixelBytes)
        return entry.map;
    if (entries.size() == maximum) entries.erase(entries.begin());
    entries.push_back({layout.tiling, layout.pitch, pixelBytes, std::make_shared<PixelMap>(layout, pixelBytes)});
    return entries.back().map;
  }

 private:
  static constexpr std::size_t maximum = 128;
  struct Entry {
    Tiling tiling;
    std::uint32_t pitch;
    unsigned pixelBytes;
    PixelMapPointer map;
  };
  std::vector<Entry> entries;
};

}  // namespace chip
