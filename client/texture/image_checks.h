// What all calls that give a texture pixels refuse, in one order.
#pragma once

#include "client/context/context.h"
#include "client/context/texture/texture_targets.h"

struct ImageCall {
  GLenum target;
  int level;
  GLint internalFormat;  // of whole images
  int width, height, depth, border;
  GLenum format, type;
  int dimension;
};

// Of those that applications may name.
constexpr bool isColorFormatOfGL(GLenum format) {
  return (format >= GL_RED && format <= GL_LUMINANCE_ALPHA) || format == GL_ABGR_EXT || format == GL_BGR ||
         format == GL_BGRA;
}

// What texels can be given in; blocks are compressed already.
bool isImageFormat(GLenum format);
bool isBlockFormat(const ContextRecord* ctx, GLenum format);

// GL's error, or 0.
GLenum checkPixelType(GLenum format, GLenum type);
GLenum checkImageFormat(GLenum format, GLint internalFormat);

// Always false for proxies: for them a size that is too large is no error, but an answer in the proxy's state.
bool exceedsLimits(const ContextRecord* ctx, const ImageCall& call);

// The bound texture that a whole image is for, or null after GL's error.
TextureObject* checkImage(ContextRecord* ctx, const ImageCall& call);

// The same for a part of an image; its place and size are checked by checkRegion.
TextureObject* checkSubImage(ContextRecord* ctx, const ImageCall& call);

struct TexelRegion {
  int x, y, z, width, height, depth;
};

// Does the level have all of the region? Dimensions that the texture lacks are not looked at.
GLenum checkRegion(const TextureLevel& level, int dimension, const TexelRegion& region);

constexpr bool isRectangleTarget(GLenum target) {
  return target == GL_TEXTURE_RECTANGLE_ARB || target == GL_PROXY_TEXTURE_RECTANGLE_ARB;
}
