/*
 * Turns one stored texel into up to four floats, and maps texture coordinates to texel indices.
 * fetchProcsOf builds the procedures of a format from templates: a reader unpacks memory into
 * c[4], and a Shape decides which channels of the result are written. The procedures without
 * border test the indices and use the border colour outside the level. Those with border add 1 to
 * each index instead and test nothing, so their callers must keep every index between -1 and the
 * inner size. The two wrap functions limit indices to that range, whatever the mode.
 */
#include "client/texture/texel_fetch.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "client/context/context.h"
#include "client/texture/block_decoding.h"

namespace {

// Channels of a format. Luminance is copied to red, green and blue, intensity to all four.
enum class Shape { L, A, I, LA, RGB, RGBA, R, RG };

// Channels that the shape lacks keep the value they had in `out`. The caller must therefore set
// defaults beforehand, such as alpha for an RGB texel.
template <Shape shape>
void put(float out[4], const float c[4]) {
  // The order of channels in c is red, green, blue, alpha, so luminance and intensity come from
  // c[0] but alpha from c[3]. The border colour goes through the same selection.
  if constexpr (shape == Shape::L || shape == Shape::I || shape == Shape::LA) out[0] = out[1] = out[2] = c[0];
  if constexpr (shape == Shape::I) out[3] = c[0];
  if constexpr (shape == Shape::A || shape == Shape::LA || shape == Shape::RGBA) out[3] = c[3];
  if constexpr (shape == Shape::RGB || shape == Shape::RGBA) std::copy_n(c, 3, out);
  if constexpr (shape == Shape::R || shape == Shape::RG) out[0] = c[0];
  if constexpr (shape == Shape::RG) out[1] = c[1];
}

// 16-bit floats, without infinities and denormals.
struct Half {
  std::uint16_t bits;
};

float numberOf(std::uint8_t v) { return v * (1 / 255.0f); }
float numberOf(std::uint16_t v) { return v * (1 / 65535.0f); }
float numberOf(float v) { return v; }
float numberOf(Half v) {
  // Zero needs its own case, because the offset added below would turn it into 2^-15.
  if (!v.bits) return 0;
  const std::uint32_t sign = v.bits & 0x8000u;
  // The shift by 13 aligns the 10-bit mantissa with the 23-bit one, and 0x38000000 is 112 << 23,
  // the difference of the exponent biases 127 and 15. For example 0x3C00 becomes 0x07800000 and
  // then 0x3F800000, which is 1. The sign is moved separately so that the addition cannot disturb
  // it.
  return std::bit_cast<float>(sign << 16 | (((v.bits & 0x7FFFu) << 13) + 0x38000000u));
}

// Indices of the channels in a texel; -1: missing. Luminance and intensity are read as red.
template <class Number, int red, int green = -1, int blue = -1, int alpha = -1>
struct Channels {
  // The highest index decides the count, so the order of the channels does not matter: 2, 1, 0
  // gives three channels, which take 4 * 2 = 8 bytes with 16-bit numbers.
  static constexpr int count = std::max({red, green, blue, alpha}) + 1;
  static constexpr int bytes = int{sizeof(Number)} * (count == 3 ? 4 : count);  // three channels are padded to four
  static void read(const std::uint8_t* texel, float c[4]) {
    constexpr int places[] = {red, green, blue, alpha};
    for (int i = 0; i < 4; i++) {
      // A missing channel keeps the 0 that fetch put into c.
      if (places[i] < 0) continue;
      Number number;
      // Copying avoids any demand on the alignment of the texel's address.
      std::memcpy(&number, texel + std::size_t(places[i]) * sizeof number, sizeof number);
      c[i] = numberOf(number);
    }
  }
};

// Position of the lowest bit and number of bits. A width of 0 marks a channel that the word lacks.
struct Field {
  int shift, width;
};

// Channels packed in a little-endian word.
template <class Word, Field red, Field green, Field blue, Field alpha>
struct Packed {
  static constexpr int bytes = sizeof(Word);
  static void read(const std::uint8_t* texel, float c[4]) {
    Word word;
    std::memcpy(&word, texel, sizeof word);
    constexpr Field fields[] = {red, green, blue, alpha};
    for (int i = 0; i < 4; i++) {
      // Five bits give 31, so a stored 31 becomes 1. Width 0 gives 0, and the test below then
      // leaves the channel at 0 and ignores the infinite scale.
      const std::uint32_t maximum = (1u << fields[i].width) - 1;
      if (maximum) c[i] = static_cast<float>(word >> fields[i].shift & maximum) * (1 / static_cast<float>(maximum));
    }
  }
};

// The inner sizes leave out the border. For two-dimensional access z is ignored, whatever it
// contains.
bool inside(const TextureLevel* level, int z, int y, int x, bool deep) {
  return x >= 0 && x < level->innerWidth && y >= 0 && y < level->innerHeight &&
         (!deep || (z >= 0 && z < level->innerDepth));
}

// Index in texels from the start of the image. Width and height count the border here, so a 4 by 4
// level with border has rows of 6: texel 0, 0 is at index 7, and -1, -1 at index 0. The arithmetic
// is done in ptrdiff_t, because large volumes exceed an int.
template <bool border, bool deep>
std::ptrdiff_t texelIndex(const TextureLevel* level, int z, int y, int x) {
  const std::ptrdiff_t row = level->width, image = row * level->height;
  return (deep ? (z + border) * image : 0) + (y + border) * row + x + border;
}

// Common fetch for uncompressed colour formats. The reference value for shadow comparison is
// unused, but stays in the signature because all formats share one procedure type.
template <class Reader, Shape shape, bool border, bool deep>
void fetch(ContextRecord*, const TextureLevel* level, const TextureObject* texture, int z, int y, int x, float,
           float texel[4]) {
  if (!border && !inside(level, z, y, x, deep)) return put<shape>(texel, texture->parameters.borderColor);
  float c[4] = {};
  Reader::read(
      static_cast<const std::uint8_t*>(level->image) + texelIndex<border, deep>(level, z, y, x) * Reader::bytes, c);
  put<shape>(texel, c);
}

using BlockFetch = void (*)(int x, int y, int width, int height, const void* image, float texel[4]);

// Like fetch, but the decoder gets coordinates within the whole slice and its size, and has to
// find the block itself.
template <BlockFetch decode, Shape shape, int blockBytes, bool border, bool deep>
void fetchBlock(ContextRecord*, const TextureLevel* level, const TextureObject* texture, int z, int y, int x, float,
                float texel[4]) {
  if (!border && !inside(level, z, y, x, deep)) return put<shape>(texel, texture->parameters.borderColor);
  // Partial blocks are stored in full, hence the rounding up: a slice of 5 by 5 texels takes 2 by
  // 2 blocks, or 32 bytes at 8 bytes each.
  const std::ptrdiff_t slice = std::ptrdiff_t{(level->width + 3) / 4} * ((level->height + 3) / 4) * blockBytes;
  const auto* image = static_cast<const std::uint8_t*>(level->image) + (deep ? (z + border) * slice : 0);
  decode(x + border, y + border, level->width, level->height, image, texel);
}

// Reads a depth, compares it with the reference if the texture asks for this, and spreads the
// result over the channels that depthMode names.
template <class Word, bool border>
void fetchDepth(ContextRecord*, const TextureLevel* level, const TextureObject* texture, int z, int y, int x,
                float reference, float texel[4]) {
  const TexParameters& p = texture->parameters;
  // Outside the level the red border component serves as the depth, and it is compared like a
  // stored one.
  float depth = p.borderColor[0];
  if (border || inside(level, z, y, x, false)) {
    const Word word = static_cast<const Word*>(level->image)[texelIndex<border, false>(level, z, y, x)];
    // Slightly more than 2^-32, so that the maximum depth gives 1: converted from a float, it is 0xFFFFF700.
    depth = static_cast<float>(word) * (sizeof(Word) == 2 ? 1 / 65535.0f : 0x1.00000ap-32f);
  }
  if (p.compareMode == GL_COMPARE_R_TO_TEXTURE)
    depth = __glShadowCompare(p.compareFunc, reference, depth, p.compareFailValue);
  // Luminance mode writes red, green and blue, alpha mode writes alpha, and intensity passes both
  // tests and writes all four. Channels not written keep the caller's value.
  if (p.depthMode != GL_ALPHA) std::fill_n(texel, 3, depth);
  if (p.depthMode != GL_LUMINANCE) texel[3] = depth;
}

// Writes two signed offsets and leaves texel[2] and texel[3] alone. Outside a level without border
// both are 0, which means no displacement, and the border colour is not used.
template <bool border>
void readDuDv(const TextureLevel* level, int y, int x, float texel[4]) {
  texel[0] = texel[1] = 0;
  if (!border && !inside(level, 0, y, x, false)) return;
  const auto* pair = static_cast<const std::int8_t*>(level->image) + 2 * texelIndex<border, false>(level, 0, y, x);
  // Signed bytes: 127 gives 1, and -127 gives -1.
  for (int i = 0; i < 2; i++) texel[i] = pair[i] * (1 / 127.0f);
}

// Only for bump mapping. With any other texture environment, `texel` is unchanged.
template <bool border>
void fetchDuDv(ContextRecord* ctx, const TextureLevel* level, const TextureObject*, int, int y, int x, float,
               float texel[4]) {
  const TexEnvRecord& env = ctx->attribs.texture.unit[ctx->attribs.texture.activeUnit].env;
  if (env.isBumpMap()) readDuDv<border>(level, y, x, texel);
}

// The order must match the members of FetchProcs: the first flag is the border, the second the
// third dimension.
template <class Reader, Shape shape>
constexpr FetchProcs texels{fetch<Reader, shape, false, false>, fetch<Reader, shape, true, false>,
                            fetch<Reader, shape, false, true>, fetch<Reader, shape, true, true>};

template <BlockFetch decode, Shape shape, int bytes>
constexpr FetchProcs blocks{
    fetchBlock<decode, shape, bytes, false, false>, fetchBlock<decode, shape, bytes, true, false>,
    fetchBlock<decode, shape, bytes, false, true>, fetchBlock<decode, shape, bytes, true, true>};

// Formats with one number type in all channels. X stands for a fourth channel that takes up space
// but is not read, so alpha keeps the caller's value.
template <class Number>
struct Of {
  static constexpr FetchProcs L = texels<Channels<Number, 0>, Shape::L>,
                              A = texels<Channels<Number, -1, -1, -1, 0>, Shape::A>,
                              I = texels<Channels<Number, 0>, Shape::I>,
                              LA = texels<Channels<Number, 0, -1, -1, 1>, Shape::LA>,
                              BGRA = texels<Channels<Number, 2, 1, 0, 3>, Shape::RGBA>,
                              BGRX = texels<Channels<Number, 2, 1, 0>, Shape::RGB>,
                              RGBA = texels<Channels<Number, 0, 1, 2, 3>, Shape::RGBA>,
                              RGBX = texels<Channels<Number, 0, 1, 2>, Shape::RGB>,
                              R = texels<Channels<Number, 0>, Shape::R>, RG = texels<Channels<Number, 0, 1>, Shape::RG>;
};

// Remainder that is never negative for a positive size. With size 4, -1 & 3 gives 3; with size 3,
// -1 % 3 is -1 and is corrected to 2.
int modulo(int index, int size) {
  if ((size & (size - 1)) == 0) return index & (size - 1);  // the usual case, without a slow division
  const int rest = index % size;
  return rest < 0 ? rest + size : rest;
}

bool mirrorsOnce(GLenum mode) {
  return mode == GL_MIRROR_CLAMP_EXT || mode == GL_MIRROR_CLAMP_ZOX || mode == GL_MIRROR_CLAMP_TO_EDGE_EXT ||
         mode == GL_MIRROR_CLAMP_TO_EDGE_ZOX || mode == GL_MIRROR_CLAMP_TO_BORDER_EXT;
}
// Modes in which the indices -1 and size remain possible even for nearest filtering, so that the
// border is seen.
bool reachesBorder(GLenum mode) { return mode == GL_CLAMP_TO_BORDER || mode == GL_MIRROR_CLAMP_TO_BORDER_EXT; }

// Reflects u in every second repetition. With size 4, u = 5 lies a quarter into repetition 1 and
// gives 3, and u = -1 gives 1. The result can equal size, as for u = 4, so callers clamp
// afterwards.
float mirrored(float u, float size) {
  const float x = u / size, whole = std::floor(x), part = x - whole;
  return size * (std::fmod(whole, 2.0f) != 0 ? 1 - part : part);
}

}  // namespace

