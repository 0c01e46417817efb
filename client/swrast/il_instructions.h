// IL instructions that have files of their own.
#pragma once

#include "client/swrast/il_operands.h"

// ln(value) / ln(base); 0 for negative values. For 0 `zeroMode` selects the result.
double __glILLogBase(double value, double base, std::uint32_t zeroMode);
// What replaces an infinite result; selected by bits 16-17 of the opcode token.
constexpr double ilZeroResult(std::uint32_t token) {
  const std::uint32_t mode = token >> 16 & 3;
  return mode == IL_ZERO_LARGEST ? 3.4028234663852886e38 : mode == IL_ZERO_ZERO ? 0.0 : 0x1.Ep114;
}

ILValue ilNoise(const ILValue& at, unsigned dimension);

// DCLSAMPLER; DSX, DSY and FWIDTH; LOD, TEX and TEXLOD.
void ilDeclareSampler(ILVirtualMachine* machine, std::uint32_t token);
ILValue ilDerivative(ILVirtualMachine* machine, const ILStep& step);
ILValue ilTexture(ILVirtualMachine* machine, const ILStep& step);
