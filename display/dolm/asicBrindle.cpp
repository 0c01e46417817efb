// Some boards have an AGP chip behind a PCI Express bridge of their own. The AGP registers are then in that bridge.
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
       {CAP_BRIDGE, CAP_AGP, CAP_AGP_TRAIT_4, CAP_AGP_TRAIT_5, CAP_AGP_TRAIT_6, CAP_AGP_WRITE_2, CAP_AGP_WRITE,
        CAP_FAST_WRITE, CAP_AGP_TRAIT_66, CAP_AGP_TRAIT_136, CAP_ALIGNED_MEMORY, CAP_AGP_PADS})
    DolmSetCaps(asic, capability);
  DolmUnSetCaps(asic, CAP_D3HOT);
  DolmUnSetCaps(asic, CAP_CONFIG_RESET);
  return DOLM_SUCCESS;
}
}
