// Converts and compresses texels in private memory without the lock, so that other contexts are not blocked.
#pragma once

#include <utility>

#include "client/context/context.h"
#include "client/context/entry/lock_pause.h"
#include "client/context/texture/newest_texels.h"
#include "client/texture/image_checks.h"

// LockPause in the middle of a change of this texture, which other contexts may change during the pause. At the end,
// `levels` is restored, and system memory is brought up to date again.
class ChangePause {
 public:
  ChangePause(ContextRecord* ctx, TextureObject* texture)
      : end_{ctx, texture, std::exchange(texture->levels, texture->faces[firstFace(texture)])}, pause_(ctx) {}

 private:
  struct End {
    ~End() {
      texture->levels = levels;
      readBackTexture(ctx, texture);
    }
    ContextRecord* ctx;
    TextureObject* texture;
    TextureLevel* levels;
  };
  End end_;  // destroyed after the pause
  LockPause pause_;
};

constexpr std::size_t minUnlockedBytes = 16384;  // bytes; smaller images are converted without a pause

// Private copy of the texture object. One of its levels has its own memory.
struct PrivateLevel {
  PrivateLevel(ContextRecord* ctx, const TextureObject* texture, int index, std::size_t bytes);
  ~PrivateLevel();
  PrivateLevel(const PrivateLevel&) = delete;
  PrivateLevel& operator=(const PrivateLevel&) = delete;
  explicit operator bool() const { return level().image; }
  TextureLevel& level() const { return copy.levels[index]; }
  void cropTo(const TexelRegion& region);

  ContextRecord* ctx;
  int index;
  TextureObject copy;
  TextureLevel levels[maxTextureLevels];
};

// Swaps the images of `level` and `filled`, unless another context has replaced the level since `before`. The caller
// frees the images that `filled` has afterwards.
void swapFilledImages(TextureLevel& level, const TextureLevel& before, TextureLevel& filled);

// Calls fill(texture), which writes all texels of a new level. For large levels of shared textures, it writes to
// private memory during a pause.
template <class Fill>
void fillUnlocked(ContextRecord* ctx, TextureObject* texture, int index, Fill fill) {
  const TextureLevel before = texture->levels[index];
  if (!ctx->misc.sharing || !before.image || before.imageSize < minUnlockedBytes) return fill(texture);
  PrivateLevel aside(ctx, texture, index, before.imageSize);
  if (before.savedImage) aside.level().savedImage = ctx->imports.malloc(before.savedImageSize);
  if (!aside || !aside.level().savedImage != !before.savedImage) return fill(texture);
  {
    const ChangePause pause(ctx, texture);
    fill(&aside.copy);
  }
  texture->compression = aside.copy.compression;
  swapFilledImages(texture->levels[index], before, aside.level());
}