FetchProcs fetchProcsOf(TexelFormatId id) {
  using Bytes = Of<std::uint8_t>;
  using Shorts = Of<std::uint16_t>;
  using Halves = Of<Half>;
  using Floats = Of<float>;
  constexpr Field none{0, 0};
  switch (id) {
    case TEXEL_L8:
      return Bytes::L;
    case TEXEL_A8:
      return Bytes::A;
    case TEXEL_I8:
      return Bytes::I;
    case TEXEL_LA8:
      return Bytes::LA;
    case TEXEL_RGB565:
      return texels<Packed<std::uint16_t, Field{11, 5}, Field{5, 6}, Field{0, 5}, none>, Shape::RGB>;
    case TEXEL_ARGB4444:
      return texels<Packed<std::uint16_t, Field{8, 4}, Field{4, 4}, Field{0, 4}, Field{12, 4}>, Shape::RGBA>;
    case TEXEL_ARGB1555:
      return texels<Packed<std::uint16_t, Field{10, 5}, Field{5, 5}, Field{0, 5}, Field{15, 1}>, Shape::RGBA>;
    case TEXEL_BGRA8:
      return Bytes::BGRA;
    case TEXEL_BGRX8:
      return Bytes::BGRX;
    case TEXEL_RGBA8:
      return Bytes::RGBA;
    case TEXEL_RGBX8:
      return Bytes::RGBX;
    case TEXEL_DXT1:
      // The last argument is the size of a block in bytes. DXT1 has the shape RGBA because its
      // blocks can hold transparent texels.
      return blocks<__glFetchCompressedRGB4, Shape::RGBA, 8>;
    case TEXEL_DXT3:
      return blocks<__glFetchCompressedRGBA_DXT3, Shape::RGBA, 16>;
    case TEXEL_DXT5:
      return blocks<__glFetchCompressedRGBA_DXT5, Shape::RGBA, 16>;
    case TEXEL_NOLT:
      return blocks<__glFetchCompressedLA_NOLT, Shape::LA, 16>;
    case TEXEL_DUDV8:
      // Du/dv and depth formats have no procedures for three dimensions, so those pointers are
      // null.
      return {fetchDuDv<false>, fetchDuDv<true>, nullptr, nullptr};
    case TEXEL_Z32:
      return {fetchDepth<std::uint32_t, false>, fetchDepth<std::uint32_t, true>, nullptr, nullptr};
    case TEXEL_Z16:
      return {fetchDepth<std::uint16_t, false>, fetchDepth<std::uint16_t, true>, nullptr, nullptr};
    case TEXEL_BGRA32F:
      return Floats::BGRA;
    case TEXEL_BGRX32F:
      return Floats::BGRX;
    case TEXEL_RGBA32F:
      return Floats::RGBA;
    case TEXEL_RGBX32F:
      return Floats::RGBX;
    case TEXEL_L32F:
      return Floats::L;
    case TEXEL_A32F:
      return Floats::A;
    case TEXEL_I32F:
      return Floats::I;
    case TEXEL_LA32F:
      return Floats::LA;
    case TEXEL_BGRA16:
      return Shorts::BGRA;
    case TEXEL_BGRX16:
      return Shorts::BGRX;
    case TEXEL_RGBA16:
      return Shorts::RGBA;
    case TEXEL_RGBX16:
      return Shorts::RGBX;
    case TEXEL_L16:
      return Shorts::L;
    case TEXEL_A16:
      return Shorts::A;
    case TEXEL_I16:
      return Shorts::I;
    case TEXEL_LA16:
      return Shorts::LA;
    case TEXEL_BGRA16F:
      return Halves::BGRA;
    case TEXEL_BGRX16F:
      return Halves::BGRX;
    case TEXEL_RGBA16F:
      return Halves::RGBA;
    case TEXEL_RGBX16F:
      return Halves::RGBX;
    case TEXEL_L16F:
      return Halves::L;
    case TEXEL_A16F:
      return Halves::A;
    case TEXEL_I16F:
      return Halves::I;
    case TEXEL_LA16F:
      return Halves::LA;
    case TEXEL_ARGB2101010:
      return texels<Packed<std::uint32_t, Field{20, 10}, Field{10, 10}, Field{0, 10}, Field{30, 2}>, Shape::RGBA>;
    case TEXEL_R16F:
      return Halves::R;
    case TEXEL_R32F:
      return Floats::R;
    case TEXEL_RG16F:
      return Halves::RG;
    case TEXEL_RG32F:
      return Floats::RG;
  }
  // An id without a case gets four null pointers.
  return {};
}

