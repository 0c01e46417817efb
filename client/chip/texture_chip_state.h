// The register values of one texture, for whichever unit it is bound to.
#pragma once

#include <cstddef>
#include <cstdint>

struct TextureChipState {
  std::uint32_t filter0, filter1;
  std::uint32_t format0, format1, format2;  // of the base level, like `offset`
  std::uint32_t borderColor;
  std::uint32_t offset;
  std::uint32_t reserved;
  std::uint32_t levelOffset[12];  // chip address, tiling in the low bits
  std::uint32_t levelFormat0[12], levelFormat1[12], levelFormat2[12];
  std::uint8_t needsCachePartition;
  std::uint8_t noFiltering;   // float formats: only nearest filtering
  std::uint8_t wrapAdjusted;  // border wraps have been replaced
};
