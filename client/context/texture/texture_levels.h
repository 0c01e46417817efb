// Levels of a texture: their memory, and the changes from compressed to plain that one image can force upon the others.
// All of them work on the face that is current in the texture.
#pragma once

#include "client/context/context.h"
#include "client/context/texture/texel_format.h"

inline void forgetCompleteness(TextureObject* texture) { texture->baseComplete = texture->mipmapComplete = false; }

constexpr bool isDepthFormat(GLenum internalFormat) {
  return internalFormat == GL_DEPTH_COMPONENT ||
         (internalFormat >= GL_DEPTH_COMPONENT16 && internalFormat <= GL_DEPTH_COMPONENT32);
}

// What to store instead when an image cannot be cut into blocks; other formats stay as they are.
GLint uncompressedFormat(GLint internalFormat);

// The chip's blocks have 4 by 4 texels, and its levels powers of two or whole blocks.
constexpr bool isCompressible(int width, int height, int border) {
  const auto fits = [](int size) { return size % 4 == 0 || (size & (size - 1)) == 0; };
  return !border && fits(width) && fits(height);
}

// Bytes of whole blocks.
constexpr std::size_t blocksSize(int width, int height, bool alpha) {
  return std::size_t(width + 3) / 4 * (std::size_t(height + 3) / 4) * (alpha ? 16 : 8);
}

// Gives a texture that the driver compressed unasked its images back as they came.
void restoreUncompressed(ContextRecord* ctx, TextureObject* texture);

// Turns all levels but one, or all for noLevel, into plain ones of the given format. False, with GL's error: no memory.
constexpr int noLevel = -1;
bool decompressLevels(ContextRecord* ctx, TextureObject* texture, int except, GLint internalFormat);

inline void makeFaceCurrent(TextureObject* texture, int face) { texture->levels = texture->faces[face]; }

// Copies packed pixels into a level as they are: no pixel transfer.
void fillLevel(ContextRecord* ctx, TextureObject* texture, int level, GLenum format, GLenum type, const void* pixels);
