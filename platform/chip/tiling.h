// Surface layouts: the offset of byte column X in row y. Tiled layouts keep aligned groups of bytes together and
// permute the rest, so that pixels that are close on the screen are close in memory.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace chip {

enum class Tiling : std::uint8_t { linear, macro, micro, both, byteMicro, byteBoth };

// Codes 6 and 7 give wider pixels the layouts of one-byte pixels: square micro tiles for 16-bit texels.
inline Tiling tilingOf(std::uint32_t code, unsigned pixelBytes) {
  constexpr Tiling wide[8] = {Tiling::linear, Tiling::macro, Tiling::micro,     Tiling::both,
                              Tiling::linear, Tiling::macro, Tiling::byteMicro, Tiling::byteBoth};
  const Tiling tiling = wide[code & 7];
  if (pixelBytes != 1) return tiling;
  return tiling == Tiling::micro ? Tiling::byteMicro : tiling == Tiling::both ? Tiling::byteBoth : tiling;
}

struct Layout {
  Tiling tiling;
  std::uint32_t pitch;  // bytes

  std::uint32_t groupBytes() const {
    constexpr std::uint32_t bytes[] = {1u << 31, 64, 16, 16, 8, 8};
    return bytes[static_cast<int>(tiling)];
  }
  std::uint32_t tileBytes() const { return tiling == Tiling::micro || tiling == Tiling::byteMicro ? 32 : 2048; }

  std::uint64_t tileNumber(std::uint32_t X, std::uint32_t y) const {
    switch (tiling) {
      case Tiling::macro:
        return std::uint64_t{y >> 3} * (pitch >> 8) + (X >> 8);
      case Tiling::micro:
        return std::uint64_t{y >> 1} * (pitch >> 4) + (X >> 4);
      case Tiling::both:
        return std::uint64_t{y >> 4} * (pitch >> 7) + (X >> 7);
      case Tiling::byteMicro:
        return std::uint64_t{y >> 2} * (pitch >> 3) + (X >> 3);
      case Tiling::byteBoth:
        return std::uint64_t{y >> 5} * (pitch >> 6) + (X >> 6);
      case Tiling::linear:
        break;
    }
    return 0;
  }

  std::uint64_t place(std::uint32_t X, std::uint32_t y) const {
    const auto x = [X](int bit) { return X >> bit & 1; };
    const auto r = [y](int bit) { return y >> bit & 1; };
    std::uint32_t inside = 0;
    switch (tiling) {
      case Tiling::linear:
        return std::uint64_t{y} * pitch + X;
      case Tiling::macro:
        inside =
            (r(2) ^ x(8)) << 10 | (r(3) ^ x(7)) << 9 | (r(1) ^ x(7)) << 8 | (r(2) ^ x(6)) << 7 | r(0) << 6 | (X & 63);
        break;
      case Tiling::micro:
        inside = r(0) << 4 | (X & 15);
        break;
      case Tiling::both:
        inside = (r(3) ^ x(7)) << 10 | (r(4) ^ x(6)) << 9 | (r(2) ^ x(6)) << 8 | (r(3) ^ x(5)) << 7 | r(1) << 6 |
                 x(4) << 5 | r(0) << 4 | (X & 15);
        break;
      case Tiling::byteMicro:
        inside = (y & 3) << 3 | (X & 7);
        break;
      case Tiling::byteBoth:
        inside = (r(4) ^ x(6)) << 10 | (r(5) ^ x(5)) << 9 | (r(3) ^ x(5)) << 8 | (r(4) ^ x(4)) << 7 | r(2) << 6 |
                 x(3) << 5 | (y & 3) << 3 | (X & 7);
        break;
    }
    return tileNumber(X, y) * tileBytes() + inside;
  }

  // The bytes that the columns from X to endX - 1 of the rows from y to endY - 1 can touch.
  struct Range {
    std::uint64_t first, end;
  };
  Range touched(std::uint32_t X, std::uint32_t y, std::uint32_t endX, std::uint32_t endY) const {
    if (tiling == Tiling::linear) return {place(X, y), place(endX - 1, endY - 1) + 1};
    return {tileNumber(X, y) * tileBytes(), (tileNumber(endX - 1, endY - 1) + 1) * tileBytes()};
  }

  // These copy part of a row out of the surface or into it. `bytes` is the surface from offset `first` on.
  void readRow(const std::byte* bytes, std::uint64_t first, std::uint32_t X, std::uint32_t y, std::byte* to,
               std::uint32_t count) const {
    forRuns(X, y, count, [&](std::uint32_t done, std::uint64_t place, std::uint32_t run) {
      copyRun(to + done, bytes + (place - first), run);
    });
  }
  void writeRow(std::byte* bytes, std::uint64_t first, std::uint32_t X, std::uint32_t y, const std::byte* from,
                std::uint32_t count) const {
    forRuns(X, y, count, [&](std::uint32_t done, std::uint64_t place, std::uint32_t run) {
      copyRun(bytes + (place - first), from + done, run);
    });
  }

 private:
  static void copyRun(std::byte* to, const std::byte* from, std::uint32_t run) {
    if (run == 16) {
      std::memcpy(to, from, 16);
    } else {
      std::memcpy(to, from, run);
    }
  }

  // The tiling is a template argument, as checking it for every run would take most of the time.
  template <class Run>
  void forRuns(std::uint32_t X, std::uint32_t y, std::uint32_t count, Run run) const {
    switch (tiling) {
      case Tiling::linear:
        return run(0, place(X, y), count);
      case Tiling::macro:
        return runsOf<Tiling::macro>(X, y, count, run);
      case Tiling::micro:
        return runsOf<Tiling::micro>(X, y, count, run);
      case Tiling::both:
        return runsOf<Tiling::both>(X, y, count, run);
      case Tiling::byteMicro:
        return runsOf<Tiling::byteMicro>(X, y, count, run);
      case Tiling::byteBoth:
        return runsOf<Tiling::byteBoth>(X, y, count, run);
    }
  }
  template <Tiling known, class Run>
  void runsOf(std::uint32_t X, std::uint32_t y, std::uint32_t count, Run& run) const {
    const Layout layout{known, pitch};
    const std::uint32_t group = layout.groupBytes();
    for (std::uint32_t done = 0; done < count;) {
      const std::uint32_t length = std::min(count - done, group - ((X + done) & (group - 1)));
      run(done, layout.place(X + done, y), length);
      done += length;
    }
  }
};

}  // namespace chip
