// Draws what is pending: the screen is cut into tiles, and whoever is free takes the next one and draws in it all that
// touches it, in order. So the picture does not depend on who drew what.
#include <bit>

#include "platform/chip/chip.h"
#include "platform/chip/pixel_state.h"

namespace chip {

struct PixelState::Worker {
  FragmentFile file;
  FragmentOutputs outputs;
  const DrawState* state = nullptr;  // that the file is prepared for
  const Constants* constants = nullptr;
  TextureUnits units{};
  std::array<std::uint32_t, 4> samplesPassed{};  // by the chips that draw
};

namespace {

constexpr std::int32_t tileSide = 32;
typedef double HalfLanes __attribute__((vector_size(4 * laneCount)));  // double numbers need twice the room
typedef std::int32_t HalfInts __attribute__((vector_size(2 * laneCount)));

// Two quads side by side: a block of 4 by 2 pixels.
constexpr IntLanes laneX = {0, 1, 0, 1, 2, 3, 2, 3}, laneY = {0, 0, 1, 1, 0, 0, 1, 1};
constexpr Lanes centreX = {0.5f, 1.5f, 0.5f, 1.5f, 2.5f, 3.5f, 2.5f, 3.5f};
constexpr Lanes centreY = {0.5f, 0.5f, 1.5f, 1.5f, 0.5f, 0.5f, 1.5f, 1.5f};

unsigned bitsOf(const IntLanes& mask) {
  __m128 halves[2];
  std::memcpy(halves, &mask, sizeof halves);
  return static_cast<unsigned>(_mm_movemask_ps(halves[0]) | _mm_movemask_ps(halves[1]) << 4);
}
void lanesOf(IntLanes& mask, unsigned bits) {
  constexpr IntLanes each = {1, 2, 4, 8, 16, 32, 64, 128};
  mask = (each & static_cast<std::int32_t>(bits)) != 0;
}

// The lanes of a block whose pixels are set in its two rows.
unsigned blockLanes(std::uint32_t upper, std::uint32_t lower) {
  return (upper & 3) | (lower & 3) << 2 | (upper & 12) << 2 | (lower & 12) << 4;
}

struct Pass {
  Chip& chip;
  PixelState& pixel;
  std::array<OpenTarget, 4> colour;
  OpenTarget depth, resolved;
};

struct Block {
  std::int32_t x, y;
  Lanes px, py;  // centres, from the primitive's origin
};

class TileDrawing {
 public:
  TileDrawing(const Pass& pass, PixelState::Worker& worker, ScreenRect tile) : pass(pass), worker(worker), tile(tile) {}

  void draw(const PendingDraw& next, const Primitive& shape) {
    if (worker.state != next.state.get()) prepare(next);
    call = &next;
    state = next.state.get();
    primitive = &shape;
    planes = next.batch->planes.data() + shape.firstPlane;
    const ScreenRect rect = common(common(tile, next.bounds), {shape.left, shape.top, shape.right, shape.bottom});
    if (rect.empty()) return;
    if (state->masks && pass.depth.target) fillCleared(rect);
    if (clipped != state) clipTile();
    uniform = isUniform();
    ready = false;
    if (state->samples > 1)
      scan<true>(rect);
    else
      scan<false>(rect);
  }

 private:
  void prepare(const PendingDraw& next) {
    worker.state = next.state.get();
    if (worker.constants != next.state->constants.get()) {
      worker.constants = next.state->constants.get();
      loadConstants(worker.file, *worker.constants, pass.chip.generation);
    }
    std::memset(static_cast<void*>(&worker.outputs), 0, sizeof worker.outputs);
    for (unsigned unit = 0; unit < 16; ++unit) worker.units[unit] = next.state->textures[unit].get();
  }

  // Cleared depth tiles become real memory before anybody looks at them.
  void fillCleared(const ScreenRect& rect) {
    constexpr std::int32_t side = 16;
    for (std::int32_t y = rect.top & -side; y < rect.bottom; y += side) {
      for (std::int32_t x = rect.left & -side; x < rect.right; x += side) {
        std::uint8_t* cleared =
            pass.pixel.depthMasks.tile(state->maskPosition, state->maskPitch, state->fourPipes,
                                       static_cast<std::uint32_t>(x), static_cast<std::uint32_t>(y));
        if (!cleared || !*cleared) continue;
        *cleared = 0;
        PixelWords words;
        words.word[0] = IntLanes{} + static_cast<std::int32_t>(state->clearWord);
        for (std::int32_t row = y; row < y + side; row += 2)
          for (std::int32_t column = x; column < x + side; column += 4)
            for (unsigned s = 0; s < pass.depth.target.samples; ++s)
              pass.depth.store(static_cast<std::uint32_t>(column), static_cast<std::uint32_t>(row), s, 255, words);
      }
    }
  }

