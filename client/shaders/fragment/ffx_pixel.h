// The fragment program that the driver writes for GL's fixed function: samples, texture environments, colour sum. Fog
// that is worked out for each fragment is put behind it by the translator.
//
// Whatever changes the program must show in the key by which it is found again: state/fragment_key.h, the key of each
// texture unit, or ffxPixelKey.
#pragma once

#include "client/context/context.h"
#include "client/context/shaders/tokens.h"

// Constants with fixed numbers: the environment colours come first.
inline constexpr std::uint32_t bumpMatrixConstant = 8;  // of unit 0
inline constexpr std::uint32_t missingCoordinateConstant = 17;
inline constexpr std::uint64_t ffxPixelConstants = 0xFFFFF;  // the numbers that stay what they are

// A program while it is written. Each unit has three temporaries: its texel, its result, and the coordinate that a bump
// map has moved.
struct FfxPixelProgram {
  ContextRecord* ctx;
  ILTokenStream* stream;
  int previous = -1;  // the unit whose result the next one takes; -1: the primary colour

  int units() const { return std::min(ctx->limits.textureUnits, 8); }
  int unitsInUse() const { return std::min(units(), ctx->misc.enables.textureUnitsInUse); }
  const TextureObject* texture(int unit) const { return ctx->texture.unit[unit].current; }
  const TexEnvRecord& environment(int unit) const { return ctx->attribs.texture.unit[unit].env; }
  bool isBumpMap(int unit) const { return texture(unit) && environment(unit).isBumpMap(); }

  std::uint32_t texel(int unit) const { return static_cast<std::uint32_t>(unit); }
  std::uint32_t result(int unit) const { return static_cast<std::uint32_t>(units() + unit); }
  std::uint32_t movedCoordinate(int unit) const { return static_cast<std::uint32_t>(2 * units() + unit); }
  ILOperand incoming(std::uint32_t modifier = ilIdentitySelect) const {
    return previous < 0 ? ilSource(IL_REG_COLOR, 0, modifier) : ilSource(IL_REG_TEMP, result(previous), modifier);
  }

  void emit(std::uint32_t opcode, std::initializer_list<ILOperand> operands) const {
    ilEmit(*stream, ctx, opcode, operands);
  }
};

// Fog is worked out for each fragment, from a coordinate in a texture set.
bool fogPerFragment(const ContextRecord* ctx);

// What neither the global key nor those of the units say.
void ffxPixelKey(const ContextRecord* ctx, std::uint32_t (&key)[2]);

// Writes the whole program for the state.
void writeFfxPixelProgram(ContextRecord* ctx, ILTokenStream& stream);

// One environment: the unit's result from its texel and what comes in. `format` is the texture's base format.
void __glZOXFFLookupFixedTexEnv(const FfxPixelProgram& p, GLenum format, GLenum mode, int unit);
void __glZOXFFLookupTexEnvCombine(const FfxPixelProgram& p, int unit);
