// Executes recorded commands with images. These were unpacked when the list was compiled, so they are read without
// gaps, whatever glPixelStore says now.
#include <bit>
#include <cstring>

#include "client/context/state/setter.h"
#include "client/context/vertex/evaluator.h"
#include "client/dlist/execute.h"
#include "client/dlist/image_packing.h"
#include "client/texture/listed_images.h"

namespace {

class PackedImages {
 public:
  explicit PackedImages(ContextRecord* ctx) : modes_(ctx->pixel.unpack), saved_(modes_) {
    modes_ = {};
    modes_.alignment = 1;
  }
  ~PackedImages() { modes_ = saved_; }

 private:
  PixelStoreModes& modes_;
  const PixelStoreModes saved_;
};

// Reads the fields before an image.
class Fields {
 public:
  explicit Fields(const std::uint8_t* payload) : at_(payload) {}
  GLint integer() {
    GLint value;
    std::memcpy(&value, at_, sizeof value);
    at_ += sizeof value;
    return value;
  }
  GLenum name() { return static_cast<GLenum>(integer()); }
  GLfloat number() { return std::bit_cast<GLfloat>(integer()); }
  const void* image() const { return at_; }
  // glTexImage also records whether there is an image.
  const void* imageUnlessNone() { return integer() ? nullptr : at_; }

 private:
  const std::uint8_t* at_;
};

}  // namespace

#define REPLAY(name) void __glle_##name(ContextRecord* ctx, const std::uint8_t* payload, std::uint32_t)

