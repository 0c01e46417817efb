// DXT1 with one-bit alpha. Blocks with transparent texels have a palette of two colours, their mean, and transparent
// black; other blocks have two colours and two interpolated ones. Both end colours are means of similar texels.
#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "client/texture/color_clusters.h"
#include "client/texture/compressor.h"

namespace {

struct Color {
  int r, g, b;
};

constexpr int opaque = 127;  // minimum alpha

class Source {
 public:
  Source(const void* pixels, int width, int height, GLenum format)
      : pixels_(static_cast<const std::uint8_t*>(pixels)),
        width_(width),
        height_(height),
        bytes_(format == GL_RGB || format == GL_BGR ? 3 : 4),
        blueFirst_(format == GL_BGR || format == GL_BGRA) {}

  bool hasAlpha() const { return bytes_ == 4; }
  TexelBlock block(int x, int y) const {
    TexelBlock out;
    for (int i = 0; i < 16; i++) out[std::size_t(i)] = at(x + i % 4, y + i / 4);
    return out;
  }

 private:
  // Images smaller than a block are tiled. For larger ones, the last column and row are repeated.
  static int place(int i, int size) { return size < 4 ? i % size : std::min(i, size - 1); }
  BlockTexel at(int x, int y) const {
    const std::size_t index = std::size_t(place(y, height_)) * std::size_t(width_) + std::size_t(place(x, width_));
    const std::uint8_t* p = pixels_ + index * std::size_t(bytes_);
    return {p[blueFirst_ ? 2 : 0], p[1], p[blueFirst_ ? 0 : 2], std::uint16_t(bytes_ == 4 ? p[3] : 255)};
  }

  const std::uint8_t* pixels_;
  int width_, height_, bytes_;
  bool blueFirst_;
};

BlockValues alphasOf(const TexelBlock& block) {
  BlockValues alphas;
  for (std::size_t i = 0; i < 16; i++) alphas[i] = block[i].a;
  return alphas;
}

void __glCompressAlphaBlock(const TexelBlock& block, std::uint8_t*& out) {
  DXTCCompressAlphaBlock(alphasOf(block), out);
  out += 8;
}

int square(int v) { return v * v; }

// The mean of each cluster.
std::vector<Color> meanColors(const TexelBlock& block, const std::array<int, 16>& label) {
  std::vector<Color> colors;
  for (int i = 0; i < 16; i++) {
    Color sum = {};
    int count = 0;
    for (std::size_t j = 0; j < 16; j++) {
      if (label[j] != i) continue;
      sum = {sum.r + block[j].r, sum.g + block[j].g, sum.b + block[j].b};
      count++;
    }
    if (count) colors.push_back({sum.r / count, sum.g / count, sum.b / count});
  }
  return colors;
}

// Quantises a channel of two colours. If different values become equal, the greater one is increased by a step.
void quantise(int& a, int& b, int step) {
  const int fullA = a, fullB = b, top = 256 - step;
  a &= ~(step - 1);
  b &= ~(step - 1);
  if (a == b && fullA != fullB && a != top) (fullA > fullB ? a : b) += step;
}

std::uint16_t packed(const Color& c) { return static_cast<std::uint16_t>(c.r >> 3 << 11 | c.g >> 2 << 5 | c.b >> 3); }

Color between(const Color& a, const Color& b, int partsA, int partsB) {
  const int all = partsA + partsB;
  return {(partsA * a.r + partsB * b.r) / all, (partsA * a.g + partsB * b.g) / all,
          (partsA * a.b + partsB * b.b) / all};
}

std::pair<Color, Color> farthest(const std::vector<Color>& colors) {
  std::pair<Color, Color> ends{colors[0], colors[0]};
  int maximum = 0;
  for (std::size_t i = 0; i < colors.size(); i++)
    for (std::size_t j = i + 1; j < colors.size(); j++) {
      const Color &a = colors[i], &b = colors[j];
      const int apart = std::abs(a.r - b.r) + std::abs(a.g - b.g) + std::abs(a.b - b.b);
      if (apart > maximum) maximum = apart, ends = {a, b};
    }
  return ends;
}

void encodeColors(const TexelBlock& block, bool transparent, std::uint8_t out[8]) {
  auto [a, b] = farthest(meanColors(block, clusterColors(block, transparent ? 3 : 4).label));
  quantise(a.r, b.r, 8);
  quantise(a.g, b.g, 4);
  quantise(a.b, b.b, 8);
  if ((packed(a) < packed(b)) != transparent) std::swap(a, b);  // their order selects the type of block
  std::vector<Color> palette = {a, b};
  if (transparent)
    palette.push_back(between(a, b, 1, 1));
  else
    palette.insert(palette.end(), {between(a, b, 2, 1), between(a, b, 1, 2)});

  std::uint32_t codes = 0;
  for (std::size_t i = 0; i < 16; i++) {
    const BlockTexel& t = block[i];
    const auto error = [&t](const Color& c) { return square(c.r - t.r) + 4 * square(c.g - t.g) + square(c.b - t.b); };
    const auto nearest = std::min_element(palette.begin(), palette.end(),
                                          [&](const Color& p, const Color& q) { return error(p) < error(q); });
    const auto code = transparent && t.a < opaque ? 3 : static_cast<std::uint32_t>(nearest - palette.begin());
    codes |= code << (2 * i);
  }
  const std::uint16_t ends[] = {packed(a), packed(b)};
  std::memcpy(out, ends, 4);
  std::memcpy(out + 4, &codes, 4);
}

}  // namespace

extern "C" void __glCompressRGB4(const void* pixels, int width, int height, GLenum format, GLint internalFormat,
                                 void* destination) {
  const Source source(pixels, width, height, format);
  const bool oneBit = internalFormat == GL_COMPRESSED_RGBA_S3TC_DXT1_EXT && source.hasAlpha();
  auto* out = static_cast<std::uint8_t*>(destination);
  const AlphaPart alpha = alphaPartOf(internalFormat);
  for (int y = 0; y < height; y += 4)
    for (int x = 0; x < width; x += 4) {
      const TexelBlock block = source.block(x, y);
      if (alpha == AlphaPart::interpolated) __glCompressAlphaBlock(block, out);
      if (alpha == AlphaPart::explicitBits) writeExplicitAlpha(alphasOf(block), out), out += 8;
      const bool transparent =
          oneBit && std::any_of(block.begin(), block.end(), [](const BlockTexel& t) { return t.a < opaque; });
      encodeColors(block, transparent, out);
      out += 8;
    }
}
