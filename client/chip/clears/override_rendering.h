// The driver's own drawing, such as clears and fills. It uses fixed state, whatever the application has set, and
// restores the application's state afterwards. In between, no other code may change the register shadow.
//
// drawRectangles does all of this. Its steps are:
//
//   OverrideSaveRecord saved;
//   __TavikSetOverrideRendering(ctx, OVERRIDE_DEPTH, &rectangle, &saved);
//   ... a vertex program, point rectangles ...
//   __ZOXTCLFFXRestoreShader(ctx);
//   __TavikCompleteOverrideRendering(ctx, &saved);
#pragma once

#include <initializer_list>

#include "client/context/chip/registers.h"
#include "client/core/forward.h"
#include "client/core/imports.h"

struct CompiledPixelShader;
struct ProgramPrivateData;

enum OverrideFlags : std::uint32_t {
  OVERRIDE_COLOR = 0x1,  // all draw buffers, as far as the colour mask allows
  OVERRIDE_DEPTH = 0x2,
  OVERRIDE_STENCIL = 0x4,       // writes the clear value; with OVERRIDE_HIZ: unchanged
  OVERRIDE_IN_SCREEN = 0x8,     // the buffer is part of the screen: submission adds the window's position
  OVERRIDE_HIZ = 0x10,          // only hierarchical Z is updated
  OVERRIDE_HIZ_FORWARD = 0x20,  // with OVERRIDE_HIZ: not in reversed direction
};

constexpr std::size_t overriddenRegisters = 28;

struct OverrideSaveRecord {
  std::uint32_t flags;
  std::uint32_t words[overriddenRegisters];
  std::uint32_t scissor[2], colorControl, outputFormats[4];
  CompiledPixelShader *shader, *programShader;
  ProgramPrivateData* shaderRecord;
  bool stippled, softwareRaster;
};

// Reserves the space that a whole such draw can take, so that no submission splits it. False: no space; nothing may be
// drawn.
bool reserveOverride(ContextRecord* ctx, std::uint32_t rectangles, std::uint32_t others = 0);

struct OverrideDraw {
  std::uint32_t flags;
  SurfaceRectangle scissor;                       // in pixels of the drawable; x1 and y1 are exclusive
  std::initializer_list<SurfaceRectangle> parts;  // empty ones are skipped
  float depth = 0;
  const float* color = nullptr;  // with OVERRIDE_COLOR
  bool expandsDepth = false;     // changes no values, but expands fast-cleared blocks
};
void drawRectangles(ContextRecord* ctx, const OverrideDraw& draw);

extern "C" {
// `rectangle` is in pixels of the drawable, x1 and y1 exclusive; null: all of it.
void __TavikSetOverrideRendering(ContextRecord* ctx, std::uint32_t flags, const SurfaceRectangle* rectangle,
                                 OverrideSaveRecord* saved);
void __TavikCompleteOverrideRendering(ContextRecord* ctx, OverrideSaveRecord* saved);
void __TavikSaveOverrideState(ContextRecord* ctx, OverrideSaveRecord* saved);
void __TavikRestoreOverrideState(ContextRecord* ctx, OverrideSaveRecord* saved);

// Draws a rectangle as one wide point. Returns the position after it.
std::uint32_t* __TavikEmitPointRectangle(ContextRecord* ctx, std::uint32_t* out, float y0, float x0, float y1, float x1,
                                         float depth, const float color[4]);
}