  // Which columns of each row of the tile the clip rectangles let in.
  void clipTile() {
    clipped = state;
    const Clipping& clip = state->clip;
    if (clip.everywhere) return allowed.fill(~0u);
    std::uint32_t columns[4];
    for (unsigned i = 0; i < 4; ++i) columns[i] = columnsIn(clip.rects[i]);
    unsigned before = ~0u;
    for (std::int32_t row = 0; row < tileSide; ++row) {
      unsigned beside = 0;  // the rectangles that have this row
      for (unsigned i = 0; i < 4; ++i) {
        const ScreenRect& rect = clip.rects[i];
        beside |= static_cast<unsigned>(tile.top + row >= rect.top && tile.top + row < rect.bottom) << i;
      }
      if (beside == before) {
        allowed[row] = allowed[row - 1];
        continue;
      }
      before = beside;
      allowed[row] = 0;
      for (unsigned set = 0; set < 16; ++set) {
        if (!(clip.rule >> set & 1)) continue;
        std::uint32_t inSet = ~0u;
        for (unsigned i = 0; i < 4; ++i) {
          const std::uint32_t inRect = beside >> i & 1 ? columns[i] : 0;
          inSet &= set >> i & 1 ? inRect : ~inRect;
        }
        allowed[row] |= inSet;
      }
    }
  }
  std::uint32_t columnsIn(const ScreenRect& rect) const {
    const std::int32_t first = std::clamp(rect.left - tile.left, 0, tileSide),
                       end = std::clamp(rect.right - tile.left, first, tileSide);
    return static_cast<std::uint32_t>((std::uint64_t{1} << end) - (std::uint64_t{1} << first));
  }

  // Walks the blocks of `rect` that the shape's edges let in.
  template <bool several>
  void scan(const ScreenRect& rect) {
    const auto grid = static_cast<std::int64_t>(call->batch->grid);
    const std::int32_t left = rect.left & ~3, top = rect.top & ~1;
    const unsigned samples = several ? state->samples : 1;
    struct Side {
      IntLanes row, right, down;  // at the row's first block, and from block to block
    };
    Side sides[several ? 6 : 1][4];
    unsigned sideCount[6] = {};
    for (unsigned s = 0; s < samples; ++s) {
      for (unsigned i = 0; i < primitive->edgeCount; ++i) {
        const Edge& edge = primitive->edges[i];
        const std::int64_t a = edge.a * grid, b = edge.b * grid;
        const std::int64_t corner = a * left + b * top + edge.c + edge.a * state->positions[s][0] * grid / 12 +
                                    edge.b * state->positions[s][1] * grid / 12;
        // Over a tile an edge's value changes by less than this, so beyond it all samples are on one side.
        const std::int64_t change = tileSide * ((a < 0 ? -a : a) + (b < 0 ? -b : b));
        if (corner + change < 0) {
          if (!several) return;
          sides[s][0].row = IntLanes{} - 1, sides[s][0].right = sides[s][0].down = IntLanes{};
          sideCount[s] = 1;
          break;
        }
        if (corner - change >= 0) continue;
        // Only of shapes many thousand pixels wide is this more than the lanes hold; they lose what nobody can see.
        const int shift = std::max(0, 35 - std::countl_zero(static_cast<std::uint64_t>(change)));
        const auto stepX = static_cast<std::int32_t>(a >> shift), stepY = static_cast<std::int32_t>(b >> shift);
        Side& side = sides[s][sideCount[s]++];
        side.row = static_cast<std::int32_t>(corner >> shift) + laneX * stepX + laneY * stepY;
        side.right = IntLanes{} + 4 * stepX;
        side.down = IntLanes{} + 2 * stepY;
      }
    }
    const std::uint32_t columns = columnsIn(rect);
    const auto columnsOf = [&](std::int32_t y) {
      return y >= rect.top && y < rect.bottom ? allowed[static_cast<std::size_t>(y - tile.top)] & columns : 0;
    };
    if (!several && sideCount[0] == 0 && fills()) {
      for (std::int32_t y = rect.top; y < rect.bottom; ++y) fillRow(y, columnsOf(y));
      return;
    }
    Block block;
    for (block.y = top; block.y < rect.bottom; block.y += 2) {
      std::uint32_t upper = columnsOf(block.y) >> (left - tile.left),
                    lower = columnsOf(block.y + 1) >> (left - tile.left);
      broadcast(block.py, static_cast<float>(block.y) - primitive->originY);
      block.py += centreY;
      IntLanes at[several ? 6 : 1][4];
      for (unsigned s = 0; s < samples; ++s)
        for (unsigned i = 0; i < sideCount[s]; ++i) {
          at[s][i] = sides[s][i].row;
          sides[s][i].row += sides[s][i].down;
        }
      for (block.x = left; upper | lower; block.x += 4, upper >>= 4, lower >>= 4) {
        IntLanes covered[6], any = {}, inside;
        lanesOf(inside, blockLanes(upper & 15, lower & 15));
        for (unsigned s = 0; s < samples; ++s) {
          covered[s] = inside;
          for (unsigned i = 0; i < sideCount[s]; ++i) {
            covered[s] &= at[s][i] >= 0;
            at[s][i] += sides[s][i].right;
          }
          any |= covered[s];
        }
        if (!bitsOf(any)) continue;
        broadcast(block.px, static_cast<float>(block.x) - primitive->originX);
        block.px += centreX;
        shade<several>(block, covered);
      }
    }
  }

