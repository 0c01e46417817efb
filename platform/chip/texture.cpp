#include "platform/chip/texture.h"

#include <emmintrin.h>

namespace chip {

namespace {

constexpr std::uint32_t field(std::uint32_t word, int first, int width) { return word >> first & ((1u << width) - 1); }

struct TexelCode {
  std::uint8_t bytes, count;
  std::uint8_t widths[4];
  Component::Kind kind = Component::unsignedPart;
  Texture::Code code = Texture::plain;
};
constexpr std::uint8_t unused = 0;
constexpr TexelCode texelCodes[32] = {
    {1, 1, {8}},
    {2, 1, {16}},
    {1, 2, {4, 4}},
    {2, 2, {8, 8}},
    {4, 2, {16, 16}},
    {1, 3, {2, 3, 3}},
    {2, 3, {5, 6, 5}},
    {2, 3, {5, 5, 6}},
    {4, 3, {10, 11, 11}},
    {4, 3, {11, 11, 10}},
    {2, 4, {4, 4, 4, 4}},
    {2, 4, {5, 5, 5, 1}},
    {4, 4, {8, 8, 8, 8}, Component::unsignedPart, Texture::bytes8888},
    {4, 4, {10, 10, 10, 2}},
    {8, 4, {16, 16, 16, 16}},
    {8, 4, {8, 8, 8, 8}, Component::unsignedPart, Texture::dxt1},
    {16, 4, {8, 8, 8, 8}, Component::unsignedPart, Texture::dxt3},
    {16, 4, {8, 8, 8, 8}, Component::unsignedPart, Texture::dxt5},
    {unused, 0, {}},
    {unused, 0, {}},
    {unused, 0, {}},
    {unused, 0, {}},
    {unused, 0, {}},
    {unused, 0, {}},
    {2, 1, {16}, Component::half},
    {4, 2, {16, 16}, Component::half},
    {8, 4, {16, 16, 16, 16}, Component::half},
    {4, 1, {32}, Component::whole},
    {8, 2, {32, 32}, Component::whole},
    {16, 4, {32, 32, 32, 32}, Component::whole},
    {4, 1, {32}, Component::unsignedPart, Texture::depth24},
    {16, 2, {8, 8}, Component::unsignedPart, Texture::twoChannel},
};

bool isBlock(Texture::Code code) { return code >= Texture::dxt1 && code <= Texture::twoChannel; }

void placeParts(Texture& texture, const TexelCode& code) {
  unsigned bit = 0;
  for (unsigned i = 0; i < code.count; ++i) {
    Component::Kind kind = code.kind;
    if (kind == Component::unsignedPart && texture.words.format >> (5 + i) & 1) {
      kind = Component::signedPart;
      if (texture.code == Texture::bytes8888) texture.code = Texture::plain;
    }
    texture.parts[i] = {static_cast<std::uint8_t>(bit / 32), static_cast<std::uint8_t>(bit % 32), code.widths[i], kind};
    bit += code.widths[i];
  }
}

void readBorder(Texture& texture) {
  std::uint32_t word = texture.words.border;
  std::array<Component, 4> parts = texture.parts;
  const auto byteAt = [&](int i, int shift) {
    parts[i] = {0, static_cast<std::uint8_t>(shift), 8, Component::unsignedPart};
  };
  switch (texture.code) {
    case Texture::dxt1:
      for (int i = 0; i < 4; ++i) byteAt(i, 8 * i);
      break;
    case Texture::dxt3:
    case Texture::dxt5:
      for (int i = 0; i < 3; ++i) byteAt(i, 8 + 8 * i);
      byteAt(3, 0);
      break;
    case Texture::twoChannel:  // the block keeps alpha first, the border word luminance
      byteAt(1, 0);
      byteAt(0, 8);
      break;
    case Texture::depth24:
      texture.border[0] = static_cast<float>(word >> 8) / 16777216.0f;
      return;
    default:
      break;
  }
  // The register holds one word; what does not fit it is written as 0.
  const std::uint32_t words[4] = {word, 0, 0, 0};
  for (unsigned i = 0; i < texture.partCount; ++i) texture.border[i] = componentValue(parts[i], words);
}

struct Size {
  std::uint32_t width, height;
};

// Block textures lie in memory as pictures of two-byte pixels, a row of them for each row of blocks.
void placeLevels(Texture& texture, PixelMaps& maps) {
  const TextureWords& words = texture.words;
  const std::uint32_t width = field(words.size, 0, 11) + 1, height = field(words.size, 11, 11) + 1;
  const std::uint32_t depth = texture.volume ? 1u << field(words.size, 22, 4) : 1;
  // Drivers leave the number in place for textures without further levels.
  const std::uint32_t levelCount = texture.mip ? field(words.size, 26, 4) + 1 : 1;
  const bool ownPitch = words.size >> 31, macro = words.address >> 2 & 1;
  const bool block = isBlock(texture.code);
  const unsigned pixelBytes = block ? 2 : texture.texelBytes;
  const std::uint32_t blockPixels = texture.texelBytes / 2;
  unsigned micro = field(words.address, 3, 2);
  if (block && texture.texelBytes == 16) micro = 0;

  const Tiling small = surfaceTiling(false, micro, pixelBytes), big = surfaceTiling(true, micro, pixelBytes);
  const TileSize smallTile = tileSize(small, pixelBytes), bigTile = tileSize(big, pixelBytes);
  std::uint32_t offset = 0;
  for (std::uint32_t n = 0; n < levelCount; ++n) {
    Texture::Level level{};
    level.width = std::max(width >> n, 1u);
    level.height = std::max(height >> n, 1u);
    level.depth = std::max(depth >> n, 1u);
    const Size stored = block ? Size{std::max(level.width / 4, 1u) * blockPixels, std::max(level.height / 4, 1u)}
                              : Size{level.width, level.height};
    // A surface with a pitch of its own was drawn to, and keeps its tiles however small it is.
    const bool tiled = macro && (ownPitch || (stored.width >= bigTile.width && stored.height >= bigTile.height));
    const TileSize tile = tiled ? bigTile : smallTile;
    if (n == 0) texture.address = words.address & ~(tiled ? 2047u : 31u);
    const std::uint32_t pitch =
        ownPitch ? (block ? (field(words.pitch, 0, 14) + 1) / 4 * blockPixels : field(words.pitch, 0, 14) + 1)
                 : stored.width;
    const std::uint32_t pitchPixels = roundUp(std::max(pitch, 1u), tile.width);
    level.layout = {tiled ? big : small, pitchPixels * pixelBytes};
    level.map = maps.get(level.layout, pixelBytes);
    level.offset = offset;
    level.slice = (ownPitch ? pitchPixels : std::max(stored.width, smallTile.width)) *
                  std::max(stored.height, smallTile.height) * pixelBytes;
    // What the last row of tiles can touch may lie behind the slice when the size is no power of two.
    const std::uint32_t slices = texture.cube ? 6 : level.depth;
    const std::uint32_t reach = pitchPixels * roundUp(stored.height, tile.height) * pixelBytes;
    texture.size = std::max(texture.size, offset + (slices - 1) * level.slice + reach);
    offset += slices * level.slice;
    texture.levels.push_back(std::move(level));
  }
}

// --- Texels ---

using Texel = __m128;  // stored components 0 to 3

Texel texelOf(float a, float b, float c, float d) { return _mm_setr_ps(a, b, c, d); }

Texel fromBytes(std::uint32_t word) {
  const __m128i zero = _mm_setzero_si128();
  const __m128i bytes = _mm_unpacklo_epi8(_mm_cvtsi32_si128(static_cast<int>(word)), zero);
  // Divided, not multiplied by the reciprocal: every byte must come back as itself.
  return _mm_div_ps(_mm_cvtepi32_ps(_mm_unpacklo_epi16(bytes, zero)), _mm_set1_ps(255.0f));
}

std::uint64_t read64(const std::byte* from) {
  std::uint64_t value;
  std::memcpy(&value, from, 8);
  return value;
}

// Blue, green, red, alpha.
std::uint32_t colourOf(std::uint64_t block, unsigned texel, bool fourColours) {
  const std::uint32_t c0 = block & 0xFFFF, c1 = block >> 16 & 0xFFFF;
  const auto part = [](std::uint32_t c, int channel) {
    const std::uint32_t v = channel == 0 ? c & 31 : channel == 1 ? c >> 5 & 63 : c >> 11;
    return channel == 1 ? v * 4 + v / 16 : v * 8 + v / 4;
  };
  const unsigned code = block >> (32 + 2 * texel) & 3;
  fourColours |= c0 > c1;
  if (code == 3 && !fourColours) return 0;
  std::uint32_t word = 0xFF000000;
  for (int channel = 0; channel < 3; ++channel) {
    const std::uint32_t a = part(c0, channel), b = part(c1, channel);
    const std::uint32_t mixed = fourColours ? (code == 2 ? (2 * a + b) / 3 : (a + 2 * b) / 3) : (a + b) / 2;
    word |= (code == 0 ? a : code == 1 ? b : mixed) << 8 * channel;
  }
  return word;
}

std::uint32_t interpolated(std::uint64_t block, unsigned texel) {
  const std::uint32_t a0 = block & 0xFF, a1 = block >> 8 & 0xFF;
  const std::uint32_t k = block >> (16 + 3 * texel) & 7;
  if (k < 2) return k ? a1 : a0;
  if (a0 > a1) return ((8 - k) * a0 + (k - 1) * a1) / 7;
  return k == 6 ? 0 : k == 7 ? 255 : ((6 - k) * a0 + (k - 1) * a1) / 5;
}

Texel blockTexel(const Texture& texture, const Texture::Level& level, const std::byte* slice, std::uint32_t x,
                 std::uint32_t y) {
  const std::byte* block = slice + level.map->at(x / 4 * (texture.texelBytes / 2), y / 4);
  const unsigned texel = x % 4 + 4 * (y % 4);
  const std::uint64_t low = read64(block);
  if (texture.code == Texture::dxt1) return fromBytes(colourOf(low, texel, false));
  const std::uint64_t high = read64(block + 8);
  if (texture.code == Texture::twoChannel) return fromBytes(interpolated(low, texel) | interpolated(high, texel) << 8);
  const std::uint32_t alpha = texture.code == Texture::dxt3 ? (low >> 4 * texel & 15) * 17
                                                            : static_cast<std::uint32_t>(interpolated(low, texel));
  return fromBytes((colourOf(high, texel, true) & 0xFFFFFF) | alpha << 24);
}

Texel fetch(const Texture& texture, const Texture::Level& level, int x, int y, int z) {
  if ((x | y | z) < 0) return _mm_loadu_ps(texture.border.data());
  const std::byte* slice = texture.memory + level.offset + static_cast<std::uint32_t>(z) * level.slice;
  const auto column = static_cast<std::uint32_t>(x), row = static_cast<std::uint32_t>(y);
  if (isBlock(texture.code)) return blockTexel(texture, level, slice, column, row);
  const std::byte* place = slice + level.map->at(column, row);
  std::uint32_t words[4] = {};
  if (texture.code == Texture::bytes8888) {
    std::memcpy(words, place, 4);
    return fromBytes(words[0]);
  }
  if (texture.code == Texture::depth24) {
    std::memcpy(words, place, 4);
    return texelOf(static_cast<float>(words[0] >> 8) / 16777216.0f, 0, 0, 0);
  }
  std::memcpy(words, place, texture.texelBytes);
  float values[4] = {};
  for (unsigned i = 0; i < texture.partCount; ++i) values[i] = componentValue(texture.parts[i], words);
  return _mm_loadu_ps(values);
}

// --- Coordinates ---

enum Wrap : std::uint8_t { repeat, mirror, edge, mirrorOnceEdge, clamp, mirrorOnceClamp, border, mirrorOnceBorder };

// Brings a coordinate near 0 ... 1, so that its texel numbers are small; what is no number becomes 0.
float narrow(float s, std::uint8_t wrap) {
  if (!(std::fabs(s) < 1e9f)) s = s > 0 ? 1e9f : s < 0 ? -1e9f : 0;
  switch (wrap) {
    case repeat:
      return s - std::floor(s);
    case mirror:
      s -= 2 * std::floor(s / 2);
      return s > 1 ? 2 - s : s;
    case mirrorOnceEdge:
    case mirrorOnceBorder:
      return std::min(std::fabs(s), 2.0f);
    case mirrorOnceClamp:
      return std::min(std::fabs(s), 1.0f);
    case clamp:
      return std::clamp(s, 0.0f, 1.0f);
    default:
      return std::clamp(s, -1.0f, 2.0f);
  }
}

// -1 for the border.
int texelNumber(int i, int size, std::uint8_t wrap, bool linear) {
  if (i >= 0 && i < size) return i;
  switch (wrap) {
    case repeat:
      return i < 0 ? size - 1 : 0;
    case border:
      return -1;
    case mirrorOnceBorder:
      return i < 0 ? 0 : -1;
    case clamp:
      return linear ? -1 : std::clamp(i, 0, size - 1);
    case mirrorOnceClamp:
      return i < 0 ? 0 : linear ? -1 : size - 1;
    default:
      return i < 0 ? 0 : size - 1;
  }
}

struct Place {
  int first, second;
  float part;  // of the second
};

Place placeOf(float s, std::uint32_t size, std::uint8_t wrap, bool linear) {
  const float u = narrow(s, wrap) * static_cast<float>(size);
  const int count = static_cast<int>(size);
  if (!linear) {
    const int i = texelNumber(static_cast<int>(std::floor(u)), count, wrap, false);
    return {i, i, 0};
  }
  const float start = std::floor(u - 0.5f);
  const int i = static_cast<int>(start);
  return {texelNumber(i, count, wrap, true), texelNumber(i + 1, count, wrap, true), u - 0.5f - start};
}

Texel mix(Texel a, Texel b, float part) { return _mm_add_ps(a, _mm_mul_ps(_mm_sub_ps(b, a), _mm_set1_ps(part))); }

struct Coordinates {
  float s, t, r;
  int face;  // of a cube
};

Texel sampleLevel(const Texture& texture, std::uint32_t number, const Coordinates& at, bool linear) {
  const Texture::Level& level = texture.levels[number];
  const Place x = placeOf(at.s, level.width, texture.wrap[0], linear);
  const Place y = placeOf(at.t, level.height, texture.wrap[1], linear);
  const auto slice = [&](int z) {
    const Texel first = fetch(texture, level, x.first, y.first, z);
    if (!linear) return first;
    // At a texel's centre only that one counts: copies stay exact, and floats without a number do not spread.
    const Texel top = x.part == 0 ? first : mix(first, fetch(texture, level, x.second, y.first, z), x.part);
    if (y.part == 0) return top;
    const Texel below = fetch(texture, level, x.first, y.second, z);
    return mix(top, x.part == 0 ? below : mix(below, fetch(texture, level, x.second, y.second, z), x.part), y.part);
  };
  if (!texture.volume) return slice(at.face);
  const Place z = placeOf(at.r, level.depth, texture.wrap[2], linear);
  const Texel near = slice(z.first);
  return linear && z.part != 0 ? mix(near, slice(z.second), z.part) : near;
}

// Which level a sample reads, and how much of the next one.
struct LevelChoice {
  std::uint32_t level;
  float next;
  bool linear;
};

LevelChoice chooseLevel(const Texture& texture, float lod) {
  const bool linear = lod > (texture.linearNear && !texture.linearFar && texture.mip ? 0.5f : 0.0f)
                          ? texture.linearFar
                          : texture.linearNear;
  if (texture.mip == 0) return {0, 0, linear};
  const float level = lod > 0 ? std::min(lod, static_cast<float>(texture.levels.size() - 1)) : 0;
  if (texture.mip == 1) return {static_cast<std::uint32_t>(std::max(std::ceil(level + 0.5f) - 1, 0.0f)), 0, linear};
  const float whole = std::floor(level);
  return {static_cast<std::uint32_t>(whole), level - whole, linear};
}

Texel sampleAt(const Texture& texture, const Coordinates& at, float lod) {
  const LevelChoice choice = chooseLevel(texture, lod);
  const Texel near = sampleLevel(texture, choice.level, at, choice.linear);
  if (choice.next == 0) return near;
  return mix(near, sampleLevel(texture, choice.level + 1, at, choice.linear), choice.next);
}

// --- Cubes ---

// The face that the direction points at, +x, -x, +y, -y, +z, -z. On an edge the drivers take z before x before y.
int faceOf(float x, float y, float z) {
  const float ax = std::fabs(x), ay = std::fabs(y), az = std::fabs(z);
  if (az >= ax && az >= ay) return 4 + (z < 0);
  return ax >= ay ? x < 0 : 2 + (y < 0);
}

Coordinates onFace(int face, float x, float y, float z) {
  const float sign = face & 1 ? -1.0f : 1.0f;
  float s, t, major;
  if (face < 2)
    s = -sign * z, t = -y, major = sign * x;
  else if (face < 4)
    s = x, t = sign * z, major = sign * y;
  else
    s = sign * x, t = -y, major = sign * z;
  return {(s / major + 1) / 2, (t / major + 1) / 2, 0, face};
}

float square(float value) { return value * value; }

// The square of how many texels go by from pixel to pixel: from the differences over a quad, which all its pixels
// share.
float squaredStep(const Texture& texture, const Coordinates (&quad)[4]) {
  const auto width = static_cast<float>(texture.levels[0].width), height = static_cast<float>(texture.levels[0].height);
  const float depth = texture.volume ? static_cast<float>(texture.levels[0].depth) : 0;
  const auto length = [&](const Coordinates& a, const Coordinates& b) {
    return square((b.s - a.s) * width) + square((b.t - a.t) * height) + square((b.r - a.r) * depth);
  };
  return std::max(length(quad[0], quad[1]), length(quad[0], quad[2]));
}
float levelOfDetail(float squared) { return squared > 0 ? 0.5f * std::log2(squared) : -126.0f; }
float levelOfDetail(const Texture& texture, const Coordinates (&quad)[4]) {
  return levelOfDetail(squaredStep(texture, quad));
}

void sampleQuad(const Texture& texture, unsigned first, const Row* coordinates, const Row* bias, Row* texel) {
  const float* s = reinterpret_cast<const float*>(&coordinates[0]) + first;
  const float* t = reinterpret_cast<const float*>(&coordinates[1]) + first;
  const float* r = reinterpret_cast<const float*>(&coordinates[2]) + first;
  // The level matters only where there is a choice.
  const bool choice = texture.mip != 0 || texture.linearNear != texture.linearFar;
  Coordinates quad[4];
  float lod = 0;
  if (texture.cube) {
    if (choice) {
      // Measured on the first pixel's face, over the edge too.
      const int face = faceOf(s[0], t[0], r[0]);
      for (int i = 0; i < 4; ++i) quad[i] = onFace(face, s[i], t[i], r[i]);
      lod = levelOfDetail(texture, quad);
    }
    for (int i = 0; i < 4; ++i) quad[i] = onFace(faceOf(s[i], t[i], r[i]), s[i], t[i], r[i]);
  } else {
    for (int i = 0; i < 4; ++i) quad[i] = {s[i], t[i], texture.volume ? r[i] : 0, 0};
    if (choice) lod = levelOfDetail(texture, quad);
  }
  for (unsigned i = 0; i < 4; ++i) {
    const float own = lod + texture.bias + (bias ? bias->lanes[first + i] : 0);
    alignas(16) float stored[8] = {0, 0, 0, 0, 0, 1};  // behind the components: the constants that selectors name
    _mm_store_ps(stored, sampleAt(texture, quad[i], own));
    for (int c = 0; c < 4; ++c) texel[c].lanes[first + i] = stored[texture.selector[c]];
  }
}

// --- Eight samples at once ---

// Texel `first` and the next one; `half` is 0 in lanes that want the nearest one alone. False: some sample needs a wrap
// mode that rows do not have.
bool texelsOf(const Lanes& s, const Lanes& size, const Lanes& half, std::uint8_t wrap, IntLanes& first,
              IntLanes& second, Lanes& part) {
  Lanes u = s, whole;
  if (wrap == repeat) {
    constexpr float huge = 1e9f;  // has no fraction, and stands for what is no number too
    u = u > -huge ? u : Lanes{} - huge;
    u = u < huge ? u : Lanes{} + huge;
    floorOf(whole, u);
    u -= whole;
  }
  u *= size;
  u = u > -1.0f ? u : Lanes{} - 1.0f;
  u = (u < size ? u : size) - half;
  floorOf(whole, u);
  part = half > 0.0f ? u - whole : Lanes{};
  const IntLanes i = __builtin_convertvector(whole, IntLanes), next = i + 1;
  const IntLanes last = __builtin_convertvector(size, IntLanes) - 1;
  if (wrap == repeat) {
    const IntLanes notAbove = i > last ? IntLanes{} : i;
    first = i < 0 ? last : notAbove;
    second = next > last ? IntLanes{} : next;
    return true;
  }
  if (wrap != edge) {
    const IntLanes outside = (i < 0) | (i > last + (half > 0.0f)) | ~(s < 1.0f);
    std::int32_t any = 0;
    for (unsigned lane = 0; lane < laneCount; ++lane) any |= outside[lane];
    if (any) return false;
  }
  const auto limit = [&last](const IntLanes& number) {
    const IntLanes low = number > 0 ? number : IntLanes{};
    return low < last ? low : last;
  };
  first = limit(i);
  second = limit(next);
  return true;
}

void decodeRow(const Component& part, const IntLanes* words, Lanes& value) {
  const IntLanes& word = words[part.word];
  if (part.kind == Component::whole) {
    value = reinterpret_cast<const Lanes&>(word);
  } else if (part.kind == Component::half) {
    for (unsigned i = 0; i < laneCount; ++i)
      value[i] = fromHalf(static_cast<std::uint32_t>(word[i]) >> part.shift & 0xFFFF);
  } else if (part.kind == Component::unsignedPart) {
    shareOf(value, (word >> part.shift) & ((1 << part.width) - 1), part.width);
  } else {
    const float most = static_cast<float>(std::max((1 << (part.width - 1)) - 1, 1));
    value = __builtin_convertvector((word << (32 - part.shift - part.width)) >> (32 - part.width), Lanes) / most;
    value = value > -1.0f ? value : Lanes{} - 1.0f;
  }
}

// Each lane has a level of its own: its quad's.
using LevelLanes = const Texture::Level* [laneCount];

// Nearly always they have the same.
LANES_INLINE bool areOne(const LevelLanes& levels) {
  std::uintptr_t differences = 0;
  for (const Texture::Level* level : levels)
    differences |= reinterpret_cast<std::uintptr_t>(level) ^ reinterpret_cast<std::uintptr_t>(levels[0]);
  return differences == 0;
}

// The texels around eight samples: two columns and two rows.
struct Footprint {
  IntLanes x[2], y[2];
};
constexpr unsigned footprintTexels = 4;  // first column and row, second column, second row, both

// Where a footprint's texels lie from the texture's start; each column and row is looked up once.
template <unsigned texels>
void placesOf(const LevelLanes& levels, const Footprint& print, IntLanes (&places)[footprintTexels]) {
  constexpr unsigned both = texels > 1 ? 2 : 1;
  IntLanes column[2], row[2], inside, offset;
  const Texture::Level* const first = levels[0];
  if (areOne(levels)) {
    for (unsigned i = 0; i < both; ++i) {
      gather<4>(column[i], first->map->columns(), print.x[i]);
      gather<4>(row[i], first->map->rows(), print.y[i]);
    }
    inside = IntLanes{} + static_cast<std::int32_t>(first->map->insideBits());
    offset = IntLanes{} + static_cast<std::int32_t>(first->offset);
  } else {
    for (unsigned lane = 0; lane < laneCount; ++lane) {
      const PixelMap& map = *levels[lane]->map;
      for (unsigned i = 0; i < both; ++i) {
        column[i][lane] = static_cast<std::int32_t>(map.columns()[print.x[i][lane]]);
        row[i][lane] = static_cast<std::int32_t>(map.rows()[print.y[i][lane]]);
      }
      inside[lane] = static_cast<std::int32_t>(map.insideBits());
      offset[lane] = static_cast<std::int32_t>(levels[lane]->offset);
    }
  }
  for (unsigned i = 0; i < texels; ++i) {
    PixelMap::join(places[i], column[i & 1], row[i >> 1], inside);
    places[i] += offset;
  }
}

// The words of eight texels. Small ones come with their neighbours in the word, which belongs to the same surface.
LANES_INLINE void gatherTexels(const Texture& texture, const IntLanes& places, IntLanes (&words)[4]) {
  if (texture.texelBytes < 4) {
    gather<1>(words[0], texture.memory, places & ~3);
    words[0] = (words[0] >> ((places & 3) << 3)) & ((1 << 8 * texture.texelBytes) - 1);
    return;
  }
  for (unsigned w = 0; 4 * w < texture.texelBytes; ++w) gather<1>(words[w], texture.memory + 4 * w, places);
}

void fetchBlocks(const Texture& texture, const LevelLanes& levels, const IntLanes& x, const IntLanes& y, Row* stored) {
  for (unsigned i = 0; i < laneCount; ++i) {
    alignas(16) float texel[4];
    _mm_store_ps(texel, blockTexel(texture, *levels[i], texture.memory + levels[i]->offset,
                                   static_cast<std::uint32_t>(x[i]), static_cast<std::uint32_t>(y[i])));
    for (unsigned c = 0; c < 4; ++c) stored[c].lanes[i] = texel[c];
  }
}

// As with single samples, a texel that has no part in the sum is not looked at.
LANES_INLINE void mixInto(Lanes& a, const Lanes& b, const Lanes& part) { a = part == 0.0f ? a : a + (b - a) * part; }
void mixRows(const Texture& texture, Row* into, const Row* other, const Lanes& part) {
  for (unsigned i = 0; i < texture.partCount; ++i) mixInto(into[i].lanes, other[i].lanes, part);
}

template <unsigned texels, class Decode>
LANES_INLINE void mixFootprint(const IntLanes (&words)[footprintTexels][4], const Lanes& partX, const Lanes& partY,
                               Lanes& stored, Decode decode) {
  decode(words[0], stored);
  if (texels == 1) return;
  Lanes right, low, lowRight;
  decode(words[1], right);
  decode(words[2], low);
  decode(words[3], lowRight);
  mixInto(stored, right, partX);
  mixInto(low, lowRight, partX);
  mixInto(stored, low, partY);
}

template <unsigned texels>
void fetchFootprint(const Texture& texture, const LevelLanes& levels, const Footprint& print, const Lanes& partX,
                    const Lanes& partY, Row* stored) {
  if (isBlock(texture.code)) {
    Row others[3][4];
    fetchBlocks(texture, levels, print.x[0], print.y[0], stored);
    if (texels == 1) return;
    fetchBlocks(texture, levels, print.x[1], print.y[0], others[0]);
    fetchBlocks(texture, levels, print.x[0], print.y[1], others[1]);
    fetchBlocks(texture, levels, print.x[1], print.y[1], others[2]);
    mixRows(texture, stored, others[0], partX);
    mixRows(texture, others[1], others[2], partX);
    mixRows(texture, stored, others[1], partY);
    return;
  }
  IntLanes places[footprintTexels], words[footprintTexels][4];
  placesOf<texels>(levels, print, places);
  if (texture.code == Texture::bytes8888) {
    for (unsigned i = 0; i < texels; ++i) gather<1>(words[i][0], texture.memory, places[i]);
    for (int c = 0; c < 4; ++c)
      mixFootprint<texels>(words, partX, partY, stored[c].lanes, [c](const IntLanes(&word)[4], Lanes& value) {
        shareOf(value, (word[0] >> 8 * c) & 255, 8);
      });
    return;
  }
  for (unsigned i = 0; i < texels; ++i) gatherTexels(texture, places[i], words[i]);
  if (texture.code == Texture::depth24) {
    mixFootprint<texels>(words, partX, partY, stored[0].lanes, [](const IntLanes(&word)[4], Lanes& value) {
      value = __builtin_convertvector((word[0] >> 8) & 0xFFFFFF, Lanes) / 16777216.0f;
    });
    return;
  }
  for (unsigned i = 0; i < texture.partCount; ++i)
    mixFootprint<texels>(
        words, partX, partY, stored[i].lanes,
        [&part = texture.parts[i]](const IntLanes(&word)[4], Lanes& value) { decodeRow(part, word, value); });
}

bool sampleLevels(const Texture& texture, const LevelLanes& levels, const Row* coordinates, const Lanes& half,
                  Row* stored) {
  Lanes width, height, partX, partY;
  if (areOne(levels)) {
    broadcast(width, static_cast<float>(levels[0]->width));
    broadcast(height, static_cast<float>(levels[0]->height));
  } else {
    for (unsigned i = 0; i < laneCount; ++i) {
      width[i] = static_cast<float>(levels[i]->width);
      height[i] = static_cast<float>(levels[i]->height);
    }
  }
  Footprint print;
  if (!texelsOf(coordinates[0].lanes, width, half, texture.wrap[0], print.x[0], print.x[1], partX) ||
      !texelsOf(coordinates[1].lanes, height, half, texture.wrap[1], print.y[0], print.y[1], partY))
    return false;
  if (texture.linearNear || texture.linearFar)
    fetchFootprint<4>(texture, levels, print, partX, partY, stored);
  else
    fetchFootprint<1>(texture, levels, print, partX, partY, stored);
  return true;
}

// Of flat textures, which most are. False: not done.
bool sampleRow(const Texture& texture, const Row* coordinates, const Row* bias, Row* texel) {
  if (texture.cube || texture.volume) return false;
  LevelLanes near, far;
  std::fill_n(near, laneCount, texture.levels.data());
  Lanes half, between{};
  broadcast(half, texture.linearNear ? 0.5f : 0);
  bool two = false;
  if (texture.mip || texture.linearNear != texture.linearFar)
    for (unsigned first = 0; first < laneCount; first += 4) {
      Coordinates quad[4] = {};
      for (unsigned i = 0; i < 3; ++i)
        quad[i] = {coordinates[0].lanes[first + i], coordinates[1].lanes[first + i], 0, 0};
      const float squared = squaredStep(texture, quad);
      if (!bias && texture.bias == 0 && squared <= 1) continue;  // magnified: the first level, as it stands there
      const float lod = levelOfDetail(squared);
      LevelChoice choice{};
      for (unsigned i = first; i < first + 4; ++i) {
        if (bias || i == first) choice = chooseLevel(texture, lod + texture.bias + (bias ? bias->lanes[i] : 0));
        near[i] += choice.level;
        half[i] = choice.linear ? 0.5f : 0;
        between[i] = choice.next;
        two |= choice.next != 0;
      }
    }
  Row stored[6] = {};  // behind the components: the constants that selectors name
  broadcast(stored[5].lanes, 1);
  if (!sampleLevels(texture, near, coordinates, half, stored)) return false;
  if (two) {
    for (unsigned i = 0; i < laneCount; ++i) far[i] = near[i] + (between[i] != 0);
    Row next[4] = {};
    if (!sampleLevels(texture, far, coordinates, half, next)) return false;
    mixRows(texture, stored, next, between);
  }
  for (int c = 0; c < 4; ++c) texel[c] = stored[texture.selector[c]];
  return true;
}

}  // namespace

TextureOrReason readTexture(const TextureWords& words, PixelMaps& maps) {
  const TexelCode& code = texelCodes[field(words.format, 0, 5)];
  if (code.bytes == unused) return {{}, "no texel has this code"};
  Texture texture{};
  texture.words = words;
  for (int i = 0; i < 3; ++i) texture.wrap[i] = static_cast<std::uint8_t>(field(words.filter, 3 * i, 3));
  texture.linearNear = field(words.filter, 9, 2) >= 2;
  texture.linearFar = field(words.filter, 11, 2) >= 2;
  texture.mip = static_cast<std::uint8_t>(std::min(field(words.filter, 13, 2), 2u));
  texture.unit = words.filter >> 28;
  const int bias = static_cast<int>(field(words.tuning, 3, 10) ^ 0x200) - 0x200;
  texture.bias = static_cast<float>(bias) / 32;
  texture.code = code.code;
  texture.texelBytes = code.bytes;
  texture.partCount = code.count;
  constexpr int fields[4] = {12, 15, 18, 9};
  for (int c = 0; c < 4; ++c)
    texture.selector[c] = static_cast<std::uint8_t>(std::min(field(words.format, fields[c], 3), 5u));
  texture.cube = words.format >> 26 & 1;
  texture.volume = words.format >> 25 & 1 || (!texture.cube && field(words.size, 22, 4) != 0);
  if (texture.cube && texture.volume) return {{}, "a texture is a cube and has slices"};
  placeParts(texture, code);
  readBorder(texture);
  placeLevels(texture, maps);
  return {std::move(texture), {}};
}

void sampleTexture(const void* units, unsigned unit, const Row* coordinates, const Row* bias, Row* texel) {
  const Texture* texture = (*static_cast<const TextureUnits*>(units))[unit];
  if (!texture || !texture->memory) {
    for (int c = 0; c < 4; ++c) broadcast(texel[c].lanes, c == 3);
    return;
  }
  if (sampleRow(*texture, coordinates, bias, texel)) return;
  for (unsigned first = 0; first < laneCount; first += 4) sampleQuad(*texture, first, coordinates, bias, texel);
}

}  // namespace chip
