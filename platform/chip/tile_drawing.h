// Draws in one tile of the screen all that touches it, in order.
#pragma once

#include <array>
#include <memory>
#include <span>
#include <vector>

#include "platform/chip/held_tile.h"
#include "platform/chip/pixel_state.h"

namespace chip {

// The buffers, for as long as they are drawn to.
struct Pass {
  PixelState& pixel;
  std::int32_t offset;  // columns that memory lies further on
  std::array<OpenTarget, Targets::count> buffers;
};

// A block of 4 by 2 pixels, two quads side by side, with the samples that a shape covers in it.
struct Covered {
  const Primitive* shape;
  std::int32_t x, y;
  std::uint8_t lanes[6];  // of each sample
  std::uint8_t chips;     // that count it
  std::uint8_t place;     // in the tile
  std::uint8_t block;     // of the program's run that has its colour
};

// What waits until the program runs for all of it. A shape of one colour takes one block of the run however large it
// is.
struct WaitingBlocks {
  static constexpr unsigned most = 64;
  unsigned count = 0, run = 0;  // run: blocks that the program runs for
  std::array<Covered, most> covered;
  std::array<std::array<std::int32_t, 2>, mostBlocks> places;  // of the run's blocks
  BlockRow fog;                                                // their amounts
  std::uint64_t taken[2] = {};  // a bit for each block of the tile that something waits for
};

// What a thread that draws keeps from tile to tile.
struct PixelState::Worker {
  FragmentFile file;
  FragmentOutputs outputs;
  WaitingBlocks waiting;
  std::array<HeldTile, Targets::count> tiles;
  const DrawState* state = nullptr;  // that the file is prepared for
  TextureUnits units{};
  std::array<std::uint32_t, 4> samplesPassed{};  // by the chips that draw
};

class TileDrawing {
 public:
  TileDrawing(Pass& pass, PixelState::Worker& worker, std::int32_t left, std::int32_t top);
  ~TileDrawing();
  void draw(const PendingDraw& next, const Primitive& shape);

 private:
  using Columns = std::uint64_t;  // of the tile, a bit each
  typedef Columns FourColumns __attribute__((vector_size(4 * sizeof(Columns)), may_alias));
  struct Inside {  // the columns of each row
    FourColumns of[tileHeight / 4];
    Columns row(unsigned number) const { return of[number / 4][number % 4]; }
  };

  void prepare(const DrawState& next);
  void fillCleared(const ScreenRect& rect);
  void clipTile();
  unsigned placeOf(std::int32_t x, std::int32_t y) const {
    return static_cast<unsigned>(y - tile.top) / 2 * blocksAcross + static_cast<unsigned>(x - tile.left) / 4;
  }
  Columns columnsIn(const ScreenRect& rect) const;
  static void cut(double corner, double right, double down, std::int32_t rows, Inside& inside);
  template <bool several>
  void scan(const ScreenRect& rect);

  bool isUniform() const;
  bool fills() const;
  template <class ColumnsOf>
  void fill(const ScreenRect& rect, ColumnsOf columnsOf);

  void wait(const Covered& covered);
  void resolve(const Covered& covered);
  void average(unsigned block, PixelWords& words);
  void averageBytes(unsigned block, IntLanes& word);
  void interpolatedDepth(const Covered& covered, unsigned sample, IntLanes& depth) const;
  void programDepth(unsigned block, IntLanes& depth) const;
  template <bool usual>
  unsigned test(std::span<Covered> blocks, std::uint8_t* passed);
  void reject(Covered& covered) const;

  void interpolate();
  void runProgram();
  void finish();
  void pack(unsigned t, const ColourRows& colour, PixelWords* words) const;
  void write(unsigned t);

  Pass& pass;
  PixelState::Worker& worker;
  const ScreenRect tile;
  const PendingDraw* call = nullptr;
  const DrawState* state = nullptr;
  const Primitive* primitive = nullptr;
  const Plane* planes = nullptr;
  std::array<Columns, tileHeight> allowed;  // columns of each row that the clip rectangles let in
  double sampleX[6], sampleY[6];            // in the pixel
  std::uint8_t sampleLanes[6];              // that the sample mask lets in
  bool tests = false;                       // blocks are tested before the program runs
  bool reads = false;                       // some buffer's old pixels count
  bool plain = false;                       // colours reach the buffers without a look at anything
  bool uniform = false;                     // the shape's pixels all have one colour
  bool averagesBytes = false;               // of samples, without floats
  bool ready = false;                       // and the run's last block stands for it
  unsigned interpolated = 0;                // blocks of the run that have their inputs
};

}  // namespace chip