extern "C" {

REPLAY(Bitmap) {
  const PackedImages packed(ctx);
  Fields f(payload);
  const GLsizei width = f.integer(), height = f.integer();
  const GLfloat x = f.number(), y = f.number(), dx = f.number(), dy = f.number();
  ctx->dispatch.immediateDispatch.Bitmap(width, height, x, y, dx, dy, static_cast<const GLubyte*>(f.image()));
}

REPLAY(PolygonStipple) {
  const PackedImages packed(ctx);
  ctx->dispatch.immediateDispatch.PolygonStipple(payload);
}

REPLAY(TexImage1D) {
  const PackedImages packed(ctx);
  Fields f(payload);
  const GLenum target = f.name();
  const GLint level = f.integer(), internalFormat = f.integer(), width = f.integer(), border = f.integer();
  const GLenum format = f.name(), type = f.name();
  const void* const image = f.imageUnlessNone();
  __gllei_TexImage1D(ctx, target, level, internalFormat, width, border, format, type, image);
}

REPLAY(TexImage2D) {
  const PackedImages packed(ctx);
  Fields f(payload);
  const GLenum target = f.name();
  const GLint level = f.integer(), internalFormat = f.integer(), width = f.integer(), height = f.integer(),
              border = f.integer();
  const GLenum format = f.name(), type = f.name();
  const void* const image = f.imageUnlessNone();
  __gllei_TexImage2D(ctx, target, level, internalFormat, width, height, border, format, type, image);
}

REPLAY(TexImage3D) {
  const PackedImages packed(ctx);
  Fields f(payload);
  const GLenum target = f.name();
  const GLint level = f.integer(), internalFormat = f.integer(), width = f.integer(), height = f.integer(),
              depth = f.integer(), border = f.integer();
  const GLenum format = f.name(), type = f.name();
  const void* const image = f.imageUnlessNone();
  __gllei_TexImage3DEXT(ctx, target, level, internalFormat, width, height, depth, border, format, type, image);
}

REPLAY(TexSubImage1D) {
  const PackedImages packed(ctx);
  Fields f(payload);
  const GLenum target = f.name();
  const GLint level = f.integer(), x = f.integer(), width = f.integer();
  const GLenum format = f.name(), type = f.name();
  __gllei_TexSubImage1D(ctx, target, level, x, width, format, type, f.image());
}

REPLAY(TexSubImage2D) {
  const PackedImages packed(ctx);
  Fields f(payload);
  const GLenum target = f.name();
  const GLint level = f.integer(), x = f.integer(), y = f.integer(), width = f.integer(), height = f.integer();
  const GLenum format = f.name(), type = f.name();
  __gllei_TexSubImage2D(ctx, target, level, x, y, width, height, format, type, f.image());
}

REPLAY(TexSubImage3D) {
  const PackedImages packed(ctx);
  Fields f(payload);
  const GLenum target = f.name();
  const GLint level = f.integer(), x = f.integer(), y = f.integer(), z = f.integer(), width = f.integer(),
              height = f.integer(), depth = f.integer();
  const GLenum format = f.name(), type = f.name();
  __gllei_TexSubImage3D(ctx, target, level, x, y, z, width, height, depth, format, type, f.image());
}

REPLAY(DrawPixels) {
  if (ctx->dirty.inBeginEnd) return __glSetError(GL_INVALID_OPERATION);
  const PackedImages packed(ctx);
  Fields f(payload);
  const GLsizei width = f.integer(), height = f.integer();
  const GLenum format = f.name(), type = f.name();
  ctx->dispatch.immediateDispatch.DrawPixels(width, height, format, type, f.image());
}

REPLAY(ColorTable) {
  const PackedImages packed(ctx);
  Fields f(payload);
  const GLenum target = f.name(), internalFormat = f.name();
  const GLsizei width = f.integer();
  const GLenum format = f.name(), type = f.name();
  ctx->dispatch.immediateDispatch.ColorTable(target, internalFormat, width, format, type, f.image());
}

REPLAY(ColorSubTable) {
  const PackedImages packed(ctx);
  Fields f(payload);
  const GLenum target = f.name();
  const GLsizei start = f.integer(), count = f.integer();
  const GLenum format = f.name(), type = f.name();
  ctx->dispatch.immediateDispatch.ColorSubTable(target, start, count, format, type, f.image());
}

REPLAY(ConvolutionFilter1D) {
  const PackedImages packed(ctx);
  Fields f(payload);
  const GLenum target = f.name(), internalFormat = f.name();
  const GLsizei width = f.integer();
  const GLenum format = f.name(), type = f.name();
  ctx->dispatch.immediateDispatch.ConvolutionFilter1D(target, internalFormat, width, format, type, f.image());
}

REPLAY(ConvolutionFilter2D) {
  const PackedImages packed(ctx);
  Fields f(payload);
  const GLenum target = f.name(), internalFormat = f.name();
  const GLsizei width = f.integer(), height = f.integer();
  const GLenum format = f.name(), type = f.name();
  ctx->dispatch.immediateDispatch.ConvolutionFilter2D(target, internalFormat, width, height, format, type, f.image());
}

// The column filter directly follows the row filter.
REPLAY(SeparableFilter2D) {
  const PackedImages packed(ctx);
  Fields f(payload);
  const GLenum target = f.name(), internalFormat = f.name();
  const GLsizei width = f.integer(), height = f.integer();
  const GLenum format = f.name(), type = f.name();
  f.integer();
  const auto* const row = static_cast<const std::uint8_t*>(f.image());
  ctx->dispatch.immediateDispatch.SeparableFilter2D(target, internalFormat, width, height, format, type, row,
                                                    row + __icd_glImageSize(width, 1, format, type));
}

REPLAY(Map1f) {
  Fields f(payload);
  const GLenum target = f.name();
  const GLfloat u1 = f.number(), u2 = f.number();
  const GLint stride = f.integer(), order = f.integer();
  __gllei_Map1f(ctx, target, u1, u2, stride, order, static_cast<const GLfloat*>(f.image()));
}

REPLAY(Map2f) {
  Fields f(payload);
  const GLenum target = f.name();
  const GLfloat u1 = f.number(), u2 = f.number();
  const GLint uStride = f.integer(), uOrder = f.integer();
  const GLfloat v1 = f.number(), v2 = f.number();
  const GLint vStride = f.integer(), vOrder = f.integer();
  __gllei_Map2f(ctx, target, u1, u2, uStride, uOrder, v1, v2, vStride, vOrder, static_cast<const GLfloat*>(f.image()));
}

}  // extern "C"
#undef REPLAY
