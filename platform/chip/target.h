// Render targets and the memory layout of their pixels and samples.
#pragma once

#include <array>

#include "platform/chip/pixel_format.h"
#include "platform/chip/pixel_map.h"

namespace chip {

struct Target {
  std::uint32_t address = 0, pitch = 0;  // pitch in pixels
  std::uint8_t bytes = 0;                // per pixel; 0: no buffer
  std::uint8_t samples = 1;
  bool depth = false;
  Tiling tiling = Tiling::linear;
  std::array<std::uint32_t, 7> mapping{};  // address mapping by banks and tiles; bit 0 of word 0: in use

  explicit operator bool() const { return bytes != 0; }
  bool operator==(const Target&) const = default;
  bool mapped() const { return mapping[0] & 1; }
  Layout layout() const { return {tiling, pitch * bytes}; }
};

// Byte offset of a sample in the buffer. mappedPlace is for buffers that are `mapped`.
std::uint64_t samplePlace(const Target& target, std::uint32_t x, std::uint32_t y, unsigned sample);
std::uint64_t mappedPlace(const Target& target, std::uint32_t x, std::uint32_t y, unsigned sample);
// How many bytes from the start the pixels with x < right and y < bottom can touch.
std::uint64_t reachOf(const Target& target, std::uint32_t right, std::uint32_t bottom);

// A render target and its memory while it is drawn to.
struct OpenTarget {
  Target target;
  PixelMapPointer map;
  std::byte* memory = nullptr;
  std::uint64_t size = 0;
  bool fours = false;  // four adjacent pixels are contiguous, 8 or 16 bytes
  bool rows = false;   // whole rows are contiguous
  bool quads = false;  // 2 by 2 pixels of a sample are contiguous

  void findRuns() {
    const bool bytewise = target.tiling == Tiling::byteMicro || target.tiling == Tiling::byteBoth;
    fours = map && (target.bytes == 2 || (target.bytes == 4 && !bytewise));
    rows = fours && target.tiling == Tiling::linear;
    quads = target.samples > 1 && !target.mapped() && (target.bytes == 2 || target.bytes == 4);
  }
  std::uint64_t place(std::uint32_t x, std::uint32_t y, unsigned sample) const {
    if (target.mapped()) return mappedPlace(target, x, y, sample);
    return target.samples > 1 ? samplePlace(target, x, y, sample) : map->at(x, y);
  }
  // Loads the block of eight pixels at (x, y), in the order of the lanes; x is a multiple of 4, y of 2. Only pairs of
  // pixels with a lane in `lanes` are accessed.
  void load(std::uint32_t x, std::uint32_t y, unsigned sample, unsigned lanes, PixelWords& words) const {
    if (lanes != 255 || !loadBlock(x, y, sample, words.word[0])) loadPairs(x, y, sample, lanes, words);
  }
  // Loads the whole block, for `fours` and `quads`. False: another layout, or the block reaches beyond the buffer.
  bool loadBlock(std::uint32_t x, std::uint32_t y, unsigned sample, IntLanes& block) const {
    if (fours && std::max(map->at(x, y), map->at(x, y + 1)) + 4 * target.bytes <= size) {
      loadBlocks(x, y, 1, &block);
      return true;
    }
    if (quads) loadQuads(x, y, sample, block);
    return quads;
  }
  void store(std::uint32_t x, std::uint32_t y, unsigned sample, unsigned lanes, const PixelWords& words) const {
    if (fours && lanes == 255) return storeBlocks(x, y, 1, words.word);
    if (quads && lanes == 255) return storeQuads(x, y, sample, words.word[0]);
    storePairs(x, y, sample, lanes, words);
  }
  // Adjacent whole blocks, for `rows`. With `fours` alone, `count` must be 1.
  void loadBlocks(std::uint32_t x, std::uint32_t y, unsigned count, IntLanes* blocks) const;
  void storeBlocks(std::uint32_t x, std::uint32_t y, unsigned count, const IntLanes* blocks) const;

  // Loads all samples of a block, for colour buffers with `quads`. `apart`: distance of the samples in `blocks`.
  void loadSamples(std::uint32_t x, std::uint32_t y, IntLanes* blocks, std::size_t apart) const;

 private:
  void loadQuads(std::uint32_t x, std::uint32_t y, unsigned sample, IntLanes& block) const;
  void storeQuads(std::uint32_t x, std::uint32_t y, unsigned sample, const IntLanes& block) const;
  void loadPairs(std::uint32_t x, std::uint32_t y, unsigned sample, unsigned lanes, PixelWords& words) const;
  void storePairs(std::uint32_t x, std::uint32_t y, unsigned sample, unsigned lanes, const PixelWords& words) const;
};

}  // namespace chip
