// Uploads texels to chip memory, in several ways.
#pragma once

#include "client/chip/texture/level_memory.h"

// A rectangle of a level, and the level itself, in pixels that every upload routine supports: blocks and large texels
// are divided into smaller pixels.
struct LevelUpload {
  const std::uint8_t* image;  // the level in system memory
  int x, y, width, height;
  int levelHeight;
  std::uint32_t pixelBytes;
  std::uint32_t sourcePitch, pitch;  // bytes
  std::uint32_t tiling;              // low bits of the level's address register
  bool followsWindow;                // a polygon pattern, which submission shifts to the window's position
  std::uint32_t rowBytes() const { return std::uint32_t(width) * pixelBytes; }
  const std::uint8_t* row(int i) const {
    return image + std::size_t(y + i) * sourcePitch + std::size_t(x) * pixelBytes;
  }
};

// Uploads a slice of the texture within the current command buffer, whose submission shifts it to the window's position
// at that time. False: no command space.
bool uploadWindowPattern(ContextRecord* ctx, TextureObject* texture, int slice);

extern "C" {
// 1: uploaded; 0: no command space.
int __TavikLoadTextureHostBlt(ContextRecord* ctx, TextureObject* texture, TextureLevel* level,
                              const LevelUpload* upload);
int __TavikLoadTextureDirect(ContextRecord* ctx, TextureObject* texture, TextureLevel* level,
                             const LevelUpload* upload);
int __TavikLoadTextureStaged(ContextRecord* ctx, TextureObject* texture, TextureLevel* level,
                             const LevelUpload* upload);
}
