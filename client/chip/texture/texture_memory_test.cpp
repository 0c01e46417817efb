// Every texel must be where the chip reads it: textures of all formats, shapes and tilings are uploaded and read back
// as the chip model decodes their registers.
#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "client/chip/buffers/drawing_context.h"
#include "client/chip/texture/level_memory.h"
#include "client/chip/texture/sampling.h"
#include "client/chip/texture_chip_state.h"
#include "client/chip/texture_units.h"
#include "client/context/chip/hook_routines.h"
#include "platform/chip/texture.h"

namespace {

constexpr std::uint32_t textureAddress = 0x400000;

struct Shape {
  const char* what;
  int target, width, height, depth;
  bool mipmaps;
};

struct TestTexture {
  TestTexture(ContextRecord* ctx, TexelFormatId id, int texelBits, const Shape& shape) {
    format.id = id;
    format.texelBits = texelBits;
    format.blockSize = id >= TEXEL_DXT1 && id <= TEXEL_NOLT ? 4 : 0;
    object.targetIndex = shape.target;
    object.dimension = shape.target == TEXTURE_1D ? 1 : shape.target == TEXTURE_3D ? 3 : 2;
    object.faceCount = shape.target == TEXTURE_CUBE_MAP ? 7 : 1;
    object.chip = &chip;
    object.format = &format;
    object.parameters.minFilter = shape.mipmaps ? GL_NEAREST_MIPMAP_NEAREST : GL_NEAREST;
    object.parameters.magFilter = GL_NEAREST;
    object.parameters.maxLevel = 1000;
    object.parameters.maxLod = 1000;
    object.levelCount = shape.mipmaps ? 1 + __glFloorLog2(std::max({shape.width, shape.height, shape.depth})) : 1;
    for (int face = 0; face < object.faceCount; ++face) {
      object.faces[face] = levels[face];
      for (int i = 0; i < object.levelCount; ++i) fill(levels[face][i], face, i, shape);
    }
    object.levels = levels[0];
    __TavikInitTexParams(ctx, &object);
    for (int i = 0; i < object.levelCount; ++i) __TavikInitMipMap(ctx, &object, &levels[object.faceCount > 1][i]);
  }

  void fill(TextureLevel& level, int face, int index, const Shape& shape) {
    level.width = std::max(shape.width >> index, 1);
    level.height = std::max(shape.height >> index, 1);
    level.depth = std::max(shape.depth >> index, 1);
    level.depthLog2 = __glFloorLog2(std::uint32_t(level.depth));
    level.format = &format;
    level.texelBits = format.texelBits;
    level.texelBytes = level.texelBits / 8;
    level.compressed = format.compressed();
    level.upload = __TavikLoadTexture;
    level.dirty = {0, 0, 0, level.width, level.height, level.depth};
    const std::size_t texels = format.compressed() ? std::size_t((level.width + 3) / 4 * ((level.height + 3) / 4) * 16)
                                                   : std::size_t(level.width * level.height * level.depth);
    images.emplace_back(texels * std::size_t(level.texelBits) / 8);
    for (std::size_t i = 0; i < images.back().size(); ++i)
      images.back()[i] = std::uint8_t((i * 2654435761u >> 16) + unsigned(100 * index + 17 * face));
    level.image = images.back().data();
  }

  void upload(ContextRecord* ctx) {
    const auto copy = object.dimension == 3  ? __TavikCopy3DTextureToCache
                      : object.faceCount > 1 ? __TavikCopyCubeMapTextureToCache
                                             : __glZOXCopy2DTextureToCache;
    copy(ctx, &object, textureAddress, nullptr);
  }

