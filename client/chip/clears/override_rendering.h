// The driver's own drawing: clears and fills. It gets a fixed state, whatever the application has set, and the
// application's state stands again afterwards. In between no other code may change the image of the registers:
//
// drawRectangles does all of it. By hand:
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
  OVERRIDE_COLOR = 0x1,  // what the colour mask lets through, into every bound buffer
  OVERRIDE_DEPTH = 0x2,
  OVERRIDE_STENCIL = 0x4,       // with the clear value; with OVERRIDE_HIZ it stays as it is
  OVERRIDE_IN_SCREEN = 0x8,     // the buffer is a part of the screen's: the window's place is added at the submission
  OVERRIDE_HIZ = 0x10,          // only the coarse depths are wanted
  OVERRIDE_HIZ_FORWARD = 0x20,  // with it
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

// What the whole of such a draw takes at most, with `rectangles` of them. Reserved beforehand, it cannot be torn apart
// by a submission. False: there is no room; nothing may be drawn.
bool reserveOverride(ContextRecord* ctx, std::uint32_t rectangles, std::uint32_t others = 0);

struct OverrideDraw {
  std::uint32_t flags;
  SurfaceRectangle scissor;                       // in pixels of the drawable, the last row and column outside
  std::initializer_list<SurfaceRectangle> parts;  // empty ones are left out
  float depth = 0;
  const float* color = nullptr;  // with OVERRIDE_COLOR
  bool expandsDepth = false;     // nothing is changed, but what a mask marks as cleared becomes real
};
void drawRectangles(ContextRecord* ctx, const OverrideDraw& draw);

extern "C" {
// `rectangle` in pixels of the drawable, the last row and column outside; null: all of it.
void __TavikSetOverrideRendering(ContextRecord* ctx, std::uint32_t flags, const SurfaceRectangle* rectangle,
                                 OverrideSaveRecord* saved);
void __TavikCompleteOverrideRendering(ContextRecord* ctx, OverrideSaveRecord* saved);
void __TavikSaveOverrideState(ContextRecord* ctx, OverrideSaveRecord* saved);
void __TavikRestoreOverrideState(ContextRecord* ctx, OverrideSaveRecord* saved);

// A rectangle drawn as one wide point. Returns the position behind it.
std::uint32_t* __TavikEmitPointRectangle(ContextRecord* ctx, std::uint32_t* out, float y0, float x0, float y1, float x1,
                                         float depth, const float color[4]);
}