  // --- Pieces of one colour ---

  // Whether the program gives the same for every pixel of the shape.
  bool isUniform() const {
    if (state->program->units || pass.resolved.target) return false;
    const auto varies = [this](unsigned component) {
      return planes[component].dx != 0 || planes[component].dy != 0 ||
             (primitive->perspective && primitive->divided >> component & 1);
    };
    for (const ProgramInput& input : call->inputs)
      if (input.component < ProgramInput::zero && varies(input.component)) return false;
    const Components& components = call->batch->components;
    return state->fog.source != Fog::vertex || !components.fog || !varies(components.fogIndex());
  }

  // Whether what is inside gets its values without a look at anything but, perhaps, the stencil beside the depth.
  bool fills() {
    const DepthStencil& tests = state->depthStencil;
    if (!state->early || state->clip.offset || tests.stencil || (tests.test && tests.depthFunction != 7)) return false;
    if (tests.write && (tests.narrow || !pass.depth.rows || primitive->depthDx != 0 || primitive->depthDy != 0))
      return false;
    if (!state->shades) return true;
    if (!uniform || state->blending.on || state->logic != 16) return false;
    for (unsigned t = 0; t < 4; ++t) {
      const BufferOutput& output = state->outputs[t];
      if (output.format.bytes && (!output.whole || !pass.colour[t].rows || (state->dither && output.format.dithers)))
        return false;
    }
    return true;
  }

  void fillRow(std::int32_t y, std::uint32_t columns) {
    if (state->counts) worker.samplesPassed[call->chips] += static_cast<std::uint32_t>(std::popcount(columns));
    Block block{tile.left, y, {}, {}};
    while (columns) {
      const int first = std::countr_zero(columns), count = std::countr_one(columns >> first);
      columns &= static_cast<std::uint32_t>(~(((std::uint64_t{1} << count) - 1) << first));
      const auto x = static_cast<std::uint32_t>(tile.left + first + state->clip.offset);
      if (state->depthStencil.write) {
        IntLanes depth;
        interpolatedDepth(block, 0, depth);
        pass.depth.fillRow(x, static_cast<std::uint32_t>(y), count, static_cast<std::uint32_t>(depth[0]) << 8, 255);
      }
      if (!state->shades) continue;
      if (!ready) runProgram(block);
      for (unsigned t = 0; t < 4; ++t)
        if (state->outputs[t].format.bytes)
          pass.colour[t].fillRow(x, static_cast<std::uint32_t>(y), count,
                                 static_cast<std::uint32_t>(packed(t, block).word[0][0]), 0);
    }
  }

  void value(const Plane& plane, const Block& block, Lanes& to) const {
    to = plane.value + plane.dx * block.px + plane.dy * block.py;
  }

