// Copies that the 3D engine draws: a rectangle with the source as its texture. They convert, scale, flip and read tiled
// memory. All writers return the position behind their packets.
#pragma once

#include <span>

#include "client/context/chip/blit_source.h"

extern "C" {
std::uint32_t* __TavikHWBltFunc(GLDrawable* drawable, std::uint32_t* out, BlitRequest* request);
std::uint32_t* __TavikColorBltFuncWithCmdBuf(GLDrawable* drawable, std::uint32_t* out, BlitRequest* request);
std::uint32_t* __TavikZBltFunc(GLDrawable* drawable, std::uint32_t* out, BlitRequest* request);
// In parts that one texture can address.
std::uint32_t* __TavikTiledBltSplit(GLDrawable* drawable, std::uint32_t* out, const BlitRequest* request,
                                    std::uint32_t flags);
// From or to a drawable that is wider than the chip draws.
std::uint32_t* __TavikBltBeyondLimit(GLDrawable* drawable, std::uint32_t* out, const BlitRequest* request);
void __TavikComputeTiledAlignment(std::uint32_t bytes, std::uint32_t tileFlags, std::uint32_t* width,
                                  std::uint32_t* height);

// As one point, whatever the registers make of it.
std::uint32_t* __TavikNoGCDrawRectangle(const GLDrawable* drawable, std::uint32_t* out, float y0, float x0, float y1,
                                        float x1);
std::uint32_t* __TavikNoGCSetOverrideRendering(GLDrawable* drawable, std::uint32_t* out, const BlitRequest* request);
std::uint32_t* __TavikUpdateMultisampleRegsForBlt(GLDrawable* drawable, std::uint32_t* out, BlitRequest* request);
std::uint32_t* __TavikHWBlt_SetupPitchAndOffset(GLDrawable* drawable, std::uint32_t* out, const BlitRequest* request,
                                                int targets);
std::uint32_t* __TavikAdjustCopyTexPixShaderOut(std::uint32_t* out, const BlitRequest* request, int targets);
}

bool __TavikBltSurfacesOverlap(const BltSurface& a, const BltSurface& b);

// Makes `part` all that there is of a surface, behind as little else as its tiles allow. False: it cannot be cut there.
bool cutSurface(BltSurface& surface, const SurfaceRectangle& part);

// One after the other, whatever windows show. False: there is no room for all of them.
bool drawCopies(ContextRecord* ctx, GLDrawable* drawable, std::span<BlitRequest> requests);

// Only to what the window shows of itself, as everything that a context draws.
bool drawCopyInWindow(ContextRecord* ctx, GLDrawable* drawable, BlitRequest* request);
