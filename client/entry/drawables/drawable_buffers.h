// The kinds of memory that a drawable's buffer can lie in. Setting one up installs the procedures that follow the
// drawable's size and place.
#pragma once

#include "client/context/entry/drawable.h"
#include "client/context/entry/entry_state.h"
#include "client/entry/screens/screen.h"

struct BufferTraits {
  bool multisampled;
  bool windowSized;  // its memory is the drawable's alone
};

extern "C" {
void tnxX11InitDrawableBuffers(DrawablePrivate* drawable);

// A part of the screen's buffer, or memory that the display driver has made for just this drawable.
void tnxX11GetScreenBufferDesc(const ScreenPrivate* screen, ScreenBuffer which, CMMSurface* surface);
void tnxX11InitScreenColorBuf(GLDrawable* drawable, DrawBuf* buffer, const CMMSurface* surface, BufferTraits traits);
void tnxX11InitScreenDepthBuf(GLDrawable* drawable, DrawBuf* buffer, const CMMSurface* surface, BufferTraits traits);

// Memory of its own, which goes and comes with the size.
void tnxX11InitPrivateColorBuf(GLDrawable* drawable, DrawBuf* buffer, std::uint32_t bytesPerPixel, bool multisampled);
void tnxX11InitPrivateDepthBuf(GLDrawable* drawable, DrawBuf* buffer, bool multisampled);

// Memory from the first use on: the chip's, or the system's when the chip has none left.
void tnxX11InitGPUMemBuf(GLDrawable* drawable, DrawBuf* buffer, std::uint32_t bits);
void tnxX11InitSysAccumBuf(GLDrawable* drawable, DrawBuf* buffer, std::uint32_t bits);

void tnxX11SetupDrawBuf(GLDrawable* drawable, DrawBuf* buffer, const CMMSurface* surface);
CMMSurface* tnxX11AllocColorSurface(GLDrawable* drawable, const DrawBuf* buffer, int width, int height);
CMMSurface* tnxX11AllocDepthSurface(GLDrawable* drawable, const DrawBuf* buffer, int width, int height);
void tnxX11ReleaseCMMSurface(GLDrawable* drawable, CMMSurface* surface);
}

// Sets up an empty buffer.
void resetDrawBuf(DrawBuf* buffer, std::uint32_t bits);
int sampleFactor(const GLDrawable* drawable, const DrawBuf* buffer);  // samples in a pixel's width

// Memory on the chip that tells which blocks of a buffer are compressed or cleared. Nothing happens where the device
// forbids it or has none left.
void attachColorMask(GLDrawable* drawable, DrawBuf* buffer, CMMSurface* record, int width, int height);
void attachDepthMasks(GLDrawable* drawable, DrawBuf* buffer, CMMSurface* record, int width, int height);
void freeMasks(GLDrawable* drawable, CMMSurface* record);
// Before the hardware lock is taken to give a drawable its new size: the chip may still draw into memory that goes.
void awaitOldMemory(const DrawablePrivate* drawable);
// Makes the stencil buffer show the same memory as its depth buffer.
void shareWithStencil(DrawBuf* depth);
