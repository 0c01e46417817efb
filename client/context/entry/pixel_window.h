// Which window are pixels read from, and which one are they drawn to? glXMakeContextCurrent may give two; all code that
// needs to know asks here.
#pragma once

#include "client/context/context.h"
#include "client/context/entry/drawable.h"

struct PixelWindow {
  GLDrawable* drawable;           // null while the context is not current
  std::int32_t width, height;     // as the context has taken them in
  std::int32_t originX, originY;  // its corner, as the software counts pixels
  bool yInverted;                 // rows run from the top down
  bool shared;                    // its buffer has pixels of other windows too: each is tested

  // Does the window show the pixel?
  bool owns(int x, int y) const;
  // Does it show all of these, side by side, and as many below them?
  bool ownsRow(int x, int y, int count, int rows = 1) const;
};

inline PixelWindow drawWindow(const ContextRecord* ctx) {
  const EntryState& entry = ctx->entry;
  return {entry.draw,
          entry.drawWidth,
          entry.drawHeight,
          int(entry.originX),
          int(entry.originY),
          entry.yInverted,
          ctx->procs.raster[RASTER_SHARED_BUFFERS]};
}

PixelWindow readWindow(const ContextRecord* ctx);

// Of the window that is read, the part that its buffer has: the screen's buffers end where the screen does. Columns and
// rows from the window's corner.
struct PixelArea {
  std::int32_t left, top, right, bottom;
};
PixelArea readableArea(const ContextRecord* ctx);

// In GL's coordinates, from the lowest row up.
struct PixelRectangle {
  int x, y, width, height;
};
// Does the window have all of it by now?
bool isReadable(const ContextRecord* ctx, const PixelRectangle& rectangle);

// Whose buffer is it, of the two?
bool isOfReadWindow(const ContextRecord* ctx, const DrawBuf* buffer);
inline PixelWindow windowOf(const ContextRecord* ctx, const DrawBuf* buffer) {
  return ctx->entry.read != ctx->entry.draw && isOfReadWindow(ctx, buffer) ? readWindow(ctx) : drawWindow(ctx);
}

inline bool isForeignPixel(const PixelWindow& window, int x, int y) { return window.shared && !window.owns(x, y); }

// The records through which depths and stencil values are read.
inline DepthBufferRecord* readDepthRecord(ContextRecord* ctx) {
  return &(ctx->entry.read == ctx->entry.draw ? ctx->entry.buffers : ctx->entry.current).depth;
}
inline StencilBufferRecord* readStencilRecord(ContextRecord* ctx) {
  return &(ctx->entry.read == ctx->entry.draw ? ctx->entry.buffers : ctx->entry.current).stencil;
}

// The size and place of a window that is only read from are followed here alone.
void followReadWindow(ContextRecord* ctx);

// Which places and sizes the records of both windows have. Code that gives the chip a rectangle of the screen looks
// with the hardware lock whether the windows are still there.
struct WindowPlaces {
  std::uint32_t drawn, read;
};
WindowPlaces placesOf(const ContextRecord* ctx);
bool areStill(const ContextRecord* ctx, const WindowPlaces& places);
