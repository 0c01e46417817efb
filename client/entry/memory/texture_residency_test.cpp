#include <bit>
#include <cmath>
#include <utility>

#include "client/context/entry/locks.h"
#include "client/context/texture/texel_format.h"
#include "client/dispatch/gl_routines.h"
#include "client/entry/memory/pending_textures.h"
#include "client/entry/memory/texture_limits.h"
#include "client/entry/screens/fake_screen.h"

namespace {

constexpr TexelFormat rgba8{
    .id = TEXEL_RGBA8, .redBits = 8, .greenBits = 8, .blueBits = 8, .alphaBits = 8, .texelBits = 32};
std::vector<TexelBox> uploads;

struct Textures : FakeScreen {
  void SetUp() override {
    FakeScreen::SetUp();
    __glZOXInitTextureManager(ctx.get());
    ctx->chip.copy2DToCache = __glZOXCopy2DTextureToCache;
    ctx->chip.calcTextureSize = [](ContextRecord*, TextureObject* texture) {
      return static_cast<std::uint32_t>(texture->levels[0].width * texture->levels[0].height * 4);
    };
    uploads.clear();
  }
  // Each level is dirty as a whole, as after glTexImage.
  TextureObject* create(int target, int width, int height, int levels = 1) {
    TextureObject* texture = ctx->texture.manager.create(ctx.get(), 1, target);
    texture->parameters.minFilter = levels > 1 ? GL_NEAREST_MIPMAP_NEAREST : GL_NEAREST;
    texture->levelCount = levels;
    for (int face = 0; face < texture->faceCount; face++)
      for (int i = 0; i < levels; i++) {
        TextureLevel& level = texture->faces[face][i];
        level.width = width >> i;
        level.height = height >> i;
        level.widthLog2 = std::bit_width(static_cast<unsigned>(level.width)) - 1;
        level.heightLog2 = std::bit_width(static_cast<unsigned>(level.height)) - 1;
        level.format = &rgba8;
        level.texelBits = 32;
        level.dirty = {0, 0, 0, level.width, level.height, 1};
        level.upload = [](ContextRecord*, TextureObject*, TextureLevel*, int index, int x, int y, int w, int h) {
          uploads.push_back({x, y, index, w, h, 1});
          return 1;
        };
      }
    return texture;
  }
  void free(TextureObject* texture) {
    texture->refCount = 0;
    ctx->texture.manager.free(ctx.get(), texture);
  }
  int make(TextureObject* texture) { return ctx->texture.manager.makeResident(ctx.get(), texture); }
  void change(TextureObject* texture, int x, int y, int width, int height) {
    ctx->texture.manager.updateRegion(ctx.get(), texture, 0, 0, x, y, 0, width, height, 1);
  }
};

TEST_F(Textures, UploadOnlyWhatHasChanged) {
  TextureObject* texture = create(TEXTURE_2D, 64, 32, 3);
  ASSERT_TRUE(make(texture));
  ASSERT_EQ(uploads.size(), 3u);
  EXPECT_EQ(uploads[2].width, 16);
  EXPECT_EQ(texture->levels[1].chipAddress - texture->levels[0].chipAddress, 64u * 32 * 4);
  uploads.clear();
  EXPECT_TRUE(make(texture));
  EXPECT_TRUE(uploads.empty());

  change(texture, 0, 0, 8, 8);
  change(texture, 16, 16, 8, 8);
  EXPECT_TRUE(make(texture));
  EXPECT_EQ(uploads[0].width, 24);
  EXPECT_EQ(uploads[0].height, 24);
  EXPECT_EQ(uploads[1].width, 0);
  EXPECT_EQ(texture->surface->residency, std::uint32_t{TEXTURE_CURRENT});

  texture->parameters.maxLevel = 1000;
  texture->levelCount = 5;  // more than the copy holds
  __glZOXLazyMipmapRemoval(ctx.get(), texture);
  EXPECT_EQ(texture->surface, nullptr);
  EXPECT_TRUE(sizes.empty());
  texture->refCount = 1;
  ctx->texture.manager.free(ctx.get(), texture);
  EXPECT_TRUE(texture->levels) << "there is still a reference";
  free(texture);
}

// Like glyphs that are cached in a texture.
TEST_F(Textures, UploadDistantChangesSeparately) {
  TextureObject* texture = create(TEXTURE_2D, 1024, 1024);
  ASSERT_TRUE(make(texture));
  uploads.clear();
  for (const int place : {0, 1000, 500}) change(texture, place, place, 8, 8);
  EXPECT_TRUE(make(texture));
  ASSERT_EQ(uploads.size(), 3u);
  for (const TexelBox& box : uploads) EXPECT_EQ(box.width * box.height, 64);
  free(texture);
}

TEST_F(Textures, NeedSoftwareForLodLimitsThatTheChipLacks) {
  const struct {
    float minimum, maximum;
    bool mipmaps, limited;
  } cases[] = {{-1000, 1000, true, false}, {0, 2, true, false},     {0, 6, true, false},
               {0, 1.5f, true, true},      {0, 1.5f, false, false}, {0, 0.5f, false, true},
               {0.5f, 6, true, true},      {0, 20.5f, true, false}, {std::nanf(""), 6, true, true}};
  for (const auto& [minimum, maximum, mipmaps, limited] : cases) {
    TextureObject* texture = create(TEXTURE_2D, 64, 64, mipmaps ? 7 : 1);
    texture->parameters.maxLevel = 1000;
    texture->parameters.minLod = minimum;
    texture->parameters.maxLod = maximum;
    EXPECT_EQ(limitsLevels(texture), limited) << minimum << ' ' << maximum << ' ' << mipmaps;
    free(texture);
  }
}

// An upload releases the lock after each large mipmap level. Another thread may then choose a filter that needs levels
// for which there is no memory yet.
TEST_F(Textures, ReleaseTheLockBetweenUploadedLevels) {
  static int turns;
  static TextureObject* texture;
  ctx->misc.sharing.share();
  ctx->misc.makeCurrentFlags |= CONTEXT_MADE_CURRENT;
  ctx->misc.enables.textureUnitsInUse = ctx->limits.textureImageUnits = 1;
  ctx->exports.windowSizeUpdate = [](ContextRecord*) {
    texture->parameters.minFilter = GL_NEAREST_MIPMAP_NEAREST;
    return ++turns;
  };
  for (const GLenum filter : {GL_NEAREST_MIPMAP_NEAREST, GL_NEAREST}) {
    turns = 0;
    texture = create(TEXTURE_2D, 1024, 512, 3);
    for (int i = 0; i < 3; i++) {
      TextureLevel& level = texture->levels[i];
      level.innerWidth = level.width, level.innerHeight = level.height, level.innerDepth = level.depth = 1;
      level.imageSize = static_cast<std::size_t>(level.width * level.height * 4);
      level.image = tnxx11Malloc(level.imageSize);
      level.upload = [](ContextRecord* c, TextureObject*, TextureLevel*, int index, int, int, int width, int) {
        if (!width) return 1;
        EXPECT_EQ(index, turns);
        c->imports.node->drawableChanged = true;  // which is seen as soon as the lock is taken again
        return 1;
      };
    }
    texture->parameters.maxLevel = 2;
    texture->parameters.minFilter = filter;
    ctx->texture.unit[0].bound[TEXTURE_2D] = ctx->texture.unit[0].current = texture;
    {
      const HardwareLockGuard lock(ctx.get());
      finishPendingTextures(ctx.get());
    }
    EXPECT_EQ(turns, filter == GL_NEAREST ? 1 : 3);
    EXPECT_EQ(texture->surface->residency, std::uint32_t{filter == GL_NEAREST ? TEXTURE_DIRTY : TEXTURE_CURRENT});
    ctx->texture.unit[0] = {};
    free(texture);
  }
}

TEST_F(Textures, AreEvictedAndUploadedAgain) {
  TextureObject *first = create(TEXTURE_2D, 2048, 1024), *second = create(TEXTURE_2D, 2048, 1024),
                *third = create(TEXTURE_2D, 2048, 1024);
  for (TextureObject* texture : {first, second, third}) {
    EXPECT_TRUE(make(texture));
    // Unbound again; the chip is done with it.
    texture->surface->state -= surfaceLock;
  }
  EXPECT_EQ(first->surface->residency, std::uint32_t{TEXTURE_NOT_RESIDENT});
  uploads.clear();
  EXPECT_TRUE(make(first));
  EXPECT_EQ(uploads.size(), 1u);
  for (TextureObject* texture : {first, second, third}) free(texture);
  EXPECT_TRUE(sizes.empty());
}

TEST_F(Textures, OfNonPowerOfTwoSizesMayNeedSoftware) {
  const struct {
    int target, width, height;
    GLenum wrap;
    int software;
  } cases[] = {{TEXTURE_2D, 100, 64, GL_CLAMP_TO_EDGE, 0}, {TEXTURE_2D, 100, 64, GL_REPEAT, 1},
               {TEXTURE_2D, 128, 64, GL_REPEAT, 0},        {TEXTURE_1D, 100, 1, GL_REPEAT, 1},
               {TEXTURE_CUBE_MAP, 48, 48, GL_CLAMP, 1},    {TEXTURE_RECTANGLE, 99, 7, GL_CLAMP, 0}};
  for (const auto& [target, width, height, wrap, software] : cases) {
    TextureObject* texture = create(target, width, height);
    texture->parameters.wrapS = texture->parameters.wrapT = wrap;
    EXPECT_EQ(__glZOXPuntNPOTtextureToSW(ctx.get(), texture), software) << width << ' ' << height;
    free(texture);
  }
}

TEST_F(Textures, StayResidentWhileMapped) {
  TextureObject* texture = create(TEXTURE_3D, 16, 16, 2);
  ctx->chip.copy3DToCache = __glZOXCopy2DTextureToCache;
  ctx->texture.unit[0].bound[TEXTURE_3D] = texture;
  for (int i = 0; i < 2; i++) {
    texture->levels[i].depth = 1;
    texture->levels[i].image = tnxx11Malloc(16 * 16 * 4);
  }
  const auto map = [this](int level) {
    void* address = this;
    __glim_MapTexture3DZOX(level, &address);
    return address;
  };
  EXPECT_EQ(map(12), nullptr);
  EXPECT_EQ(std::exchange(ctx->misc.error, 0), GLenum{GL_INVALID_VALUE});
  EXPECT_EQ(map(2), nullptr);
  EXPECT_EQ(std::exchange(ctx->misc.error, 0), GLenum{GL_INVALID_OPERATION});
  const auto* first = static_cast<std::uint8_t*>(map(0));
  ASSERT_TRUE(first);
  EXPECT_EQ(static_cast<std::uint8_t*>(map(1)) - first, 16 * 16 * 4);
  const int locks = tnxX11SurfaceLockCount(texture->surface);
  for (int i = 0; i < 3; i++) __glim_UnmapTexture3DZOX(0);
  EXPECT_EQ(tnxX11SurfaceLockCount(texture->surface), locks - 2);
  free(texture);
}

}  // namespace
