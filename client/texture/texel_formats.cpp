// Table of all texel formats, and the selection of a format for an internal format.
#include <algorithm>
#include <iterator>

#include "client/context/context.h"
#include "client/context/entry/drawable.h"
#include "client/context/pixel/pixel_span.h"
#include "client/texture/texel_fetch.h"

namespace {

// The table below fills this by position, and omitted members at the end are 0: {0, 0, 0, 8, 8}
// means 8 bits of alpha and 8 of luminance. The order of the members must not change.
struct Bits {
  std::int32_t red, green, blue, alpha, luminance, intensity, depth;
};

// Builds one table entry. averageColor is not named, so it is null in every entry. Since this is
// an ordinary function, the table may be filled during program start, and static initializers in
// other files must not rely on it.
TexelFormat row(TexelFormatId id, Bits bits, std::int32_t texelBits, GLenum format, GLenum type) {
  const FetchProcs fetch = fetchProcsOf(id);
  // Relies on the order of TexelFormatId: the compressed formats must stay together, from
  // TEXEL_DXT1 to TEXEL_NOLT, with no other format between them.
  const bool blocks = id >= TEXEL_DXT1 && id <= TEXEL_NOLT;
  return {.id = id,
          .blockSize = blocks ? 4 : 0,
          .redBits = bits.red,
          .greenBits = bits.green,
          .blueBits = bits.blue,
          .alphaBits = bits.alpha,
          .luminanceBits = bits.luminance,
          .intensityBits = bits.intensity,
          .depthBits = bits.depth,
          .texelBits = texelBits,
          .storageFormat = format,
          .storageType = type,
          .fetch2D = fetch.flat,
          .fetch2DBorder = fetch.flatBorder,
          .fetch3D = fetch.deep,
          .fetch3DBorder = fetch.deepBorder};
}

// Short names that keep the table readable. RED_GREEN also serves as a base format in
// chooseFormat.
constexpr GLenum RED_ALPHA = PIXEL_FORMAT_RED_ALPHA, RED_GREEN = PIXEL_FORMAT_RED_GREEN, HALF = PIXEL_TYPE_HALF;

// An unused fourth channel counts as alpha, except in BGRX8. Callers rely on these numbers.
const TexelFormat formats[] = {
    row(TEXEL_L8, {0, 0, 0, 0, 8}, 8, GL_RED, GL_UNSIGNED_BYTE),
    row(TEXEL_A8, {0, 0, 0, 8}, 8, GL_ALPHA, GL_UNSIGNED_BYTE),
    row(TEXEL_I8, {0, 0, 0, 0, 0, 8}, 8, GL_RED, GL_UNSIGNED_BYTE),
    row(TEXEL_LA8, {0, 0, 0, 8, 8}, 16, RED_ALPHA, GL_UNSIGNED_BYTE),
    row(TEXEL_RGB565, {5, 6, 5}, 16, GL_RGB, PIXEL_TYPE_565),
    row(TEXEL_ARGB4444, {4, 4, 4, 4}, 16, GL_RGBA, PIXEL_TYPE_4444),
    row(TEXEL_ARGB1555, {5, 5, 5, 1}, 16, GL_RGBA, PIXEL_TYPE_1555),
    row(TEXEL_BGRA8, {8, 8, 8, 8}, 32, GL_BGRA, GL_UNSIGNED_BYTE),
    row(TEXEL_BGRX8, {8, 8, 8}, 32, GL_BGRA, GL_UNSIGNED_BYTE),
    row(TEXEL_RGBA8, {8, 8, 8, 8}, 32, GL_RGBA, GL_UNSIGNED_BYTE),
    row(TEXEL_RGBX8, {8, 8, 8, 8}, 32, GL_RGBA, GL_UNSIGNED_BYTE),
    row(TEXEL_DXT1, {5, 6, 5}, 4, GL_COMPRESSED_RGB_S3TC_DXT1_EXT, GL_UNSIGNED_BYTE),
    row(TEXEL_DXT1, {5, 6, 5}, 4, GL_COMPRESSED_RGBA_S3TC_DXT1_EXT, GL_UNSIGNED_BYTE),
    row(TEXEL_DXT3, {5, 6, 5, 4}, 8, GL_COMPRESSED_RGBA_S3TC_DXT3_EXT, GL_UNSIGNED_BYTE),
    row(TEXEL_DXT5, {5, 6, 5, 8}, 8, GL_COMPRESSED_RGBA_S3TC_DXT5_EXT, GL_UNSIGNED_BYTE),
    row(TEXEL_NOLT, {0, 0, 0, 8, 8}, 8, GL_COMPRESSED_LUMINANCE_ALPHA_NOLT_ZOX, GL_UNSIGNED_BYTE),
    row(TEXEL_DUDV8, {}, 16, GL_DUDV_ZOX, GL_BYTE),
    row(TEXEL_Z32, {0, 0, 0, 0, 0, 0, 32}, 32, GL_DEPTH_COMPONENT, GL_UNSIGNED_INT),
    row(TEXEL_Z16, {0, 0, 0, 0, 0, 0, 16}, 16, GL_DEPTH_COMPONENT, GL_UNSIGNED_SHORT),
    row(TEXEL_BGRA32F, {32, 32, 32, 32}, 128, GL_BGRA, GL_FLOAT),
    row(TEXEL_BGRX32F, {32, 32, 32, 32}, 128, GL_BGRA, GL_FLOAT),
    row(TEXEL_RGBA32F, {32, 32, 32, 32}, 128, GL_RGBA, GL_FLOAT),
    row(TEXEL_RGBX32F, {32, 32, 32, 32}, 128, GL_RGBA, GL_FLOAT),
    row(TEXEL_L32F, {0, 0, 0, 0, 32}, 32, GL_RED, GL_FLOAT),
    row(TEXEL_A32F, {0, 0, 0, 32}, 32, GL_ALPHA, GL_FLOAT),
    row(TEXEL_I32F, {0, 0, 0, 0, 0, 32}, 32, GL_RED, GL_FLOAT),
    row(TEXEL_LA32F, {0, 0, 0, 32, 32}, 64, RED_ALPHA, GL_FLOAT),
    row(TEXEL_BGRA16, {16, 16, 16, 16}, 64, GL_BGRA, GL_UNSIGNED_SHORT),
    row(TEXEL_BGRX16, {16, 16, 16, 16}, 64, GL_BGRA, GL_UNSIGNED_SHORT),
    row(TEXEL_RGBA16, {16, 16, 16, 16}, 64, GL_RGBA, GL_UNSIGNED_SHORT),
    row(TEXEL_RGBX16, {16, 16, 16, 16}, 64, GL_RGBA, GL_UNSIGNED_SHORT),
    row(TEXEL_L16, {0, 0, 0, 0, 16}, 16, GL_RED, GL_UNSIGNED_SHORT),
    row(TEXEL_A16, {0, 0, 0, 16}, 16, GL_ALPHA, GL_UNSIGNED_SHORT),
    row(TEXEL_I16, {0, 0, 0, 0, 0, 16}, 16, GL_RED, GL_UNSIGNED_SHORT),
    row(TEXEL_LA16, {0, 0, 0, 16, 16}, 32, RED_ALPHA, GL_UNSIGNED_SHORT),
    row(TEXEL_BGRA16F, {16, 16, 16, 16}, 64, GL_BGRA, HALF),
    row(TEXEL_BGRX16F, {16, 16, 16, 16}, 64, GL_BGRA, HALF),
    row(TEXEL_RGBA16F, {16, 16, 16, 16}, 64, GL_RGBA, HALF),
    row(TEXEL_RGBX16F, {16, 16, 16, 16}, 64, GL_RGBA, HALF),
    row(TEXEL_L16F, {0, 0, 0, 0, 16}, 16, GL_RED, HALF),
    row(TEXEL_A16F, {0, 0, 0, 16}, 16, GL_ALPHA, HALF),
    row(TEXEL_I16F, {0, 0, 0, 0, 0, 16}, 16, GL_RED, HALF),
    row(TEXEL_LA16F, {0, 0, 0, 16, 16}, 32, RED_ALPHA, HALF),
    row(TEXEL_ARGB2101010, {10, 10, 10, 2}, 32, GL_BGRA, GL_UNSIGNED_INT_2_10_10_10_REV),
    row(TEXEL_R16F, {16}, 16, GL_RED, HALF),
    row(TEXEL_R32F, {32}, 32, GL_RED, GL_FLOAT),
    row(TEXEL_RG16F, {16, 16}, 32, RED_GREEN, HALF),
    row(TEXEL_RG32F, {32, 32}, 64, RED_GREEN, GL_FLOAT),
};

// Returns the first entry with this id, and with this storage format unless that is 0. The storage
// format matters for TEXEL_DXT1, which has two entries; 0 finds the RGB one. If nothing matches,
// the result points past the end of the table and is not null, so every id that chooseFormat can
// return needs an entry.
const TexelFormat* formatOf(TexelFormatId id, GLenum storage = 0) {
  return std::find_if(std::begin(formats), std::end(formats), [=](const TexelFormat& format) {
    return format.id == id && (!storage || format.storageFormat == storage);
  });
}

// Conditions for the choice between formats with the same base format.
struct FormatRequest {
  const ContextRecord* ctx;
  // Type and format of the pixels that the caller describes, not of the storage. They steer the
  // choice where the internal format leaves it open.
  GLenum type, format;
  bool prefer32Bit;

