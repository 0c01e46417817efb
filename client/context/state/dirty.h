// What changed since the last validation. A setter stores its value, marks the state group that it belongs to and goes;
// nothing is derived before a draw, a pixel operation or a query needs it.
#pragma once

#include "client/core/forward.h"

// The state groups: number, mask, bit, name. A group's number is its place in StateGroupUpdateList::groupUpdate, where
// the chip keeps the routine that brings the group up to date. Two bits share group 0; groups 5 and 30 have none.
#define STATE_GROUPS(GROUP)                  \
  GROUP(0, A, 0x2, LINE)                     \
  GROUP(0, A, 0x100000, LINE_STIPPLE_ENABLE) \
  GROUP(1, A, 0x4, POLYGON)                  \
  GROUP(2, A, 0x8, POINT)                    \
  GROUP(3, A, 0x10, PIXEL)                   \
  GROUP(4, A, 0x20, LIGHTING)                \
  GROUP(6, A, 0x40, VERTEX_ARRAYS)           \
  GROUP(7, A, 0x80, TRANSFORM)               \
  GROUP(8, A, 0x100, FOG)                    \
  GROUP(9, A, 0x200, TEXTURE)                \
  GROUP(10, A, 0x400, VIEWPORT)              \
  GROUP(11, A, 0x4000, CULL)                 \
  GROUP(12, A, 0x800, VERTEX_BLEND)          \
  GROUP(13, A, 0x1000, VERTEX_PROGRAM)       \
  GROUP(14, A, 0x2000, FRAGMENT_PROGRAM)     \
  GROUP(15, A, 0x8000, TEXGEN)               \
  GROUP(16, A, 0x10000, MATERIAL)            \
  GROUP(17, A, 0x20000, CLIP_PLANES)         \
  GROUP(18, A, 0x40000, PN_TRIANGLES)        \
  GROUP(19, B, 0x1, DEPTH)                   \
  GROUP(20, B, 0x2, SCISSOR)                 \
  GROUP(21, B, 0x4, TEXTURE_IMAGE)           \
  GROUP(22, B, 0x8, FRAGMENT_OPS)            \
  GROUP(23, B, 0x10, ALPHA_TEST)             \
  GROUP(24, B, 0x20, STENCIL)                \
  GROUP(25, B, 0x40, COLOR)                  \
  GROUP(26, B, 0x80, CURRENT)                \
  GROUP(27, B, 0x100, DRAW_BUFFER)           \
  GROUP(28, B, 0x200, BUFFERS)               \
  GROUP(29, B, 0x400, TEXTURE_ENV)           \
  GROUP(31, B, 0x800, MULTISAMPLE)           \
  GROUP(32, A, 0x200000, PIXEL_MAP)          \
  GROUP(33, B, 0x1000, REVERSE_HIZ)

constexpr int stateGroupCount = 34;

// One type for each mask, so that a bit cannot end up in the wrong one: DIRTY_LINE | DIRTY_DEPTH does not compile.
enum DirtyA : std::uint32_t {
  DIRTY_PROCS = 0x1,           // the software procedures must be picked again; no group
  DIRTY_PIXEL_PATH = 0x80000,  // always set together with DIRTY_PIXEL; no group
#define GROUP_A(bit, name) DIRTY_##name = bit,
#define GROUP_B(bit, name)
#define GROUP(number, mask, bit, name) GROUP_##mask(bit, name)
  STATE_GROUPS(GROUP)
#undef GROUP_A
#undef GROUP_B
};

enum DirtyB : std::uint32_t {
  DIRTY_FULL_PICK = 0x80000000,  // every software procedure must be picked, whatever was put off; no group
#define GROUP_A(bit, name)
#define GROUP_B(bit, name) DIRTY_##name = bit,
  STATE_GROUPS(GROUP)
#undef GROUP_A
#undef GROUP_B
#undef GROUP
};

constexpr int groupNumber(DirtyA bit) {
  switch (bit) {
#define GROUP_A(number, name) \
  case DIRTY_##name:          \
    return number;
#define GROUP_B(number, name)
#define GROUP(number, mask, bit, name) GROUP_##mask(number, name)
    STATE_GROUPS(GROUP)
#undef GROUP_A
#undef GROUP_B
    default:
      return -1;
  }
}

constexpr int groupNumber(DirtyB bit) {
  switch (bit) {
#define GROUP_A(number, name)
#define GROUP_B(number, name) \
  case DIRTY_##name:          \
    return number;
    STATE_GROUPS(GROUP)
#undef GROUP_A
#undef GROUP_B
#undef GROUP
    default:
      return -1;
  }
}

// Which parts of a group changed, for the groups whose routines look closer.
enum : std::uint32_t {
  TEST_ALPHA_CHANGED = 0x1,  // fragmentTestChanges
  TEST_STENCIL_CHANGED = 0x2,
  TEST_STENCIL_OPS_CHANGED = 0x4,

  MATRIX_TEXTURE = 0xFFFF,  // dirtyMatrix: one bit for each texture unit
  MATRIX_MODELVIEW = 0x10000,
  MATRIX_PROJECTION = 0x20000,
  MATRIX_COLOR = 0x40000,

  VERTEX_PROGRAM_CONSTANTS = 0x1,  // dirtyVertexProgramParts; the other two bits go with every change of program
  VERTEX_PROGRAM_BINDING = 0x2,
  VERTEX_PROGRAM_ALL = 0xF,

  FRAGMENT_PROGRAM_ITSELF = 0x1,  // dirtyFragmentProgramParts
  FRAGMENT_PROGRAM_PARAMETERS = 0x2,
  FRAGMENT_PROGRAM_ALL = 0x3,

  PN_TRIANGLES_ALL = 0x7,  // dirtyPNTriangleParts

  LIGHT_MODEL_AMBIENT = 0x1,  // dirtyLightModel
  LIGHT_MODEL_OR_MATERIAL = 0x4,
  LIGHT_MODEL_ALL = 0x5,

  MATERIAL_SHININESS = 0x1,  // dirtyMaterialParts
  MATERIAL_EMISSION = 0x2,
  MATERIAL_AMBIENT = 0x4,
  MATERIAL_DIFFUSE = 0x8,
  MATERIAL_SPECULAR = 0x10,
  MATERIAL_ALL = 0x1F,

  LIGHT_AMBIENT = 0x1,  // dirtyLight
  LIGHT_DIFFUSE = 0x2,
  LIGHT_SPECULAR = 0x4,
  LIGHT_COLORS = 0x7,
  LIGHT_POSITION = 0x8,
  LIGHT_SPOT_DIRECTION = 0x10,
  LIGHT_ATTENUATION = 0x20,
  LIGHT_ALL = 0x3F,

  LIGHT_SPOT_EXPONENT = 0x1,  // dirtyLightSpot
  LIGHT_SPOT_CUTOFF = 0x2,
  LIGHT_SPOT_ALL = 0x3,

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
  std::uint32_t dirtyLightModel;
  std::uint32_t dirtyMaterialParts;
  std::uint32_t dirtyLight[8];
  std::uint32_t dirtyLightSpot[8];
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
