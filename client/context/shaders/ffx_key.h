// The key that names the fixed-function vertex program which the current state needs. Nobody computes it as a whole:
// whoever changes state keeps its own bits up to date.
#pragma once

#include <cstdint>

enum : std::uint8_t {
  FFX_PRIMITIVE_CLASS = 0x3,  // flags[0]: 0 ordinary, 1 emulated lines and fills, 2 sprites and attenuated points
  FFX_LOCAL_VIEWER = 0x4,
  FFX_MVP_IDENTITY = 0x8,
  FFX_BLENDED = 0x10,
  FFX_RESCALE_NORMAL = 0x20,
  FFX_TEXGEN_NEEDS_EYE = 0x40,
  FFX_NORMALIZE = 0x80,

  FFX_POINT_ATTENUATION = 0x1,  // flags[1]
  FFX_WEIGHT_SUM_UNITY = 0x2,
  FFX_EYE_COORDINATES = 0x4,
  FFX_TWO_VERTEX_UNITS = 0x8,
  FFX_WEIGHT_COUNT = 0x70,
  FFX_SOURCE_UNIT0 = 0x80,

  FFX_SOURCE_UNIT1 = 0x1,  // flags[2]
  FFX_FRAGMENT_PROGRAM = 0x2,
  FFX_FRAGMENT_READS_FOG = 0x4,
  FFX_FRAGMENT_READS_POSITION = 0x8,
  FFX_LIGHTING = 0x10,
  FFX_SEPARATE_SPECULAR = 0x20,
  FFX_TWO_SIDE = 0x40,
  FFX_SPECULAR_OUTPUT = 0x80,

  FFX_COPY_SECONDARY = 0x1,  // flags[3]
  FFX_FOG_MODE = 0x6,        // 1 GL_EXP, 2 GL_EXP2, 3 GL_LINEAR
  FFX_FOG_COORDINATE = 0x8,
  FFX_PASS_THROUGH = 0x10,  // not the key of a state: vertices come transformed
  FFX_PN_TRIANGLES = 0x20,
  FFX_SUMMED_AMBIENT = 0x40,
  FFX_SOURCE_UNIT3 = 0x80,

  FFX_FOG_SET = 0x7,  // fogRouting: the texture set that carries the fog coordinate
  FFX_FOG_PER_FRAGMENT = 0x8,
};

// How a vertex comes in and goes out. Registers are counted over what is there, so every absence shifts the others.
enum : std::uint16_t {
  FFX_LAYOUT_SECONDARY = 0x1,  // outputs
  FFX_LAYOUT_BACK = 0x2,
  FFX_LAYOUT_POINT_SIZE = 0x4,
  FFX_LAYOUT_FOG_COORDINATE = 0x8,  // the source of fog, wherever it is worked out
  FFX_LAYOUT_ARRAYS = 0x10,
  FFX_LAYOUT_NORMAL = 0x20,  // inputs
  FFX_LAYOUT_FOG = 0x40,
  FFX_LAYOUT_SOURCE_UNIT2 = 0x80,
  FFX_LAYOUT_FOG_SET = 0xF00,  // one more than the set that a fragment program takes it in
  FFX_LAYOUT_POSITION_SET = 0xF000,

  FFX_TEXTURE_COMPLETE = 0x1,  // texture[unit]
  FFX_TEXTURE_MATRIX = 0x2,
  FFX_TEXTURE_MODES = 0x3FFC,  // three bits each for S, T, R, Q
  FFX_TEXTURE_OUTPUT = 0x4000,
  FFX_TEXTURE_INPUT = 0x8000,
};

// Compared byte for byte by the program cache.
struct FfxProgramKey {
  std::uint8_t flags[4];
  std::uint8_t textureUnits;
  std::uint8_t fogRouting;
  std::uint16_t layout;
  std::uint16_t texture[8];
  std::uint32_t objectSpace;  // lights are brought to the object
  std::uint32_t materialSources;
  std::uint16_t lights[8];
};

static_assert(sizeof(FfxProgramKey) == 48);

inline void setFfxBit(std::uint8_t& byte, std::uint8_t bit, bool on) { byte = on ? byte | bit : byte & ~bit; }
inline void setFfxBit(std::uint16_t& word, std::uint16_t bit, bool on) { word = on ? word | bit : word & ~bit; }