  // Depth at a sample, in whole steps of the 24-bit buffer.
  void interpolatedDepth(const Block& block, unsigned sample, IntLanes& depth) const {
    constexpr double most = 0xFFFFFF;
    if (primitive->depthDx == 0 && primitive->depthDy == 0) {
      const double z = primitive->depth > 0 ? std::min(primitive->depth, most) : 0;
      depth = IntLanes{} + static_cast<std::int32_t>(z);
      return;
    }
    // Computed from the place alone: the same in every tile, and for a neighbour's shared vertices.
    const double x = block.x + state->positions[sample][0] / 12.0 - double{primitive->originX};
    const double y = block.y + state->positions[sample][1] / 12.0 - double{primitive->originY};
    constexpr HalfLanes acrossOf[2] = {{0, 1, 0, 1}, {2, 3, 2, 3}}, down = {0, 0, 1, 1};
    HalfInts halves[2];
    for (unsigned half = 0; half < 2; ++half) {
      HalfLanes z = primitive->depth + primitive->depthDx * (x + acrossOf[half]) + primitive->depthDy * (y + down);
      z = z > 0.0 ? z : HalfLanes{};
      z = z < most ? z : HalfLanes{} + most;
      halves[half] = __builtin_convertvector(z, HalfInts);
    }
    std::memcpy(&depth, halves, sizeof depth);
  }

  void programDepth(IntLanes& depth) const {
    const float scale = state->exactDepth ? 16777216.0f : 16777215.0f;
    for (unsigned lane = 0; lane < laneCount; ++lane) {
      const float z = worker.outputs.depth.lanes[lane] * scale;
      depth[lane] = z > 0 ? static_cast<std::int32_t>(std::min(z, 16777215.0f)) : 0;
    }
  }

  // Takes the samples out that fail. False: none is left.
  template <bool several>
  bool test(const Block& block, IntLanes (&covered)[6]) {
    unsigned pixels = 0;
    for (unsigned s = 0; s < (several ? state->samples : 1); ++s) {
      unsigned lanes = bitsOf(covered[s]);
      if (lanes && state->depthStencil.on()) {
        IntLanes depth;
        if (state->depthFromProgram)
          programDepth(depth);
        else
          interpolatedDepth(block, s, depth);
        const auto x = static_cast<std::uint32_t>(block.x + state->clip.offset),
                   y = static_cast<std::uint32_t>(block.y);
        PixelWords words;
        pass.depth.load(x, y, s, lanes, words);
        const IntLanes before = words.word[0];
        testDepthStencil(state->depthStencil, primitive->back, depth, covered[s], words.word[0]);
        const unsigned changed = lanes & bitsOf(words.word[0] != before);
        if (changed) pass.depth.store(x, y, s, changed, words);
        lanes = bitsOf(covered[s]);
      }
      pixels |= lanes;
    }
    if (state->counts) worker.samplesPassed[call->chips] += static_cast<std::uint32_t>(std::popcount(pixels));
    return pixels != 0;
  }

  template <bool several>
  void shade(const Block& block, IntLanes (&covered)[6]) {
    if (several && pass.resolved.target) return resolve(block, covered);
    if (several) maskSamples(covered);
    if (state->early && !test<several>(block, covered)) return;
    if (!state->shades) return;
    if (!ready) runProgram(block);
    if (!state->early) {
      reject(covered);
      if (!test<several>(block, covered)) return;
    }
    for (unsigned t = 0; t < 4; ++t)
      if (state->outputs[t].format.bytes) write<several>(block, t, covered);
  }

  void maskSamples(IntLanes (&covered)[6]) const {
    for (unsigned s = 0; s < state->samples; ++s) {
      unsigned lanes = 0;
      for (unsigned place = 0; place < 4; ++place)
        if (state->sampleMask >> (6 * place + s) & 1) lanes |= 0x11u << place;
      IntLanes mask;
      lanesOf(mask, lanes);
      covered[s] &= mask;
    }
  }

  void runProgram(const Block& block) {
    const FragmentProgram& program = *state->program;
    for (const std::uint16_t row : program.unset) worker.file.row[row].lanes = Lanes{};
    Lanes w{};
    if (primitive->perspective) {
      value(primitive->oneOverW, block, w);
      w = 1.0f / w;
    }
    for (const ProgramInput& input : call->inputs) {
      Lanes& to = worker.file.row[input.row].lanes;
      if (input.component >= ProgramInput::zero) {
        broadcast(to, input.component == ProgramInput::one);
        continue;
      }
      value(planes[input.component], block, to);
      if (primitive->perspective && primitive->divided >> input.component & 1) to *= w;
    }
    runFragmentProgram(program, worker.file, worker.outputs, &worker.units, sampleTexture);
    if (state->fog.source != Fog::none) mixFog(block, w);
    ready = uniform;
    packedOutputs = 0;
  }

