// The host's bridges above the chip, and their AGP capabilities: the chip is the AGP master, a bridge the target. North
// bridges are identified by `vendor | device << 16`, as returned by north().
#pragma once

#include "display/dolm/pci_space.h"

// Is it an integrated chipset of the chip's own vendor? These have a calibration of their own.
constexpr bool isOwnNorthBridge(std::uint32_t bridge) {
  const std::uint32_t device = bridge >> 16;
  return (bridge & 0xFFFF) == 0x1002 &&
         ((device & ~3u) == 0x5830 || (device & ~3u) == 0x5A30 || (device & ~3u) == 0x7830 || device == 0x5950);
}
inline bool isThirdAgp(const DolmContext* context) { return context->agpMajor > 2; }

extern "C" {
void DolmSetAgpTargetInfo(DolmContext* context, std::uint32_t slot, std::uint32_t offset, std::uint32_t force);
std::uint32_t DolmGetMasterOffsetToAgpCaps(DolmContext* context);
std::uint32_t DolmGetTargetOffsetToAgpCaps(DolmContext* context);
std::uint32_t dolmAgpMasterStatus(DolmContext* context);  // 0: no AGP
std::uint32_t dolmAgpTargetStatus(DolmContext* context);
std::uint32_t DolmIsAGPMasterEnabled(DolmContext* context);
std::uint32_t DolmIsAGPMasterFastWriteSupported(DolmContext* context);
std::uint32_t DolmIsAGPTargetFastWriteSupported(DolmContext* context);
std::uint32_t DolmIsPCIExpressBoard(DolmContext* context);
}
