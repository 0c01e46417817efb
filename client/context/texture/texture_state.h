// Texture units and the textures that they use.
#pragma once

#include "client/context/entry/texture_memory.h"
#include "client/context/texture/texture_object.h"

struct TextureUnitBinding {
  TextureObject*
      bound[textureTargetCount];  // never null once the textures are set up: a default object stands for none
  TextureObject* current;         // the one that the unit samples; null without a complete texture
};

struct TextureState {
  TextureUnitBinding unit[textureUnitSlots];
  TextureObject* defaults[textureTargetCount];
  NameArray* names;
  NameArray* pbufferNames;  // of the objects that stand for pbuffers; one for the process
  TextureManager manager;
  bool deletedElsewhere;  // another context has deleted textures, which may still be bound here
  bool resident;          // every texture in use is where the chip can read it
  bool floatTextures;
  bool twoChannelFormat;        // the chip has the two-channel compressed format
  bool bgraOrder, wideFormats;  // of uncompressed texels: blue first; more than 8 bits to a channel
  std::uint32_t chipStateSize;  // the chip's part of each texture object
  void* compareBuffer;          // of the content analysis; null until it is needed
};