  void mixFog(const Block& block, const Lanes& w) {
    Lanes amount;
    broadcast(amount, state->fog.amount);
    const Components& components = call->batch->components;
    if (state->fog.source == Fog::vertex && components.fog) {
      const unsigned index = components.fogIndex();
      value(planes[index], block, amount);
      if (primitive->perspective && primitive->divided >> index & 1) amount *= w;
      amount = amount > 0.0f ? amount : Lanes{};
      amount = amount < 1.0f ? amount : Lanes{} + 1.0f;
    }
    for (unsigned output = 0; output < 4; ++output) {
      if (!(state->program->outputs >> output & 1)) continue;
      for (unsigned c = 0; c < 3; ++c) {
        Lanes& colour = worker.outputs.colour[output][c].lanes;
        colour += (state->fog.colour[c] - colour) * amount;
      }
    }
  }

  // Kills, the alpha test and alpha as coverage.
  void reject(IntLanes (&covered)[6]) const {
    const Lanes& alpha = worker.outputs.colour[0][3].lanes;
    unsigned alive = ~unsigned{worker.outputs.killed} & 255;
    const AlphaTest& test = state->alphaTest;
    if (test.on) {
      for (unsigned lane = 0; lane < laneCount; ++lane) {
        float value = alpha[lane];
        if (test.scale != 0) value = std::floor((value > 0 ? std::min(value, 1.0f) : 0) * test.scale + 0.5f);
        const unsigned relation = value < test.reference    ? 1
                                  : value == test.reference ? 2
                                  : value > test.reference  ? 4
                                                            : 0;
        if (!(test.function & relation)) alive &= ~(1u << lane);
      }
    }
    IntLanes mask;
    lanesOf(mask, alive);
    for (unsigned s = 0; s < state->samples; ++s) {
      covered[s] &= mask;
      if (state->alphaToMask) covered[s] &= alpha * static_cast<float>(state->samples) > static_cast<float>(s) + 0.5f;
    }
  }

  void thresholdsOf(const BufferOutput& output, const Block& block, Lanes& threshold) const {
    static constexpr float cut = 1.0f / 16;
    // Any exact value stays itself; the others are rounded up at as many places as they lie above.
    static constexpr Lanes thresholds[2] = {
        {0.5f * cut, 8.5f * cut, 12.5f * cut, 4.5f * cut, 2.5f * cut, 10.5f * cut, 14.5f * cut, 6.5f * cut},
        {3.5f * cut, 11.5f * cut, 15.5f * cut, 7.5f * cut, 1.5f * cut, 9.5f * cut, 13.5f * cut, 5.5f * cut}};
    broadcast(threshold, 0.5f);
    if (state->dither && output.format.dithers) threshold = thresholds[block.y >> 1 & 1];
  }

  // The program's colour as a buffer's pixels; as long as it is the same everywhere, it is packed once.
  const PixelWords& packed(unsigned t, const Block& block) {
    const BufferOutput& output = state->outputs[t];
    if (packedOutputs >> t & 1) return packedWords[t];
    Lanes threshold;
    thresholdsOf(output, block, threshold);
    packPixels(output.format, worker.outputs.colour[output.output], threshold, packedWords[t]);
    if (ready && !(state->dither && output.format.dithers)) packedOutputs |= 1u << t;
    return packedWords[t];
  }

