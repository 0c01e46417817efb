// Some boards carry an AGP chip behind a PCI Express bridge of their own, which then has the AGP registers.
#include "display/dolm/dolmsteps.h"

extern "C" {

std::uint32_t DolmIsPCIEToAGPBridgePresent(DolmContext* context) {
  constexpr std::uint32_t present = 0x5A;
  vWrite_BrindleMmReg(context->asic.registers, 0, ~0u);
  return (ulRead_BrindleMmReg(context->asic.registers, 0) & 0xFF) == present;
}

std::uint32_t DolmSetBrindleCapTable(DolmContext* context) {
  DolmAsicRecord* asic = &context->asic;
  if (!DolmIsPCIEToAGPBridgePresent(context)) {
    DolmUnSetCaps(asic, CAP_BRIDGE);
    return DOLM_SUCCESS;
  }
  for (const int capability :
       {int{CAP_BRIDGE}, int{CAP_AGP}, 4, 5, 6, 7, int{CAP_AGP_WRITE}, int{CAP_FAST_WRITE}, 66, 136, 147, 183})
    DolmSetCaps(asic, capability);
  DolmUnSetCaps(asic, 97);
  DolmUnSetCaps(asic, CAP_CONFIG_RESET);
  return DOLM_SUCCESS;
}
}
