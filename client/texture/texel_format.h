// How the texels of a level lie in system memory.
#pragma once

#include "client/texture/texture_object.h"

struct TexelFormat {
  std::int32_t id;
  std::int32_t blockSize;  // 4: compressed, in blocks of 4 by 4
  std::int32_t redBits, greenBits, blueBits, alphaBits, luminanceBits, intensityBits, depthBits;
  std::int32_t texelBits;  // stored
  GLenum storageFormat, storageType;
  void (*averageColor)(ContextRecord* ctx, TextureLevel* level);  // may be null
  TexelFetchProc fetch2D, fetch2DBorder, fetch3D, fetch3DBorder;

  bool compressed() const { return blockSize != 0; }
};