  template <bool several>
  void write(const Block& block, unsigned t, const IntLanes (&covered)[6]) {
    const BufferOutput& output = state->outputs[t];
    const OpenTarget& target = pass.colour[t];
    const auto x = static_cast<std::uint32_t>(block.x + state->clip.offset), y = static_cast<std::uint32_t>(block.y);
    const bool mixes = state->blending.on && state->logic == 16;
    const bool reads = mixes || state->logic != 16 || !output.whole;
    if (!reads && !state->blending.alphaToOne) {
      const PixelWords& words = packed(t, block);
      for (unsigned s = 0; s < (several ? state->samples : 1); ++s)
        if (const unsigned lanes = bitsOf(covered[s])) target.store(x, y, s, lanes, words);
      return;
    }
    const Row(&made)[4] = worker.outputs.colour[output.output];
    Lanes threshold;
    thresholdsOf(output, block, threshold);
    PixelWords fresh;
    if (!mixes && !state->blending.alphaToOne) fresh = packed(t, block);
    for (unsigned s = 0; s < (several ? state->samples : 1); ++s) {
      const unsigned lanes = bitsOf(covered[s]);
      if (!lanes) continue;
      PixelWords old;
      if (reads) target.load(x, y, s, lanes, old);
      if (mixes || state->blending.alphaToOne) {
        Row colour[4] = {made[0], made[1], made[2], made[3]}, there[4];
        if (mixes) {
          unpackPixels(output.format, old, there);
          blend(state->blending, output.format.fixed, colour, there);
        } else {
          broadcast(colour[3].lanes, 1);
        }
        packPixels(output.format, colour, threshold, fresh);
      }
      PixelWords next = fresh;
      const unsigned wordCount = output.format.bytes > 4 ? output.format.bytes / 4 : 1;
      for (unsigned w = 0; reads && w < wordCount; ++w) {
        const IntLanes &a = fresh.word[w], &b = old.word[w];
        if (state->logic != 16) {
          const std::uint8_t table = state->logic;
          next.word[w] = (table & 1 ? ~a & ~b : IntLanes{}) | (table & 2 ? ~a & b : IntLanes{}) |
                         (table & 4 ? a & ~b : IntLanes{}) | (table & 8 ? a & b : IntLanes{});
        }
        const auto written = static_cast<std::int32_t>(output.written[w]);
        next.word[w] = (b & ~written) | (next.word[w] & written);
      }
      target.store(x, y, s, lanes, next);
    }
  }

  // The average of a pixel's samples goes to the other buffer.
  void resolve(const Block& block, const IntLanes (&covered)[6]) const {
    IntLanes any{};
    for (unsigned s = 0; s < state->samples; ++s) any |= covered[s];
    const unsigned lanes = bitsOf(any);
    const auto x = static_cast<std::uint32_t>(block.x), y = static_cast<std::uint32_t>(block.y);
    const PixelFormat& format = state->outputs[0].format;
    Row sum[4];
    for (Row& row : sum) row.lanes = Lanes{};
    for (unsigned s = 0; s < state->samples; ++s) {
      PixelWords words{};
      pass.colour[0].load(x, y, s, lanes, words);
      Row colour[4];
      unpackPixels(format, words, colour);
      for (unsigned c = 0; c < 4; ++c) sum[c].lanes += colour[c].lanes;
    }
    for (Row& row : sum) row.lanes /= static_cast<float>(state->samples);
    Lanes threshold;
    broadcast(threshold, 0.5f);
    PixelWords words;
    packPixels(format, sum, threshold, words);
    pass.resolved.store(x, y, 0, lanes, words);
  }

