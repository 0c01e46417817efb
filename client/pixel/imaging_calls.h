// Shared by the calls of the imaging subset.
#pragma once

#include "client/context/pixel/validate_first.h"
#include "client/context/state/setter.h"
#include "client/pixel/imaging_formats.h"
#include "client/pixel/mark_pixel_path.h"

// For calls that transfer pixels: validates the derived state that they need. Null: GL error.
inline ContextRecord* contextForImages() {
  ContextRecord* ctx = contextOutsideBegin();
  if (ctx) validateFirst(ctx);
  return ctx;
}

inline bool raised(GLenum error) {
  if (error) __glSetError(error);
  return error != GL_NO_ERROR;
}

// Return parameters as floats or integers.
template <class T>
void answer(T* params, float value) {
  if constexpr (std::is_same_v<T, GLint>)
    *params = __glFloatToInt(value);
  else
    *params = value;
}
template <class T>
void answer(T* params, const float (&values)[4]) {
  for (int i = 0; i < 4; ++i) answer(params + i, values[i]);
}
template <class T>
void answerInteger(T* params, std::uint32_t value) {
  *params = T(GLint(value));
}

// Maximum size of tables and histograms, in bytes.
constexpr std::int64_t largestImagingTable = 65536;

// Reallocates `block` to exactly this size. False: out of memory, it is unchanged.
template <class T>
bool resizeBlock(ContextRecord* ctx, T*& block, std::size_t bytes) {
  if (!bytes) {
    ctx->imports.free(block);
    block = nullptr;
    return true;
  }
  void* const moved = ctx->imports.realloc(block, bytes);
  if (!moved) return false;
  block = static_cast<T*>(moved);
  return true;
}