extern "C" {

float __glShadowCompare(GLenum function, float reference, float depth, float failValue) {
  // Stored depths end at 1, so a reference of 1.5 counts as 1 and still passes GL_LEQUAL against
  // the maximum depth.
  const float r = std::clamp(reference, 0.0f, 1.0f);
  bool passes;
  switch (function) {
    case GL_NEVER:
      passes = false;
      break;
    case GL_LESS:
      passes = r < depth;
      break;
    case GL_EQUAL:
      passes = r == depth;
      break;
    case GL_LEQUAL:
      passes = r <= depth;
      break;
    case GL_GREATER:
      passes = r > depth;
      break;
    case GL_NOTEQUAL:
      passes = r != depth;
      break;
    case GL_GEQUAL:
      passes = r >= depth;
      break;
    case GL_ALWAYS:
      passes = true;
      break;
    default:
      // An unknown function gives 0, not failValue.
      return 0;
  }
  return passes ? 1 : failValue;
}

// These two skip the test of the texture environment that fetchDuDv makes.
void __glFetchDuDv2D(ContextRecord*, const TextureLevel* level, const TextureObject*, int, int y, int x, float,
                     float texel[4]) {
  readDuDv<false>(level, y, x, texel);
}
void __glFetchDuDv2DBorder(ContextRecord*, const TextureLevel* level, const TextureObject*, int, int y, int x, float,
                           float texel[4]) {
  readDuDv<true>(level, y, x, texel);
}

void __glResolveNearestWrap(ContextRecord*, float u, int* index, int size, GLenum mode) {
  if (mode == GL_REPEAT) {
    *index = modulo(*index, size);
    return;
  }
  // Reflection about the edge at 0: -1 becomes 0 and -2 becomes 1.
  if (mirrorsOnce(mode) && *index < 0) *index = -1 - *index;
  // Starts again from u, since the reflection needs its fraction. The result is not negative, so
  // the cast rounds down; the clamp below catches a result equal to size.
  if (mode == GL_MIRRORED_REPEAT) *index = static_cast<int>(mirrored(u, static_cast<float>(size)));
  *index = reachesBorder(mode) ? std::clamp(*index, -1, size) : std::clamp(*index, 0, size - 1);
}

void __glResolveLinearWrap(ContextRecord*, float* u, int* index0, int* index1, float size, int count, GLenum mode) {
  // The texel centres lie at halves, hence the shift. With size 4, u = 0.25 becomes -0.25, the
  // indices are 3 and 0, and the second weight is 0.75. *u itself is not wrapped, because its
  // fraction is all that is needed.
  if (mode == GL_REPEAT) {
    *u -= 0.5f;
    *index0 = modulo(static_cast<int>(floorOf(*u)), count);
    *index1 = modulo(*index0 + 1, count);
    return;
  }
  // Below 0.5 both neighbours would be texel 0 and its mirror image, so u stays at the centre of
  // texel 0.
  if (mirrorsOnce(mode) && *u < 0.5f) *u = std::max(std::fabs(*u), 0.5f);
  if (mode == GL_MIRRORED_REPEAT) *u = mirrored(*u, size);
  // The margin limits how far u may leave the level. With -0.5 the indices reach the border fully,
  // with 0 it is blended in by at most half, and with 0.5 it has no weight. Even then index1 can
  // equal count: size 4 and u = 4 give the indices 3 and 4, the second with weight 0. Callers must
  // be able to fetch that texel.
  const float margin = reachesBorder(mode)                                                              ? -0.5f
                       : mode == GL_CLAMP || mode == GL_MIRROR_CLAMP_EXT || mode == GL_MIRROR_CLAMP_ZOX ? 0
                                                                                                        : 0.5f;
  *u = std::clamp(*u, margin, size - margin) - 0.5f;
  *index0 = static_cast<int>(floorOf(*u));
  *index1 = std::min(*index0 + 1, count);
}

}  // extern "C"
