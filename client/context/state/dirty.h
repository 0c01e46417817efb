// What changed since the last validation. A setter stores its value, marks the state group that it belongs to and goes;
// nothing is derived before a draw, a pixel operation or a query needs it.
#pragma once

#include <array>
#include <bit>

#include "client/core/forward.h"

// The state groups have one type for each mask, so that a bit cannot end up in the wrong one: DIRTY_LINE | DIRTY_DEPTH
// does not compile.
enum DirtyA : std::uint32_t {
  DIRTY_PROCS = 0x1,  // the software procedures must be picked again; no group
  DIRTY_LINE = 0x2,
  DIRTY_POLYGON = 0x4,
  DIRTY_POINT = 0x8,
  DIRTY_PIXEL = 0x10,
  DIRTY_LIGHTING = 0x20,
  DIRTY_VERTEX_ARRAYS = 0x40,
  DIRTY_TRANSFORM = 0x80,
  DIRTY_FOG = 0x100,
  DIRTY_TEXTURE = 0x200,
  DIRTY_VIEWPORT = 0x400,
  DIRTY_VERTEX_BLEND = 0x800,
  DIRTY_VERTEX_PROGRAM = 0x1000,
  DIRTY_FRAGMENT_PROGRAM = 0x2000,
  DIRTY_CULL = 0x4000,
  DIRTY_TEXGEN = 0x8000,
  DIRTY_MATERIAL = 0x10000,
  DIRTY_CLIP_PLANES = 0x20000,
  DIRTY_PN_TRIANGLES = 0x40000,
  DIRTY_PIXEL_PATH = 0x80000,  // always set together with DIRTY_PIXEL; no group
  DIRTY_LINE_STIPPLE_ENABLE = 0x100000,
  DIRTY_PIXEL_MAP = 0x200000,
};

enum DirtyB : std::uint32_t {
  DIRTY_DEPTH = 0x1,
  DIRTY_SCISSOR = 0x2,
  DIRTY_TEXTURE_IMAGE = 0x4,
  DIRTY_FRAGMENT_OPS = 0x8,
  DIRTY_ALPHA_TEST = 0x10,
  DIRTY_STENCIL = 0x20,
  DIRTY_COLOR = 0x40,
  DIRTY_CURRENT = 0x80,
  DIRTY_DRAW_BUFFER = 0x100,
  DIRTY_BUFFERS = 0x200,
  DIRTY_TEXTURE_ENV = 0x400,
  DIRTY_MULTISAMPLE = 0x800,
  DIRTY_REVERSE_HIZ = 0x1000,
  DIRTY_FULL_PICK = 0x80000000,  // every software procedure must be picked, whatever was put off; no group
};

// A group's number is its place in StateGroupUpdateList::groupUpdate, where the chip keeps the routine that brings the
// group up to date (chip/registers/state_machines.cpp).
struct StateGroup {
  constexpr StateGroup(int number, DirtyA bit, const char* name) : number(number), a(bit), name(name) {}
  constexpr StateGroup(int number, DirtyB bit, const char* name) : number(number), b(bit), name(name) {}

  int number;
  std::uint32_t a = 0, b = 0;  // its bit in one of the masks
  const char* name;
};

