#pragma once

#include "xf86.h"

constexpr std::uint32_t noGamma = 0x06419064;  // 1.0 for red, green and blue, in the format of the gamma options

extern "C" {
// Reads a register through the index and data registers.
std::uint32_t Molen_MMREADULONG_INDEX(volatile std::uint32_t* aperture, std::uint32_t index);
// 256 rows of red, green, blue and 0.
void Murk6SetGamma16Correction(XScreen* screen, int controller, const std::uint16_t (*ramp)[4]);
}
