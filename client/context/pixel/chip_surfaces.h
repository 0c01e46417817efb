// A surface that the chip copies into, for as long as one call takes.
#pragma once

#include "client/context/chip/hooks.h"
#include "client/context/context.h"
#include "client/context/entry/pixel_window.h"

// Draws a picture of bytes that lies in the chip's memory, its first row at to.y0, through all that fragments go
// through. False: the chip cannot.
bool __TavikDrawPixelsImage(ContextRecord* ctx, const BltSurface& picture, bool alpha, const SurfaceRectangle& to);

class TemporarySurface {
 public:
  TemporarySurface(ContextRecord* ctx, std::uint32_t pool, int width, int height, const BlitPixels& pixels)
      : ctx_(ctx) {
    surface.width = width;
    surface.height = height;
    surface.format = pixels.surface;
    surface.glFormat = pixels.format;
    surface.glType = pixels.type;
    surface.rectangle = {0, 0, width, height};
    made_ = __glZOXAllocBltSurface(ctx, readWindow(ctx).drawable, pool, &surface);
  }
  ~TemporarySurface() {
    GLDrawable* drawable = readWindow(ctx_).drawable;
    if (address_) drawable->unmapSurface(ctx_, drawable, surface.memory);
    if (surface.memory) drawable->freeSurface(ctx_, drawable, surface.memory, nullptr);
  }
  TemporarySurface(const TemporarySurface&) = delete;
  TemporarySurface& operator=(const TemporarySurface&) = delete;

  explicit operator bool() const { return made_; }
  std::uint8_t* map() {
    GLDrawable* drawable = readWindow(ctx_).drawable;
    if (drawable->mapSurface(ctx_, drawable, surface.memory, &address_)) address_ = nullptr;
    return static_cast<std::uint8_t*>(address_);
  }

  BltSurface surface{};

 private:
  ContextRecord* ctx_;
  bool made_;
  void* address_ = nullptr;
};
