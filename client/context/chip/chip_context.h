// The chip's part of a context: what it is told, and what it has been told.
#pragma once

#include "client/context/chip/array_streams.h"
#include "client/context/chip/device_ids.h"
#include "client/context/chip/double_pump.h"
#include "client/context/chip/imaging_tables.h"
#include "client/context/chip/index_buffers.h"
#include "client/context/chip/list_streams.h"
#include "client/context/chip/occlusion_store.h"
#include "client/context/chip/path_state.h"
#include "client/context/chip/shadow.h"
#include "client/context/chip/stream_control.h"
#include "client/context/chip/z_fill_pass.h"
#include "client/context/entry/command_buffer.h"

struct PixelShaderState;
struct ProgramPrivateData;
struct TCLVertexCache;

// Configuration that only the chip's code asks for.
struct ChipOptions {
  bool pellixOff;  // no compression and no fast clears
  bool cullAll, emptyScissor;
  bool earlyDepth;
  bool tinyTextures;
  bool smoothLinesForbidZFill;
  bool clampToEdge, microTiling, macroTiling, cpuUploads;
  bool filterBit30, noFloatPartitioning;
  float guardBandX, guardBandY;  // at least 1: the limit of the clip adjusts
  bool depthTuning, colorTuning;
  std::uint32_t depthWords[9], colorWords[9];  // the first one 0: the driver's own table
};

// The vertex engine's program memory is shared by programs that know nothing of each other.
struct ProgramMemory {
  std::uint32_t mode;  // 0: fixed-function and shader programs side by side; 1, 2: each takes all of it
  bool shadersLost;
  bool fixedFunctionLost;
  bool nullProgramLost;
};

struct ChipContext {
  CommandBuffer commands;
  RegisterShadow shadow;
  ChipOptions options;
  std::uint32_t flags;  // ChipFlags
  bool initialised;     // the image has its starting values

  // Vertex engine
  std::uint32_t vertexUnitCount;
  std::uint32_t vertexUnitCountAlt;  // goes before the other when it is not 0
  std::uint32_t primitivePadCount;   // writes that go before the end of each primitive
  std::uint32_t vertexConstBase, clipPlaneBase, pointSpriteBase;
  bool vertexControlDirty;
  bool passThrough;  // vertices come transformed
  StreamControlList streams;
  ProgramMemory programMemory;
  std::uint32_t programInstructions;  // room in the engine
  std::uint32_t vertexFormat;

  TransformPath path;
  AosStreamState arrays;
  ListStreams listStreams;
  TCLVertexCache* gathered;  // vertices that wait for glEnd; null without the transform path
  IndexRangeCache indexRanges;
  SeparateIndexRun separateIndexRun;

  // Rasteriser routing: where the eight words lie in the image
  std::uint32_t rsBlockRegister;

  // Pixel programs
  PixelShaderState* pixelShader;
  ChipCopy pixelMaps;
  std::int32_t stippleUnit;  // -1: none
  std::uint8_t stippleKind;
  bool texCachePartitioning;
  std::uint8_t cachePartitionHint;

  // Drawing
  DoublePumpBuf pump;
  ZFillPassList zFill;
  OcclusionQueryStore occlusion;
  std::uint32_t pipeCount;

  // Hierarchical Z
  bool hiZValid, hiZDisabled, hiZLessDirection;
  bool reversedDepth;                                    // the depth test runs the other way round now
  bool reversedHiZ;                                      // there are coarse depths for that
  bool depthPassSeen;                                    // and they are out of date
  bool frameMark;                                        // depths were cleared and no such pass came yet
  std::uint32_t reversiblePasses, lastReversiblePasses;  // of this frame and the last
  bool stencilWrites;
  std::uint32_t extraTargets;  // colour targets beyond the first
};

extern "C" {
std::size_t TavikContextSize();
std::size_t TavikTextureStateSize();
void __TavikChipSpecificSettings(ContextRecord* ctx);
void __TavikInitContext(ContextRecord* ctx);
void __TavikInitContextTracking(ContextRecord* ctx);
void __TavikInitHardwareStateMachine(ContextRecord* ctx);
void __TavikInitHardwareStateMachineTCL(ContextRecord* ctx);
void __TavikInitHardwareStateMachineNonTCL(ContextRecord* ctx);
void __TavikMakeCurrent(ContextRecord* ctx);
void __TavikLoseCurrent(ContextRecord* ctx);
void __TavikDestroyContext(ContextRecord* ctx);
void __TavikTCLDestroyContext(ContextRecord* ctx);
void __TavikTCLReloadVertexState(ContextRecord* ctx);
void __TavikFlushCaches(ContextRecord* ctx);
void __TavikInvalidateCaches(ContextRecord* ctx);
void __TavikBuildRendererString(ContextRecord* ctx);
void __glZOXAddPaletteToList(ContextRecord* ctx, void* palette);
void __glZOXAppendOptsToRendererString(ContextRecord* ctx);
}