// Two bits share group 0; groups 5 and 30 have none.
constexpr int stateGroupCount = 34;
constexpr StateGroup stateGroups[] = {
    {0, DIRTY_LINE, "line"},
    {0, DIRTY_LINE_STIPPLE_ENABLE, "line stipple enable"},
    {1, DIRTY_POLYGON, "polygon"},
    {2, DIRTY_POINT, "point"},
    {3, DIRTY_PIXEL, "pixel"},
    {4, DIRTY_LIGHTING, "lighting"},
    {6, DIRTY_VERTEX_ARRAYS, "vertex arrays"},
    {7, DIRTY_TRANSFORM, "transform"},
    {8, DIRTY_FOG, "fog"},
    {9, DIRTY_TEXTURE, "texture"},
    {10, DIRTY_VIEWPORT, "viewport"},
    {11, DIRTY_CULL, "cull"},
    {12, DIRTY_VERTEX_BLEND, "vertex blend"},
    {13, DIRTY_VERTEX_PROGRAM, "vertex program"},
    {14, DIRTY_FRAGMENT_PROGRAM, "fragment program"},
    {15, DIRTY_TEXGEN, "texgen"},
    {16, DIRTY_MATERIAL, "material"},
    {17, DIRTY_CLIP_PLANES, "clip planes"},
    {18, DIRTY_PN_TRIANGLES, "pn triangles"},
    {19, DIRTY_DEPTH, "depth"},
    {20, DIRTY_SCISSOR, "scissor"},
    {21, DIRTY_TEXTURE_IMAGE, "texture image"},
    {22, DIRTY_FRAGMENT_OPS, "fragment ops"},
    {23, DIRTY_ALPHA_TEST, "alpha test"},
    {24, DIRTY_STENCIL, "stencil"},
    {25, DIRTY_COLOR, "color"},
    {26, DIRTY_CURRENT, "current"},
    {27, DIRTY_DRAW_BUFFER, "draw buffer"},
    {28, DIRTY_BUFFERS, "buffers"},
    {29, DIRTY_TEXTURE_ENV, "texture env"},
    {31, DIRTY_MULTISAMPLE, "multisample"},
    {32, DIRTY_PIXEL_MAP, "pixel map"},
    {33, DIRTY_REVERSE_HIZ, "reverse hiz"},
};

// By the bit's place in its mask; -1: no group.
constexpr auto groupNumbers(std::uint32_t StateGroup::*mask) {
  std::array<std::int8_t, 32> numbers;
  numbers.fill(-1);
  for (const StateGroup& group : stateGroups)
    if (group.*mask) numbers[std::countr_zero(group.*mask)] = static_cast<std::int8_t>(group.number);
  return numbers;
}
constexpr auto groupNumbersA = groupNumbers(&StateGroup::a), groupNumbersB = groupNumbers(&StateGroup::b);

constexpr int groupNumber(DirtyA bit) { return groupNumbersA[std::countr_zero(std::uint32_t{bit})]; }
constexpr int groupNumber(DirtyB bit) { return groupNumbersB[std::countr_zero(std::uint32_t{bit})]; }

// Which parts of a group changed, for the groups whose routines look closer.
enum : std::uint32_t {
  TEST_ALPHA_CHANGED = 0x1,  // fragmentTestChanges
  TEST_STENCIL_CHANGED = 0x2,
  TEST_STENCIL_OPS_CHANGED = 0x4,

  MATRIX_TEXTURE = 0xFFFF,  // dirtyMatrix: one bit for each texture unit
  MATRIX_MODELVIEW = 0x10000,
  MATRIX_PROJECTION = 0x20000,
  MATRIX_COLOR = 0x40000,

  VERTEX_PROGRAM_CONSTANTS = 0x1,  // dirtyVertexProgramParts
  VERTEX_PROGRAM_BINDING = 0x2,
  VERTEX_PROGRAM_ITSELF = 0xC,
  VERTEX_PROGRAM_ALL = 0xF,

  FRAGMENT_PROGRAM_ITSELF = 0x1,  // dirtyFragmentProgramParts
  FRAGMENT_PROGRAM_PARAMETERS = 0x2,
  FRAGMENT_PROGRAM_ALL = 0x3,

  PN_TRIANGLES_ALL = 0x7,  // dirtyPNTriangleParts

  CLIP_PLANES_ALL = 0x3F,  // dirtyClipPlanes
};

// Capabilities that programs toggle inside a frame are marked only at validation, so that a toggle costs nothing.
enum : std::uint32_t {
  DELAY_BLEND = 0x1,
  DELAY_COLOR_MATERIAL = 0x2,
  DELAY_CULL_FACE = 0x4,
  DELAY_DEPTH_TEST = 0x8,
  DELAY_DITHER = 0x10,
  DELAY_FOG = 0x20,
  DELAY_LINE_SMOOTH = 0x40,
  DELAY_LINE_STIPPLE = 0x80,
  DELAY_LIGHTING = 0x100,
  DELAY_NORMALIZE = 0x200,
  DELAY_POLYGON_OFFSET_FILL = 0x400,
  DELAY_TWO_SIDE = 0x800,  // set by glLightModel
};

