// The fixed-function fragment stage in one word: what the chip's pixel shaders are looked up by. Each derived bit has
// one function here, and every setter, push, pop and program change that can alter the bit calls it.
#pragma once

#include "client/core/forward.h"

enum : std::uint32_t {
  KEY_FOG = 0x1,
  KEY_TWO_SIDE = 0x2,
  KEY_COLOR_SUM = 0x4,
  KEY_CHOSEN_SHADER = 0x20,     // a driver's own, not one for the state
  KEY_SECONDARY_SOURCE = 0x8,  // a combiner takes the secondary colour
  KEY_DRAW_BUFFERS = 0x3FFFC0,  // drawnBufferMask
  KEY_DRAW_BUFFERS_SHIFT = 6,
  KEY_FOG_MODE = 0x1800000,  // 0 GL_LINEAR, 1 GL_EXP, 2 GL_EXP2
  KEY_FOG_MODE_SHIFT = 23,
};

// Fog applies when it was asked for and no fragment program or GLSL fragment shader is in use. Sets
// ENABLE_FOG_IN_EFFECT and the key's bit and says whether they changed.
bool updateFogInEffect(ContextRecord* ctx);
void updateTwoSideKey(ContextRecord* ctx);
void updateColorSumKey(ContextRecord* ctx);
void updateSecondarySourceKey(ContextRecord* ctx);
void updateDrawBuffersKey(ContextRecord* ctx);
void updateFogModeKey(ContextRecord* ctx);
