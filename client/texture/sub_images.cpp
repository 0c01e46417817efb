// glTexSubImage: texels within a level that is there already.
#include <utility>

#include "client/dispatch/gl_routines.h"
#include "client/entry/device.h"
#include "client/entry/managed_surface.h"
#include "client/state/setter.h"
#include "client/state/shared_objects.h"
#include "client/texture/compressed_images.h"
#include "client/texture/compressor.h"
#include "client/texture/image_steps.h"
#include "client/texture/texel_copies.h"
#include "client/texture/texture_levels.h"
#include "client/texture/texture_marks.h"

namespace {

struct SubImage {
  GLenum target;
  int level;
  TexelRegion region;
  GLenum format, type;
  const void* pixels;
  int dimension;
  bool packed;  // from a display list

  ImageCall call() const {
    return {target, level, 0, region.width, region.height, region.depth, 0, format, type, dimension};
  }
};

void copyPixels(ContextRecord* ctx, TextureObject* texture, const SubImage& image) {
  const int border = texture->levels[image.level].border;
  PixelSpanInfo info{};
  __glInitTexSourceUnpack(ctx, &info, image.region.width, image.region.height, image.region.depth, image.format,
                          image.type, image.pixels, image.packed);
  __glInitTexImageStore(ctx, &info, texture, image.level);
  moveDestination(&info, texture, image.level, image.region.x + border, image.region.y + border,
                  image.region.z + border);
  __glCopyTexImage(ctx, &info, texture, image.level);
}

// Compressed on its own, then put among the other blocks.
void copyCompressed(ContextRecord* ctx, TextureObject* texture, const SubImage& image) {
  const TexelRegion& region = image.region;
  const TexelFormat* format = texture->format;
  void* blocks = ctx->imports.malloc(blocksSize(region.width, region.height, format->alphaBits));
  if (!blocks) return __glSetError(GL_OUT_OF_MEMORY);
  __glTextureUnpackAndCompress(ctx, texture, image.level, region.width, region.height, 1,
                               static_cast<GLint>(format->storageFormat), image.format, image.type, image.pixels,
                               blocks, 0, image.packed ? PixelSource::list : PixelSource::application);
  copyBlocks(texture, image.level, region, blocks);
  ctx->imports.free(blocks);
}

void subImage(ContextRecord* ctx, SubImage image) {
  preparePixelTransfer(ctx);
  TextureObject* texture = checkSubImage(ctx, image.call());
  if (!texture) return;
  const int face = faceOf(image.target);
  TexelRegion stored = image.region;  // a convolution leaves less
  shrinkByConvolution(ctx, image.dimension, image.format, stored);
  if (const GLenum error = checkRegion(texture->faces[face][image.level], image.dimension, stored))
    return __glSetError(error);
  if (!stored.width || !stored.height || !stored.depth || !image.pixels) return;

  texture = beginChange(ctx, texture, face);
  restoreUncompressed(ctx, texture);
  if (isCompressed(texture)) {
    if (const GLenum error = checkBlocks(texture->levels[image.level], stored)) return __glSetError(error);
    copyCompressed(ctx, texture, image);
  } else {
    copyPixels(ctx, texture, image);
  }
  texture->levels[image.level].averageColorValid = false;
  endRegion(ctx, texture, image.level, face, stored);
}

void immediate(const SubImage& image) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  const SharedObjects shared(ctx);
  subImage(ctx, image);
}

void listed(ContextRecord* ctx, const SubImage& image) {
  if (ctx->dirty.inBeginEnd) return __glSetError(GL_INVALID_OPERATION);
  subImage(ctx, image);
}

}  // namespace

extern "C" {

void __glim_TexSubImage1D(GLenum target, GLint level, GLint xoffset, GLsizei width, GLenum format, GLenum type,
                          const void* pixels) {
  immediate({target, level, {xoffset, 0, 0, width, 1, 1}, format, type, pixels, 1, false});
}
void __glim_TexSubImage2D(GLenum target, GLint level, GLint xoffset, GLint yoffset, GLsizei width, GLsizei height,
                          GLenum format, GLenum type, const void* pixels) {
  immediate({target, level, {xoffset, yoffset, 0, width, height, 1}, format, type, pixels, 2, false});
}
void __glim_TexSubImage3D(GLenum target, GLint level, GLint xoffset, GLint yoffset, GLint zoffset, GLsizei width,
                          GLsizei height, GLsizei depth, GLenum format, GLenum type, const void* pixels) {
  immediate({target, level, {xoffset, yoffset, zoffset, width, height, depth}, format, type, pixels, 3, false});
}

void __gllei_TexSubImage1D(ContextRecord* ctx, GLenum target, GLint level, GLint xoffset, GLsizei width, GLenum format,
                           GLenum type, const void* pixels) {
  listed(ctx, {target, level, {xoffset, 0, 0, width, 1, 1}, format, type, pixels, 1, true});
}
void __gllei_TexSubImage2D(ContextRecord* ctx, GLenum target, GLint level, GLint xoffset, GLint yoffset, GLsizei width,
                           GLsizei height, GLenum format, GLenum type, const void* pixels) {
  listed(ctx, {target, level, {xoffset, yoffset, 0, width, height, 1}, format, type, pixels, 2, true});
}
void __gllei_TexSubImage3D(ContextRecord* ctx, GLenum target, GLint level, GLint xoffset, GLint yoffset, GLint zoffset,
                           GLsizei width, GLsizei height, GLsizei depth, GLenum format, GLenum type,
                           const void* pixels) {
  listed(ctx, {target, level, {xoffset, yoffset, zoffset, width, height, depth}, format, type, pixels, 3, true});
}

}  // extern "C"
