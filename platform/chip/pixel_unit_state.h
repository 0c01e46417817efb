// State of the pixel half between packets.
#pragma once

#include "platform/chip/draw_state.h"
#include "platform/chip/fast_clear_flags.h"

namespace chip {

struct PendingDraw {
  std::shared_ptr<const DrawState> state;
  BatchPointer owned;  // only in the first of the draws that share the batch
  const PrimitiveBatch* batch;
  std::vector<ProgramInput> inputs;
  ScreenRect bounds;   // nothing is drawn outside
  std::uint8_t chips;  // chips of a pair that count the pixels, a bit each
};

struct ColourClear {
  std::uint32_t position, units, colour;
};

struct PixelState {
  ProgramStore programs;
  PixelMaps maps;
  FastClearFlags depthClearFlags;
  std::vector<ColourClear> colourClears;
  std::array<std::uint32_t, 2> samplesPassed{};  // of each chip of a pair

  // Caches of decoded state, valid until the registers that it was decoded from are written.
  std::shared_ptr<const DrawState> state;
  std::uint64_t stateRead = 0;
  std::vector<std::shared_ptr<const Texture>> textures;
  struct KeptProgram {
    std::uint64_t version;
    std::array<std::uint32_t, 10> words;
    std::shared_ptr<const FragmentProgram> program;
  };
  std::vector<KeptProgram> keptPrograms;
  std::shared_ptr<const Constants> constants;
  std::uint64_t constantsRead = 0;

  // Pending draws, in order. They share one pass over the tiles.
  std::vector<PendingDraw> pending;
  Targets pendingTargets;  // the buffers of all of them
  std::size_t pendingPrimitives = 0;
  ScreenRect pendingBounds = noBounds;
  std::array<std::uint64_t, Targets::count> pendingReach{};  // bytes from the start of each buffer that they can touch
  struct Bytes {
    std::uint64_t address, size;
  };
  std::vector<Bytes> pendingTextures;  // memory that they sample, with duplicates

  // During a pass: the shapes that touch each tile, in drawing order.
  struct TileShape {
    std::uint32_t draw, primitive;
  };
  std::vector<std::vector<TileShape>> tileShapes;

  struct Worker;
  std::vector<std::shared_ptr<Worker>> workers;
};

// Executes the pending draws.
void drawPending(Chip& chip);

}  // namespace chip
