// Executes the pending draws. The screen is split into tiles; each free thread takes the next one and draws all shapes
// that touch it, in order. So the result does not depend on the number of threads.
#include <atomic>

#include "platform/chip/chip.h"
#include "platform/chip/tile_drawing.h"

namespace chip {

namespace {

// Maps the memory of a target for the duration of a pass.
MemoryView openTarget(Chip& chip, const Target& target, std::uint64_t size, OpenTarget& open) {
  open.target = target;
  open.size = size;
  MemoryView view(chip.memory, target.address, open.size, MemoryView::readWrite);
  open.memory = view.data();
  if (!target.mapped() && target.samples == 1) open.map = chip.pixel->maps.get(target.layout(), target.bytes);
  open.findRuns();
  return view;
}

// Each worker has its own share of the tiles, and takes from the others' only when that is done: the core that drew to
// a tile last still has it in its cache.
class TileShares {
 public:
  TileShares(std::uint32_t tiles, unsigned workers) : tiles(tiles), taken(workers) {
    for (std::size_t worker = 0; worker < workers; ++worker) taken[worker].share = worker;
  }
  // The next tile to draw. To be called exactly once for each tile.
  std::uint32_t next(unsigned worker) {
    for (std::size_t& share = taken[worker].share;; share = (share + 1) % taken.size()) {
      const std::uint32_t number = taken[share].count.fetch_add(1, std::memory_order_relaxed) + start(share);
      if (number < start(share + 1)) return number;
    }
  }

 private:
  std::uint32_t start(std::size_t share) const { return static_cast<std::uint32_t>(tiles * share / taken.size()); }
  struct alignas(64) Taken {
    std::atomic<std::uint32_t> count{0};
    std::size_t share;  // that this worker currently takes tiles from
  };
  std::uint32_t tiles;
  std::vector<Taken> taken;
};

}  // namespace

void drawPending(Chip& chip) {
  PixelState& pixel = *chip.pixel;
  if (pixel.pending.empty()) return;
  const std::vector<PendingDraw> draws = std::move(pixel.pending);
  pixel.pending.clear();
  pixel.pendingPrimitives = 0;
  pixel.pendingTextures.clear();

  const ScreenRect all = std::exchange(pixel.pendingBounds, noBounds);
  const std::array<std::uint64_t, 6> sizes = std::exchange(pixel.pendingReach, {});

  Pass pass{pixel, draws[0].state->clip.offset, {}};
  const Targets targets = std::exchange(pixel.pendingTargets, {});
  std::vector<MemoryView> views;
  bool reached = true;
  for (unsigned i = 0; i < Targets::count; ++i) {
    if (!targets.at(i)) continue;
    views.push_back(openTarget(chip, targets.at(i), sizes[i], pass.buffers[i]));
    reached &= pass.buffers[i].memory != nullptr;
  }
  if (!reached)
    return chip.note("a render target was removed from memory before it was drawn to", targets.colour[0].address);
  std::vector<const Texture*> opened;
  for (const PendingDraw& draw : draws) {
    for (const auto& texture : draw.state->textures) {
      if (!texture || texture->memory) continue;
      views.emplace_back(chip.memory, texture->address, texture->size, MemoryView::readOnly);
      texture->memory = views.back().data();
      opened.push_back(texture.get());
    }
  }

  // Lists the primitives that touch each tile, in drawing order.
  const std::int32_t firstX = all.left / tileWidth, firstY = all.top / tileHeight;
  const std::int32_t columns = (all.right - 1) / tileWidth - firstX + 1,
                     tileRows = (all.bottom - 1) / tileHeight - firstY + 1;
  const auto tiles = static_cast<std::uint32_t>(columns * tileRows);
  auto& shapes = pixel.tileShapes;
  if (shapes.size() < tiles) shapes.resize(tiles);
  std::size_t count = 0;
  for (std::uint32_t d = 0; d < draws.size(); ++d) {
    const auto& primitives = draws[d].batch->primitives;
    for (std::uint32_t p = 0; p < primitives.size(); ++p) {
      const Primitive& shape = primitives[p];
      const ScreenRect rect = common(draws[d].bounds, {shape.left, shape.top, shape.right, shape.bottom});
      if (rect.empty()) continue;
      for (std::int32_t y = rect.top / tileHeight; y <= (rect.bottom - 1) / tileHeight; ++y)
        for (std::int32_t x = rect.left / tileWidth; x <= (rect.right - 1) / tileWidth; ++x, ++count)
          shapes[static_cast<std::size_t>((y - firstY) * columns + x - firstX)].push_back({d, p});
    }
  }

  while (pixel.workers.size() < chip.workers.count()) pixel.workers.push_back(std::make_shared<PixelState::Worker>());
  // A new state can have the address of one that was deleted.
  for (const auto& worker : pixel.workers) worker->state = nullptr;
  const auto drawTile = [&](std::uint32_t tile, unsigned worker) {
    if (shapes[tile].empty()) return;
    const auto column = static_cast<std::int32_t>(tile) % columns, row = static_cast<std::int32_t>(tile) / columns;
    const std::int32_t left = (firstX + column) * tileWidth, top = (firstY + row) * tileHeight;
    TileDrawing drawing(pass, *pixel.workers[worker], left, top);
    for (const PixelState::TileShape *one = shapes[tile].data(), *end = one + shapes[tile].size(); one < end; ++one) {
      if (one + 1 < end) {  // prefetch the next one
        const PrimitiveBatch& batch = *draws[one[1].draw].batch;
        const auto* next = reinterpret_cast<const char*>(&batch.primitives[one[1].primitive]);
        for (std::size_t line = 0; line < sizeof(Primitive); line += 64) __builtin_prefetch(next + line);
      }
      drawing.draw(draws[one->draw], draws[one->draw].batch->primitives[one->primitive]);
    }
    shapes[tile].clear();
  };
  constexpr std::uint32_t oneCache = 256;  // tiles whose buffers fit the cache of one core
  // Waking other threads takes longer than drawing a few small shapes.
  if (tiles <= 4 && count <= 16) {
    for (std::uint32_t tile = 0; tile < tiles; ++tile) drawTile(tile, 0);
  } else if (tiles <= oneCache) {
    chip.workers.forEach(tiles, drawTile);
  } else {
    TileShares shares(tiles, chip.workers.count());
    chip.workers.forEach(tiles, [&](std::uint32_t, unsigned worker) { drawTile(shares.next(worker), worker); });
  }

  for (const auto& worker : pixel.workers) {
    const auto passed = std::exchange(worker->samplesPassed, {});
    for (unsigned i = 0; i < 2; ++i) pixel.samplesPassed[i] += passed[1u << i] + passed[3];
  }
  for (const Texture* texture : opened) texture->memory = nullptr;
}

}  // namespace chip
