// Texels are converted and compressed aside, in memory that no other context knows, so that none has to wait.
#pragma once

#include <utility>

#include "client/context/context.h"
#include "client/context/entry/lock_pause.h"
#include "client/context/texture/newest_texels.h"
#include "client/texture/image_checks.h"

// LockPause in the middle of a change of this texture. Other contexts may change it meanwhile: after it, system memory
// has the newest texels again, and `levels` are those of the same face.
class ChangePause {
 public:
  ChangePause(ContextRecord* ctx, TextureObject* texture)
      : end_{ctx, texture, std::exchange(texture->levels, texture->faces[firstFace(texture)])}, pause_(ctx) {}

 private:
  struct End {
    ~End() {
      texture->levels = levels;
      bringHome(ctx, texture);
    }
    ContextRecord* ctx;
    TextureObject* texture;
    TextureLevel* levels;
  };
  End end_;  // after the pause
  LockPause pause_;
};

constexpr std::size_t quicklyDone = 16384;  // bytes; with so few, no thread waits long

// A description of the texture, for one thread; its level has memory of its own.
struct AsideLevel {
  AsideLevel(ContextRecord* ctx, const TextureObject* texture, int index, std::size_t bytes);
  ~AsideLevel();
  AsideLevel(const AsideLevel&) = delete;
  AsideLevel& operator=(const AsideLevel&) = delete;
  explicit operator bool() const { return level().image; }
  TextureLevel& level() const { return copy.levels[index]; }
  void cutTo(const TexelRegion& region);

  ContextRecord* ctx;
  int index;
  TextureObject copy;
  TextureLevel levels[maxTextureLevels];
};

// Texels that were filled aside take the place of the level's, unless another context has made something else of that
// meanwhile. What `filled` has afterwards is the caller's to free.
void takeOver(TextureLevel& level, const TextureLevel& before, TextureLevel& filled);

// fill(texture) writes the whole of a new level.
template <class Fill>
void fillAside(ContextRecord* ctx, TextureObject* texture, int index, Fill fill) {
  const TextureLevel before = texture->levels[index];
  if (!ctx->misc.sharing || !before.image || before.imageSize < quicklyDone) return fill(texture);
  AsideLevel aside(ctx, texture, index, before.imageSize);
  if (before.savedImage) aside.level().savedImage = ctx->imports.malloc(before.savedImageSize);
  if (!aside || !aside.level().savedImage != !before.savedImage) return fill(texture);
  {
    const ChangePause pause(ctx, texture);
    fill(&aside.copy);
  }
  texture->compression = aside.copy.compression;
  takeOver(texture->levels[index], before, aside.level());
}