  bool bgr() const { return format == GL_BGR || format == GL_BGRA; }
  bool wide() const { return ctx->texture.wideFormats; }
  bool blocks() const { return ctx->options.textureCompression; }
  // Whether 16 bits per texel are enough: either the caller does not prefer 32, or the first draw
  // buffer has just 16 bits per pixel. Without a draw buffer, the preference alone decides.
  bool small() const {
    const ColorBufferRecord* buffer = ctx->procs.drawBufferRecord[0];
    return !prefer32Bit || (buffer && buffer->bitsPerPixel == 16);
  }
  // Pixel types with at most five bits per channel. Storing them in 32 bits would take more memory
  // without a gain in precision.
  bool packed() const {
    constexpr GLenum types[] = {GL_UNSIGNED_BYTE_3_3_2,        GL_UNSIGNED_SHORT_4_4_4_4,
                                GL_UNSIGNED_SHORT_5_5_5_1,     GL_UNSIGNED_BYTE_2_3_3_REV,
                                GL_UNSIGNED_SHORT_4_4_4_4_REV, GL_UNSIGNED_SHORT_1_5_5_5_REV};
    return std::find(std::begin(types), std::end(types), type) != std::end(types);
  }
  // These two types are also in the list of packed(), so this has to be tested first, or their
  // texels would go to a format with 4 bits per channel.
  bool oneBitAlpha() const { return type == GL_UNSIGNED_SHORT_5_5_5_1 || type == GL_UNSIGNED_SHORT_1_5_5_5_REV; }