struct DelayedSet {
  std::uint32_t capabilities;  // DELAY_ bits
  std::uint32_t clientState;   // bits of VertexArrayState::enableMask
  std::uint32_t textureUnits;  // one bit for each unit whose target enable changed
};

struct DirtyMasks {
  std::uint32_t inBeginEnd;      // nonzero between glBegin and glEnd
  std::uint32_t validateNeeded;  // a draw takes it, stores 0 and validates when it was set
  std::uint8_t stateChanged;
  std::uint32_t fragmentTestChanges;
  std::uint32_t deferredA, deferredB;  // what the chip's path has seen and the software procedures have not
  std::uint32_t dirtyA, dirtyB;
  std::uint32_t dirtyMatrix;
  std::uint32_t dirtyClipPlanes;
  std::uint32_t changedTextureUnits;  // the chip must load these units again
  std::uint32_t dirtyTextureUnits;    // which texture these units use must be decided again
  std::uint32_t dirtyVertexProgramParts;
  std::uint32_t dirtyFragmentProgramParts;
  std::uint32_t dirtyPNTriangleParts;
  struct {
    DelayedSet enabled, disabled;
  } delayedEnables;

  void set(DirtyA bit) { dirtyA |= bit; }
  void set(DirtyB bit) { dirtyB |= bit; }
};

struct StateGroupUpdateList {
  std::uint32_t pendingCount;
  void (*pending[stateGroupCount])(ContextRecord* ctx);      // in the order in which the groups first changed
  void (*groupUpdate[stateGroupCount])(ContextRecord* ctx);  // null: the group has no routine
  // The groups in the list, one bit each. The dirty bits do not tell: they are saved and put back around a reload of
  // the context, and what the reload queued stays queued.
  std::uint64_t queuedGroups;

  void queue(int group) {
    const std::uint64_t bit = std::uint64_t{1} << group;
    if ((queuedGroups & bit) || !groupUpdate[group]) return;
    queuedGroups |= bit;
    pending[pendingCount++] = groupUpdate[group];
  }
  void clear() { pendingCount = 0, queuedGroups = 0; }
};

// The rest is written for any type of context, because this header comes before the context is complete.

// For code that runs inside validation.
template <class Bit>
inline void queueGroup(auto* ctx, Bit bit) {
  ctx->groups.queue(groupNumber(bit));
  ctx->dirty.set(bit);
}

// For setters.
template <class Bit>
inline void markGroup(auto* ctx, Bit bit) {
  queueGroup(ctx, bit);
  ctx->dirty.validateNeeded = 1;
}

inline void markChanged(auto* ctx) {
  ctx->dirty.stateChanged = 1;
  ctx->dirty.validateNeeded = 1;
}

inline void markProcs(auto* ctx) {
  ctx->dirty.set(DIRTY_PROCS);
  markChanged(ctx);
}

// Records a change in one set, or takes the opposite change out of the other.
inline void delayChange(auto* ctx, std::uint32_t& now, std::uint32_t& opposite, std::uint32_t bits) {
  const std::uint32_t left = bits & ~opposite;
  opposite &= ~bits;
  if (!left) return;
  now |= left;
  ctx->dirty.validateNeeded = 1;
}

// delayEnable(ctx, &DelayedSet::capabilities, DELAY_BLEND)
inline void delayEnable(auto* ctx, std::uint32_t DelayedSet::*word, std::uint32_t bits) {
  auto& delayed = ctx->dirty.delayedEnables;
  delayChange(ctx, delayed.enabled.*word, delayed.disabled.*word, bits);
}

inline void delayDisable(auto* ctx, std::uint32_t DelayedSet::*word, std::uint32_t bits) {
  auto& delayed = ctx->dirty.delayedEnables;
  delayChange(ctx, delayed.disabled.*word, delayed.enabled.*word, bits);
}

extern "C" {
void __glZOXValidate(ContextRecord* ctx);                // the default validate procedure
void __glZOXValidateDelayedEnables(ContextRecord* ctx);  // turns delayed enables into dirty bits
void __glZOXDirtyAllHWState(ContextRecord* ctx);         // marks everything, for the chip's path
void __glMarkAllStateDirty(ContextRecord* ctx);          // the same with validateNeeded
}