  const Pass& pass;
  PixelState::Worker& worker;
  const ScreenRect tile;
  const PendingDraw* call = nullptr;
  const DrawState* state = nullptr;
  const Primitive* primitive = nullptr;
  const Plane* planes = nullptr;
  const DrawState* clipped = nullptr;  // that `allowed` is for
  std::array<std::uint32_t, tileSide> allowed;
  bool uniform = false;        // the shape's pixels all have one colour
  bool ready = false;          // and the outputs hold it
  unsigned packedOutputs = 0;  // of which the words are there too
  PixelWords packedWords[4];
};

// Memory of a target for as long as a pass lasts.
MemoryView openTarget(Chip& chip, const Target& target, std::uint64_t size, OpenTarget& open) {
  open.target = target;
  open.size = size;
  MemoryView view(chip.memory, target.address, open.size, MemoryView::readWrite);
  open.memory = view.data();
  if (!target.mapped() && target.samples == 1) open.map = chip.pixel->maps.get(target.layout(), target.bytes);
  open.findRuns();
  return view;
}

struct Item {
  std::uint32_t draw, primitive;
};

}  // namespace

void drawPending(Chip& chip) {
  PixelState& pixel = *chip.pixel;
  if (pixel.pending.empty()) return;
  const std::vector<PendingDraw> draws = std::move(pixel.pending);
  pixel.pending.clear();
  pixel.pendingPrimitives = 0;

  const ScreenRect all = std::exchange(pixel.pendingBounds, noBounds);
  const std::array<std::uint64_t, 6> sizes = std::exchange(pixel.pendingReach, {});

  Pass pass{chip, pixel, {}, {}, {}};
  const Targets& targets = draws[0].state->targets;
  std::vector<MemoryView> views;
  bool reached = true;
  OpenTarget* const places[6] = {&pass.colour[0], &pass.colour[1], &pass.colour[2],
                                 &pass.colour[3], &pass.depth,     &pass.resolved};
  for (unsigned i = 0; i < 6; ++i) {
    const Target& target = targets.at(i);
    if (!target) continue;
    views.push_back(openTarget(chip, target, sizes[i], *places[i]));
    reached &= places[i]->memory != nullptr;
  }
  if (!reached) return chip.note("a buffer left the memory before it was drawn to", targets.colour[0].address);
  std::vector<const Texture*> opened;
  for (const PendingDraw& draw : draws) {
    for (const auto& texture : draw.state->textures) {
      if (!texture || texture->memory) continue;
      views.emplace_back(chip.memory, texture->address, texture->size, MemoryView::readOnly);
      texture->memory = views.back().data();
      opened.push_back(texture.get());
    }
  }

  // Which primitives touch which tile, in drawing order.
  const std::int32_t firstX = all.left / tileSide, firstY = all.top / tileSide;
  const std::int32_t columns = (all.right - 1) / tileSide - firstX + 1,
                     tileRows = (all.bottom - 1) / tileSide - firstY + 1;
  std::vector<std::uint32_t> ends(static_cast<std::size_t>(columns * tileRows) + 1);
  const auto forTouched = [&](auto&& visit) {
    for (std::uint32_t d = 0; d < draws.size(); ++d) {
      const auto& primitives = draws[d].batch->primitives;
      for (std::uint32_t p = 0; p < primitives.size(); ++p) {
        const Primitive& shape = primitives[p];
        const ScreenRect rect = common(draws[d].bounds, {shape.left, shape.top, shape.right, shape.bottom});
        if (rect.empty()) continue;
        for (std::int32_t y = rect.top / tileSide; y <= (rect.bottom - 1) / tileSide; ++y)
          for (std::int32_t x = rect.left / tileSide; x <= (rect.right - 1) / tileSide; ++x)
            visit(static_cast<std::size_t>((y - firstY) * columns + x - firstX), Item{d, p});
      }
    }
  };
  forTouched([&](std::size_t tile, Item) { ++ends[tile + 1]; });
  for (std::size_t i = 1; i < ends.size(); ++i) ends[i] += ends[i - 1];
  std::vector<Item> items(ends.back());
  std::vector<std::uint32_t> next(ends.begin(), ends.end() - 1);
  forTouched([&](std::size_t tile, Item item) { items[next[tile]++] = item; });

  while (pixel.workers.size() < chip.workers.count()) pixel.workers.push_back(std::make_shared<PixelState::Worker>());
  for (const auto& worker : pixel.workers) {
    // Their states may have gone, and others come to the same place.
    worker->state = nullptr;
    worker->constants = nullptr;
  }
  const auto drawTile = [&](std::uint32_t tile, unsigned worker) {
    if (ends[tile] == ends[tile + 1]) return;
    const auto column = static_cast<std::int32_t>(tile) % columns, row = static_cast<std::int32_t>(tile) / columns;
    const std::int32_t left = (firstX + column) * tileSide, top = (firstY + row) * tileSide;
    TileDrawing drawing(pass, *pixel.workers[worker], {left, top, left + tileSide, top + tileSide});
    for (std::uint32_t i = ends[tile]; i < ends[tile + 1]; ++i)
      drawing.draw(draws[items[i].draw], draws[items[i].draw].batch->primitives[items[i].primitive]);
  };
  const auto tiles = static_cast<std::uint32_t>(columns * tileRows);
  // Waking the others takes longer than a few small shapes.
  if (tiles <= 4 && items.size() <= 16) {
    for (std::uint32_t tile = 0; tile < tiles; ++tile) drawTile(tile, 0);
  } else {
    chip.workers.forEach(tiles, drawTile);
  }

  for (const auto& worker : pixel.workers) {
    const auto passed = std::exchange(worker->samplesPassed, {});
    for (unsigned i = 0; i < 2; ++i) pixel.samplesPassed[i] += passed[1u << i] + passed[3];
  }
  for (const Texture* texture : opened) texture->memory = nullptr;
}

}  // namespace chip
