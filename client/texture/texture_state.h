// Texture units and the textures that they use.
#pragma once

#include "client/texture/texture_object.h"

struct TextureUnitBinding {
  TextureObject*
      bound[textureTargetCount];  // never null once the textures are set up: a default object stands for none
  TextureObject* current;         // the one that the unit samples; null without a complete texture
  bool enabled;                   // there is one
};

// Where a texture lives is the texture manager's business.
struct TextureManagerProcs {
  TextureObject* (*create)(ContextRecord* ctx, GLuint name, int targetIndex);
  void (*free)(ContextRecord* ctx, TextureObject* texture);
  int (*makeResident)(ContextRecord* ctx, TextureObject* texture);
  int (*removeResident)(ContextRecord* ctx, TextureObject* texture);
  int (*checkConsistency)(ContextRecord* ctx, TextureObject* texture);
  int (*updateRegion)(ContextRecord* ctx, TextureObject* texture, int level, int face, int x, int y, int z, int width,
                      int height, int depth);
};

struct TextureState {
  TextureUnitBinding unit[textureUnitSlots];
  TextureObject* defaults[textureTargetCount];
  NameArray* names;
  TextureManagerProcs manager;
  bool resident;  // every texture in use is where the chip can read it
  bool floatTextures;
  bool twoChannelFormat;        // the chip has the two-channel compressed format
  std::uint32_t chipStateSize;  // the chip's part of each texture object
};