  // Blue comes first if the pixels are in that order or the chip prefers it. The former allows a
  // copy without swapping channels even where the chip's default is RGBA.
  TexelFormatId rgb8() const { return bgr() || ctx->texture.bgraOrder ? TEXEL_BGRX8 : TEXEL_RGBX8; }
  TexelFormatId rgba8() const { return bgr() || ctx->texture.bgraOrder ? TEXEL_BGRA8 : TEXEL_RGBA8; }
  // These replace wider formats that the chip lacks, and use its default channel order.
  TexelFormatId plainRgb8() const { return ctx->texture.bgraOrder ? TEXEL_BGRX8 : TEXEL_RGBX8; }
  TexelFormatId plainRgba8() const { return ctx->texture.bgraOrder ? TEXEL_BGRA8 : TEXEL_RGBA8; }
  // `narrow` is the replacement on chips without wide formats.
  TexelFormatId orNarrow(TexelFormatId id, TexelFormatId narrow) const { return wide() ? id : narrow; }
  // The order of the pixels decides between the two wide formats, but has no influence on the
  // narrow one.
  TexelFormatId ordered(TexelFormatId bgrId, TexelFormatId rgbId, TexelFormatId narrow) const {
    return orNarrow(bgr() ? bgrId : rgbId, narrow);
  }
};

// For internal formats that leave the precision open. Those with a size, such as GL_RGB8, do not
// come here.
TexelFormatId chooseRGB(const FormatRequest& request) {
  return request.packed() || request.small() ? TEXEL_RGB565 : request.rgb8();
}
// The order of the tests matters: 1555 pixels keep their single alpha bit, other small ones get 4
// bits per channel, and the rest 8.
TexelFormatId chooseRGBA(const FormatRequest& request) {
  if (request.oneBitAlpha()) return TEXEL_ARGB1555;
  return request.packed() || request.small() ? TEXEL_ARGB4444 : request.rgba8();
}
// Follows the depth buffer of the drawable: 16 bits give TEXEL_Z16, and any other depth, such as
// 24, gives TEXEL_Z32.
TexelFormatId chooseDepth(const FormatRequest& request) {
  return request.ctx->entry.buffers.depth.bits == 16 ? TEXEL_Z16 : TEXEL_Z32;
}

// Lies outside the ids, which is why chooseFormat returns an int. No TexelFormatId may have this
// value.
constexpr int none = -1;

// A TexelFormatId, or none.
int chooseFormat(const FormatRequest& request, GLint internalFormat, GLenum* base) {
  // Both helpers also set *base, so each return below delivers the storage format and the base
  // format together. This one falls back to narrowId on chips without wide formats.
  const auto narrow = [&](GLenum baseFormat, TexelFormatId id, TexelFormatId narrowId) {
    *base = baseFormat;
    return request.orNarrow(id, narrowId);
  };
  // Takes the id as it is. Where that comes from request.ordered, the test for wide formats has
  // already been made there.
  const auto always = [&](GLenum baseFormat, TexelFormatId id) {
    *base = baseFormat;
    return id;
  };
  // The base format depends on the internal format alone, while the storage may also depend on the
  // pixels, the options and the chip. Sizes that have no storage of their own are mostly rounded
  // up, as GL_ALPHA4 to 8 bits and GL_ALPHA12 to 16.
  switch (internalFormat) {
    case GL_ALPHA:
    case GL_ALPHA4:
    case GL_ALPHA8:
    case GL_COMPRESSED_ALPHA:
      return always(GL_ALPHA, TEXEL_A8);
    case GL_ALPHA12:
    case GL_ALPHA16:
      return narrow(GL_ALPHA, TEXEL_A16, TEXEL_A8);
    case GL_ALPHA32F_ARB:
      return narrow(GL_ALPHA, TEXEL_A32F, TEXEL_A8);
    case GL_ALPHA16F_ARB:
      return narrow(GL_ALPHA, TEXEL_A16F, TEXEL_A8);

    // The numbers 1 to 4 are the old way to give an internal format in OpenGL, as a count of
    // components. They are handled like luminance, luminance with alpha, RGB and RGBA.
    case 1:
    case GL_LUMINANCE:
    case GL_LUMINANCE4:
    case GL_LUMINANCE8:
    case GL_COMPRESSED_LUMINANCE:
      return always(GL_LUMINANCE, TEXEL_L8);
    case GL_LUMINANCE12:
    case GL_LUMINANCE16:
      return narrow(GL_LUMINANCE, TEXEL_L16, TEXEL_L8);
    case GL_LUMINANCE32F_ARB:
      return narrow(GL_LUMINANCE, TEXEL_L32F, TEXEL_L8);
    case GL_LUMINANCE16F_ARB:
      return narrow(GL_LUMINANCE, TEXEL_L16F, TEXEL_L8);

    case 2:
    case GL_LUMINANCE_ALPHA:
    case GL_LUMINANCE4_ALPHA4:
    case GL_LUMINANCE6_ALPHA2:
    case GL_LUMINANCE8_ALPHA8:
    case GL_COMPRESSED_LUMINANCE_ALPHA:
      return always(GL_LUMINANCE_ALPHA, TEXEL_LA8);
    case GL_LUMINANCE12_ALPHA4:
    case GL_LUMINANCE12_ALPHA12:
    case GL_LUMINANCE16_ALPHA16:
      return narrow(GL_LUMINANCE_ALPHA, TEXEL_LA16, TEXEL_LA8);
    case GL_LUMINANCE_ALPHA32F_ARB:
      return narrow(GL_LUMINANCE_ALPHA, TEXEL_LA32F, TEXEL_LA8);
    case GL_LUMINANCE_ALPHA16F_ARB:
      return narrow(GL_LUMINANCE_ALPHA, TEXEL_LA16F, TEXEL_LA8);
    // Needs both the option for compression and support by the chip. Otherwise the texels are
    // stored uncompressed with the same two channels.
    case GL_COMPRESSED_LUMINANCE_ALPHA_NOLT_ZOX:
      return always(GL_LUMINANCE_ALPHA,
                    request.blocks() && request.ctx->texture.twoChannelFormat ? TEXEL_NOLT : TEXEL_LA8);

    case GL_INTENSITY:
    case GL_INTENSITY4:
    case GL_INTENSITY8:
    case GL_COMPRESSED_INTENSITY:
      return always(GL_INTENSITY, TEXEL_I8);
    case GL_INTENSITY12:
    case GL_INTENSITY16:
      return narrow(GL_INTENSITY, TEXEL_I16, TEXEL_I8);
    case GL_INTENSITY32F_ARB:
      return narrow(GL_INTENSITY, TEXEL_I32F, TEXEL_I8);
    case GL_INTENSITY16F_ARB:
      return narrow(GL_INTENSITY, TEXEL_I16F, TEXEL_I8);

    case 3:
    case GL_RGB:
      return always(GL_RGB, chooseRGB(request));
    // Stored with at least the requested bits in each channel: 3, 3, 2 or 5, 5, 5 fit into 5, 6,
    // 5.
    case GL_R3_G3_B2:
    case GL_RGB4:
    case GL_RGB5:
      return always(GL_RGB, TEXEL_RGB565);
    // The size is explicit, so a 16-bit draw buffer or packed pixels do not reduce it, unlike for
    // GL_RGB.
    case GL_RGB8:
      return always(GL_RGB, request.rgb8());
    // The storage has two bits of alpha although the base format is GL_RGB. Code that needs to
    // know whether the texture has alpha must look at the base format, not at alphaBits.
    case GL_RGB10:
      return narrow(GL_RGB, TEXEL_ARGB2101010, request.plainRgb8());
    case GL_RGB12:
    case GL_RGB16:
      return always(GL_RGB, request.ordered(TEXEL_BGRX16, TEXEL_RGBX16, request.plainRgb8()));
    case GL_BGR:
      return always(GL_RGB, TEXEL_BGRX8);
    case GL_RGB32F_ARB:
      return always(GL_RGB, request.ordered(TEXEL_BGRX32F, TEXEL_RGBX32F, request.plainRgb8()));
    case GL_RGB16F_ARB:
      return always(GL_RGB, request.ordered(TEXEL_BGRX16F, TEXEL_RGBX16F, request.plainRgb8()));
    // These names give DXT1 even if the option for compression is off, unlike the formats below.
    case GL_RGB_S3TC:
    case GL_RGB4_S3TC:
      return always(GL_RGB, TEXEL_DXT1);
    // With compression off, this is treated like plain GL_RGB, so the pixel type and the draw
    // buffer decide again.
    case GL_COMPRESSED_RGB_S3TC_DXT1_EXT:
    case GL_COMPRESSED_RGB:
      return always(GL_RGB, request.blocks() ? TEXEL_DXT1 : chooseRGB(request));

    case 4:
    case GL_RGBA:
      return always(GL_RGBA, chooseRGBA(request));
    case GL_RGBA2:
    case GL_RGBA4:
      return always(GL_RGBA, TEXEL_ARGB4444);
    case GL_RGB5_A1:
      return always(GL_RGBA, TEXEL_ARGB1555);
    case GL_RGBA8:
      return always(GL_RGBA, request.rgba8());
    case GL_RGB10_A2:
      return narrow(GL_RGBA, TEXEL_ARGB2101010, request.plainRgba8());
    case GL_RGBA12:
    case GL_RGBA16:
      return always(GL_RGBA, request.ordered(TEXEL_BGRA16, TEXEL_RGBA16, request.plainRgba8()));
    case GL_BGRA:
      return always(GL_RGBA, TEXEL_BGRA8);
    case GL_RGBA32F_ARB:
      return always(GL_RGBA, request.ordered(TEXEL_BGRA32F, TEXEL_RGBA32F, request.plainRgba8()));
    case GL_RGBA16F_ARB:
      return always(GL_RGBA, request.ordered(TEXEL_BGRA16F, TEXEL_RGBA16F, request.plainRgba8()));
    case GL_RGBA_S3TC:
      return always(GL_RGBA, TEXEL_DXT5);
    case GL_RGBA4_S3TC:
      return always(GL_RGBA, TEXEL_DXT3);
    // Shares its id with the RGB variant. __glLookupTextureFormat separates the two by the
    // internal format.
    case GL_COMPRESSED_RGBA_S3TC_DXT1_EXT:
      return always(GL_RGBA, request.blocks() ? TEXEL_DXT1 : chooseRGBA(request));
    case GL_COMPRESSED_RGBA_S3TC_DXT3_EXT:
      return always(GL_RGBA, request.blocks() ? TEXEL_DXT3 : chooseRGBA(request));
    // The general request for compression gets DXT5, which keeps more alpha bits than DXT3 or
    // DXT1.
    case GL_COMPRESSED_RGBA_S3TC_DXT5_EXT:
    case GL_COMPRESSED_RGBA:
      return always(GL_RGBA, request.blocks() ? TEXEL_DXT5 : chooseRGBA(request));

    // Without a size, 16 bits are used whatever the depth buffer has; the depth buffer counts for
    // 24 and 32 bits.
    case GL_DEPTH_COMPONENT:
    case GL_DEPTH_COMPONENT16:
      return always(GL_DEPTH_COMPONENT, TEXEL_Z16);
    case GL_DEPTH_COMPONENT24:
    case GL_DEPTH_COMPONENT32:
      return always(GL_DEPTH_COMPONENT, chooseDepth(request));
    case GL_DUDV_ZOX:
    case GL_DU8DV8_ZOX:
      return always(GL_DUDV_ZOX, TEXEL_DUDV8);
    // The red and red-green float formats have no narrow replacement, so the support for wide
    // formats is not asked for here.
    case GL_RED_FLOAT32_ZOX:
      return always(GL_RED, TEXEL_R32F);
    case GL_RED_FLOAT16_ZOX:
      return always(GL_RED, TEXEL_R16F);
    case GL_RED_GREEN_FLOAT32_ZOX:
      return always(RED_GREEN, TEXEL_RG32F);
    case GL_RED_GREEN_FLOAT16_ZOX:
      return always(RED_GREEN, TEXEL_RG16F);
    default:
      // *base is left unchanged for an unknown internal format.
      return none;
  }
}

}  // namespace

