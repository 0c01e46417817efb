// The chip's part of a drawable.
#pragma once

#include "client/context/chip/hooks.h"

// Sample positions by sample count (2, 4, 6), as the registers take them; the second pair is the second GPU's.
struct SamplePositionTable {
  std::uint32_t first[3], second[3];
  std::uint32_t otherFirst[3], otherSecond[3];
};

// What the GPU that is through with a frame leaves in the frame's marker.
enum TwoGpuMark : std::uint32_t { FIRST_GPU_MARK = 0xFF, SECOND_GPU_MARK = 0xFF00 };
constexpr std::uint32_t twoGpuMarkers = 16;

// Two GPUs of one board that draw together. Both read the same packets but for those that name one of them.
struct TwoGpuState {
  std::uint32_t mode;        // 0: nothing of it; 1: they take turns with frames; 2: both work on every frame
  std::uint32_t secondMode;  // 2: they differ in more than their scissors
  std::uint32_t split;  // the first one has 0 the top, 1 the bottom, 2 the left, 3 the right; 4: they take turns with
                        // tiles; 5: both draw everything; 6: so they do, with sample positions of their own
  float fraction;       // the first GPU's share
  bool resetBalance;    // the share starts anew
  std::uint32_t frame;
  std::uint32_t* markers;  // of the last frames; the slower GPU writes last, so its mark is the one that is left
  std::uint32_t markersAddress;
  VmmSurface* markersMemory;
  SurfaceRectangle rectangle[2];
  bool bothHaveFrame;
  std::uint32_t semaphoreBase;  // where the first GPU sees the second one's registers

  bool hasLine() const { return mode == 2 && split < 4; }
  bool ownSamplePositions() const { return secondMode == 2 && split == 6; }
  bool ownTileConfigs() const { return secondMode == 2 && split == 4; }
  bool ownScissors() const { return mode == 2 && split != 4; }
};

// The next page flip.
struct FlipParameters {
  std::uint32_t base;
  bool rewriteOffsets;
  bool waitFirst;
  std::uint32_t controllers;  // bit 0 the first, bit 1 the second
};

struct ChipDrawable {
  DrawableHookTable hooks;
  bool programModes[2];
  std::uint32_t cacheFlushHeader;
  float sampleCounts[4][2];  // pairs that the choice of a pattern walks through
  SamplePositionTable samplePositions;
  std::uint32_t tileConfig;           // of the chip: pipes and tile size
  std::uint32_t memoryController[2];  // registers 0xB00 and 0x130
  std::uint32_t bankChannel[4];
  std::int32_t maxBlitWidth, maxBlitHeight, maxWidth;
  std::uint32_t subpixelGrid;  // steps to a pixel, 12 or 16
  std::int32_t coordinateLimit;
  std::uint32_t pipeCount;

  bool blit2D;                             // plain copies go through the 2D engine
  std::int32_t surfaceWidth, windowWidth;  // differ where the chip's coordinates end before the window does
  bool depthCompressible, colorCompressible;
  bool fastClears, reversibleDepth, maskCorrection, zFillPass;
  std::uint32_t resolveType;
  float anisotropyQuality;
  TwoGpuState twoGpu;
  FlipParameters flip;
  std::uint32_t displayOffsetControl[2];  // registers 0x228 and 0x328 when the drawable was made
  ProgramPrivateData* programs[4];

  bool quisk;

  bool isWiderThanItsSurface() const { return surfaceWidth < windowWidth; }

  // The guard band that every screen coordinate carries.
  std::int32_t bias() const { return quisk ? 0 : subpixelGrid == 16 ? 1088 : 1440; }
};

void installDrawableHooks(GLDrawable* drawable);

extern "C" {
// The drawable knows its screen and its modes already; its options come later.
void __TavikInitDrawable(GLDrawable* drawable, void (*bind)(GLDrawable* drawable));
void __TavikBindWinSysPktRoutinesCMM(GLDrawable* drawable);
void __TavikDestroyDrawableShaders(GLDrawable* drawable);
void __TavikSpecialBackBuffer(GLDrawable* drawable);
void __TavikProgrammableSwapEffect(ContextRecord* ctx);
void __TavikReserveBufferTail(ContextRecord* ctx);
void __TavikRenewVertexBuffer(ContextRecord* ctx);

std::uint32_t __TavikGetPipeCount(std::uint32_t tileConfig);
std::uint32_t __TavikGetTileSize(std::uint32_t tileConfig);
std::uint32_t __TavikCalcMaskRamHiZDimensions(std::uint32_t tileConfig, std::uint32_t width, std::uint32_t height,
                                              std::uint32_t* outWidth, std::uint32_t* outHeight);
std::uint32_t __TavikGetTileConfig();
int __TavikGetBankChannelSettings(DRMConnection* connection, std::uint32_t* a, std::uint32_t* b, std::uint32_t* c,
                                  std::uint32_t* d);
std::uint32_t __glZOXGetPipeCount(std::int32_t chipClass);
int __glZOXGetBankChannelSettings(std::int32_t chipClass, DRMConnection* connection, std::uint32_t* a, std::uint32_t* b,
                                  std::uint32_t* c, std::uint32_t* d);
}
