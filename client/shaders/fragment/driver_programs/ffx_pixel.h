// Fixed-function fragment programs: texture lookups, texture environments, colour sum. The translator adds per-fragment
// fog at the end.
#pragma once

#include <vector>

#include "client/context/shaders/ffx_pixel_state.h"
#include "client/context/shaders/tokens.h"
#include "client/core/gl_zox.h"

// Constants with fixed numbers: the environment colours come first.
inline constexpr std::uint32_t bumpMatrixConstant = 8;  // for unit 0
inline constexpr std::uint32_t missingCoordinateConstant = 17;
inline constexpr std::uint64_t ffxPixelConstants = 0xFFFFF;  // mask of the constants with fixed numbers

// A program that is being generated. Each unit has three temporaries: its texel, its result, and the coordinate that a
// bump map has displaced.
struct FfxPixelProgram {
  const FfxPixelState& state;
  std::vector<std::uint32_t> tokens = {};
  int previous = -1;  // unit whose result the next one uses; -1: the primary colour

  const FfxPixelUnit& unit(int i) const { return state.unit[i]; }
  bool isBumpMap(int i) const { return unit(i).mode == GL_COMBINE && unit(i).combineRGB == GL_BUMP_ENVMAP_ZOX; }

  std::uint32_t texel(int i) const { return static_cast<std::uint32_t>(i); }
  std::uint32_t result(int i) const { return static_cast<std::uint32_t>(ffxPixelUnits + i); }
  std::uint32_t displacedCoordinate(int i) const { return static_cast<std::uint32_t>(2 * ffxPixelUnits + i); }
  ILOperand incoming(std::uint32_t modifier = ilIdentitySelect) const {
    return previous < 0 ? ilSource(IL_REG_COLOR, 0, modifier) : ilSource(IL_REG_TEMP, result(previous), modifier);
  }

  void emit(std::uint32_t opcode, std::initializer_list<ILOperand> operands = {});
};

// Generates the whole program. Throws std::bad_alloc.
std::vector<std::uint32_t> writeFfxPixelProgram(const FfxPixelState& state);

// Emit a unit's texture environment, which computes its result from its texel and the previous result.
void __glZOXFFLookupFixedTexEnv(FfxPixelProgram& p, int unit);
void __glZOXFFLookupTexEnvCombine(FfxPixelProgram& p, int unit);