// GL_BGR and GL_BGRA are pixel formats. Only the driver itself uses them as internal formats.
bool isInternalFormat(const ContextRecord* ctx, GLint internalFormat) {
  if (internalFormat == GL_BGR || internalFormat == GL_BGRA) return false;
  // Has to come before the general test: chooseFormat accepts this format on every chip, because
  // it can fall back to TEXEL_LA8.
  if (internalFormat == GL_COMPRESSED_LUMINANCE_ALPHA_NOLT_ZOX) return ctx->texture.twoChannelFormat;
  GLenum base = 0;
  // Type, format and preference are arbitrary here, since they influence which id is chosen but
  // not whether there is one. `base` is set by the call on the left of &&, so it is valid when
  // compared. Depth formats are known to chooseFormat but are refused here.
  return chooseFormat({ctx, GL_UNSIGNED_BYTE, GL_RGBA, true}, internalFormat, &base) != none &&
         base != GL_DEPTH_COMPONENT;
}

// Returns a pointer into the constant table, which the caller must not free, or null for an
// unknown internal format. In that case *baseFormat is not written.
extern "C" const TexelFormat* __glLookupTextureFormat(ContextRecord* ctx, GLint internalFormat, GLenum type,
                                                      GLenum format, GLenum* baseFormat, int prefer32Bit) {
  // Only the low byte of prefer32Bit counts: 1 means true, but 0x100 means false.
  const int id = chooseFormat({ctx, type, format, (prefer32Bit & 0xFF) != 0}, internalFormat, baseFormat);
  if (id == none) return nullptr;
  // The id alone cannot tell the two DXT1 entries apart. The RGBA one is taken just for this
  // internal format; GL_RGB_S3TC, for example, passes 0 and gets the first entry, the RGB one.
  // Both have the same fetch procedures and differ in their storage format.
  const bool oneBit = id == TEXEL_DXT1 && internalFormat == GL_COMPRESSED_RGBA_S3TC_DXT1_EXT;
  return formatOf(TexelFormatId(id), oneBit ? GL_COMPRESSED_RGBA_S3TC_DXT1_EXT : 0);
}