  TexelFormat format{};
  TextureChipState chip{};
  TextureLevel levels[7][maxTextureLevels]{};
  TextureObject object{};
  std::vector<std::vector<std::uint8_t>> images;
};

struct UploadContext : DrawingContext {
  UploadContext() {
    color.windowSized = true;
    chip.writeRegister(0x16E8, 0x1FFF1FFF);  // the display driver's limit for the 2D engine
  }
};

// The texture that the chip decodes from the unit's registers.
chip::Texture readUnit(DrawingContext& context, TestTexture& texture) {
  context->texture.unit[0].current = &texture.object;
  __TavikSetupTexUnitFast(context.get(), 0);
  const RegisterShadow& shadow = context->chipContext.shadow;
  chip::PixelMaps maps;
  chip::TextureOrReason read =
      chip::readTexture({shadow[REG_TEXTURE_FILTER_0], shadow[REG_TEXTURE_FILTER_1], shadow[REG_TEXTURE_FORMAT_0],
                         shadow[REG_TEXTURE_FORMAT_1], shadow[REG_TEXTURE_FORMAT_2], shadow[REG_TEXTURE_OFFSET],
                         shadow[REG_TEXTURE_BORDER]},
                        maps);
  EXPECT_EQ(read.reason, "");
  return read.texture ? *read.texture : chip::Texture{};
}

// The first texel or block that is not where it should be.
std::string compare(const chip::Chip& chip, const chip::Texture& read, const TestTexture& texture) {
  if (int(read.levels.size()) != texture.object.levelCount) return "levels";
  const bool blocks = texture.format.compressed();
  const int unit = blocks ? 4 : 1, bytes = blocks ? texture.format.texelBits * 2 : texture.format.texelBits / 8;
  for (int face = texture.object.faceCount > 1; face < texture.object.faceCount; ++face)
    for (std::size_t n = 0; n < read.levels.size(); ++n) {
      const TextureLevel& level = texture.levels[face][n];
      const chip::Texture::Level& place = read.levels[n];
      const auto* image = static_cast<const std::uint8_t*>(level.image);
      for (int z = 0; z < level.depth; ++z)
        for (int y = 0; y < (level.height + unit - 1) / unit; ++y)
          for (int x = 0; x < (level.width + unit - 1) / unit; ++x, image += bytes) {
            const std::uint32_t slice = std::uint32_t(face ? face - 1 : z);
            const std::uint32_t address = read.address + place.offset + slice * place.slice +
                                          place.map->at(std::uint32_t(blocks ? x * bytes / 2 : x), std::uint32_t(y));
            const std::byte* there = chip.memory.at(address, std::size_t(bytes));
            if (!there || std::memcmp(there, image, std::size_t(bytes)) != 0 ||
                address + std::uint32_t(bytes) > read.address + read.size)
              return "face " + std::to_string(face) + ", level " + std::to_string(n) + ": " + std::to_string(x) + ", " +
                     std::to_string(y) + ", " + std::to_string(z);
          }
    }
  return "";
}

struct TexelKind {
  TexelFormatId id;
  int bits;
};
constexpr TexelKind kinds[] = {{TEXEL_L8, 8},        {TEXEL_RGB565, 16}, {TEXEL_BGRA8, 32}, {TEXEL_RGBA16, 64},
                               {TEXEL_RGBA32F, 128}, {TEXEL_DXT1, 4},    {TEXEL_DXT5, 8}};

TEST(TextureMemory, HoldsEveryTexelWhereTheChipReadsIt) {
  const Shape shapes[] = {{"a line", TEXTURE_1D, 128, 1, 1, true},
                          {"a square", TEXTURE_2D, 64, 64, 1, true},
                          {"wide", TEXTURE_2D, 512, 16, 1, true},
                          {"high", TEXTURE_2D, 32, 128, 1, true},
                          {"no power of two", TEXTURE_2D, 100, 37, 1, false},
                          {"a rectangle", TEXTURE_RECTANGLE, 333, 9, 1, false},
                          {"slices", TEXTURE_3D, 32, 16, 4, true},
                          {"a cube", TEXTURE_CUBE_MAP, 32, 32, 1, true}};
  UploadContext context;
  for (const bool micro : {false, true})
    for (const bool macro : {false, true})
      for (const TexelKind& kind : kinds)
        for (const Shape& shape : shapes) {
          const bool blocks = kind.id >= TEXEL_DXT1 && kind.id <= TEXEL_NOLT;
          if (blocks && shape.depth > 1) continue;
          const int faces = shape.target == TEXTURE_CUBE_MAP ? 6 : 1;
          if (faces * shape.width * shape.height * shape.depth * kind.bits / 8 > 40000) continue;  // one command buffer
          context->chipContext.options.microTiling = micro;
          context->chipContext.options.macroTiling = macro;
          SCOPED_TRACE(std::string(shape.what) + ", format " + std::to_string(kind.id) + (micro ? ", micro" : "") +
                       (macro ? ", macro" : ""));
          TestTexture texture(context.get(), kind.id, kind.bits, shape);
          const std::uint32_t size = __TavikCalcTextureSize(context.get(), &texture.object);
          std::byte* behind = context.chip.memory.at(textureAddress + size, 4096);
          std::memset(behind, 0x5A, 4096);
          texture.upload(context.get());
          context.run();
          ASSERT_EQ(compare(context.chip, readUnit(context, texture), texture), "");
          for (int i = 0; i < 4096; ++i)
            ASSERT_EQ(behind[i], std::byte{0x5A}) << "written after the end of the texture";
        }
}

TEST(TextureMemory, UpdatesOnlyTheDirtyRegion) {
  UploadContext context;
  TestTexture texture(context.get(), TEXEL_BGRA8, 32, {"", TEXTURE_3D, 16, 16, 4, false});
  texture.upload(context.get());
  context.run();
  TextureLevel& level = texture.levels[0][0];
  std::memset(level.image, 1, 16 * 16 * 4 * 4);  // everything changes here, but only a part is dirty
  level.dirty = {3, 5, 1, 7, 2, 2};
  texture.upload(context.get());
  context.run();
  const chip::Texture read = readUnit(context, texture);
  int ones = 0;
  for (std::uint32_t z = 0; z < 4; ++z)
    for (std::uint32_t y = 0; y < 16; ++y)
      for (std::uint32_t x = 0; x < 16; ++x) {
        const bool changed = x >= 3 && x < 10 && y >= 5 && y < 7 && (z == 1 || z == 2);
        std::uint32_t word = 0;
        context.chip.memory.read(textureAddress + z * read.levels[0].slice + read.levels[0].map->at(x, y), &word, 4);
        EXPECT_EQ(word == 0x01010101, changed) << x << ' ' << y << ' ' << z;
        ones += changed;
      }
  EXPECT_EQ(ones, 28);
}

TEST(Sampling, DependsOnTheTexturesParameters) {
  DrawingContext context;
  ContextRecord* ctx = context.get();
  TestTexture flat(ctx, TEXEL_BGRA8, 32, {"", TEXTURE_2D, 16, 16, 1, true});
  TextureObject& texture = flat.object;
  const auto wraps = [&] { return flat.chip.filter0 & 0x1FF; };
  __TavikUpdateMagFilter(ctx, &texture, texture.parameters.magFilter = GL_LINEAR);
  __TavikUpdateMinFilter(ctx, &texture, texture.parameters.minFilter = GL_LINEAR_MIPMAP_LINEAR);
  EXPECT_EQ(flat.chip.filter0 >> 9 & 0x3F, 2u | 2u << 2 | 2u << 4);
  __TavikUpdateSWrapMode(ctx, &texture, texture.parameters.wrapS = GL_CLAMP);
  __TavikUpdateTWrapMode(ctx, &texture, texture.parameters.wrapT = GL_CLAMP_TO_BORDER);
  EXPECT_EQ(wraps(), 4u | 6u << 3);
  // Nearest filtering must never return the border.
  __TavikUpdateMagFilter(ctx, &texture, texture.parameters.magFilter = GL_NEAREST);
  __TavikUpdateMinFilter(ctx, &texture, texture.parameters.minFilter = GL_NEAREST);
  EXPECT_EQ(wraps(), 2u | 6u << 3);
  __TavikUpdateMinFilter(ctx, &texture, texture.parameters.minFilter = GL_LINEAR);
  EXPECT_EQ(wraps(), 4u | 6u << 3);

  texture.parameters.maxLevel = 3;
  texture.parameters.clampedBaseLevel = 1;
  __TavikUpdateMipLevels(&texture);
  EXPECT_EQ(flat.chip.format0, 7u | 7u << 11 | 2u << 26);
  texture.parameters.maxLevel = 0;
  __TavikUpdateMipLevels(&texture);
  EXPECT_EQ(flat.chip.format0, 15u | 15u << 11);

  TestTexture floats(ctx, TEXEL_L32F, 32, {"", TEXTURE_2D, 16, 16, 1, true});
  __TavikUpdateMinFilter(ctx, &floats.object, GL_LINEAR_MIPMAP_LINEAR);
  EXPECT_EQ(floats.chip.filter0 >> 11 & 15, 1u | 1u << 2);

  for (const auto& [bias, code] : {std::pair{0.0f, 0}, {-0.5f, -16}, {20.0f, 510}, {-30.0f, -512}})
    EXPECT_EQ(__TavikCalcTextureLodBias(ctx, bias), code);

  // An option forces anisotropic filters.
  for (const auto& [ratio, code] : {std::pair{2.0f, 1u}, {16.0f, 4u}, {256.0f, 4u}}) {
    ctx->options.anisotropy = true;
    ctx->options.maxAnisotropy = ratio;
    __TavikUpdateMinFilter(ctx, &texture, GL_LINEAR);
    EXPECT_EQ(unpackField(FILTER_MAX_ANISOTROPY, flat.chip.filter0), code) << ratio;
  }
}

TEST(Sampling, OfTheLargestTextureWithABorder) {
  DrawingContext context;
  const TestTexture texture(context.get(), TEXEL_BGRA8, 32, {"", TEXTURE_2D, 4, 2050, 1, false});
  EXPECT_EQ(texture.chip.format0, 3u | 2047u << 11);
}

TEST(Units, PartitionTheCacheByTheirNumber) {
  DrawingContext context;
  TestTexture textures[] = {{context.get(), TEXEL_BGRA8, 32, {"", TEXTURE_2D, 16, 16, 1, false}},
                            {context.get(), TEXEL_BGRA8, 32, {"", TEXTURE_2D, 16, 16, 1, false}},
                            {context.get(), TEXEL_BGRA8, 32, {"", TEXTURE_2D, 16, 16, 1, false}}};
  const auto parts = [&](int a, int b, int c, std::uint8_t hint) {
    const int which[] = {a, b, c};
    for (int unit = 0; unit < 3; ++unit) {
      context->texture.unit[2 * unit].current = &textures[which[unit]].object;
      __TavikSetupTexUnitFast(context.get(), 2 * unit);
    }
    __TavikPartitionTexCache(context.get(), hint);
    std::vector<std::uint32_t> codes;
    for (std::uint32_t unit : {0, 2, 4})
      codes.push_back(unpackField(TEXELS_CACHE_PART, context->chipContext.shadow[REG_TEXTURE_FORMAT_1 + 4 * unit]));
    return codes;
  };
  EXPECT_EQ(parts(0, 1, 2, 0), (std::vector<std::uint32_t>{2, 3, 0}));
  EXPECT_EQ(parts(0, 1, 0, 0), (std::vector<std::uint32_t>{2, 6, 7}));
  EXPECT_EQ(parts(0, 1, 2, 1), (std::vector<std::uint32_t>{2, 6, 7}));
}

}  // namespace
