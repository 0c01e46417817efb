// Named settings, which the host can override. The display driver's host always returns the default.
#include "display/dolm/dolmcap.h"

namespace {

struct Setting {
  const char* name;
  std::uint32_t bit, defaultValue;
};
constexpr Setting disableSettings[] = {
    {"DisableXRegisterInit", DISABLE_REGISTER_INIT, 0},
    {"DisableMemInit", DISABLE_MEMORY_INIT, 0},
    {"DisableFullAdapterInit", DISABLE_FULL_INIT, 0},
    {"DisableMultiAdapter", DISABLE_MULTI_ADAPTER, 0},
    {"DisablePllInit", DISABLE_PLL_INIT, 0},
    {"DisableAdapterInitSkip", DISABLE_INIT_SKIP, 0},
    {"DisableMammasBoy", DISABLE_CHOSEN_CLOCKS_OFF, 0},
    {"DisableSClkHalfSpeed", DISABLE_HALF_SPEED, 0},
    {"DisableChipsetFixs", DISABLE_CHIPSET_FIXES, 0},
    {"DisableAGPFW", DISABLE_FAST_WRITE, 0},
    {"DisableALIFix", DISABLE_ALI_FIX, 0},
    {"DisableProgPCILatency", DISABLE_PCI_LATENCY, 0},
    {"DisableRXConfig", DISABLE_RX, 0},
    {"DisableDynamicEnableMode", DISABLE_DYNAMIC_CLOCKS, 0},
    {"DisableHW0DebugD3Hot", DISABLE_D3HOT, 0},
    {"DisableExtendDesktop", DISABLE_EXTENDED_DESKTOP, 0},
    {"DisableTCL", DISABLE_TCL, 0},
    {"DisableAGP", DISABLE_AGP, 0},
    {"DisableDMA", DISABLE_DMA, 0},
    {"DisableWorkstation", DISABLE_WORKSTATION, 0},
    {"DisableAGPWrite", DISABLE_AGP_WRITE, 0},
    {"DisableAGPCalibrationFix", DISABLE_CALIBRATION_FIX, 0},
    {"DisableAuxwinInterrupt", DISABLE_AUXWIN, 0},
    {"DisableAltTiling", DISABLE_ALT_TILING, 1},
    {"DisablePCIConfigAsicReset", DISABLE_CONFIG_RESET, 0},
};
constexpr Setting enableSettings[] = {
    {"MobilePlatform", ENABLE_MOBILE, 0},
    {"ForceAGPFastWriteON", ENABLE_FAST_WRITE, 0},
    {"LVDSOffBeforeClearCUTOFF", ENABLE_LVDS_FIRST, 0},
};
constexpr Setting controlSettings[] = {
    {"MemInitLatencyTimer", CONTROL_LATENCY, 0},
    {"AgpLevel", CONTROL_AGP_LEVEL, 0xFFFFFFFF},
    {"AiBVersion", CONTROL_AIB_VERSION, 0},
    {"SdrDcLineSize", CONTROL_SDR_LINE, 0},
    {"WmAgpMaxIdleClk", CONTROL_IDLE_CLOCKS, 0xFFFFFFFF},
    {"MCLK", CONTROL_MCLK, 0},
    {"XCLK", CONTROL_XCLK, 0},
    {"MemChannels", CONTROL_CHANNELS, 0},
    {"CPMaxFetchReadRequest", CONTROL_FETCH, 2},
};

// Capabilities that settings remove.
constexpr struct {
  std::uint32_t bit;
  int capability;
} withdrawn[] = {
    {DISABLE_HALF_SPEED, CAP_HALF_SPEED},
    {DISABLE_EXTENDED_DESKTOP, CAP_SECOND_CONTROLLER},
    {DISABLE_WORKSTATION, CAP_WORKSTATION},
    {DISABLE_CALIBRATION_FIX, CAP_CALIBRATION_FIX},
    {DISABLE_AUXWIN, CAP_AUXWIN},
    {DISABLE_ALT_TILING, CAP_ALT_TILING},
    {DISABLE_CONFIG_RESET, CAP_CONFIG_RESET},
};

}  // namespace

extern "C" {

std::uint32_t dolmSetting(DolmContext* context, const char* name, std::uint32_t defaultValue) {
  std::uint32_t value = defaultValue;
  const auto read = context->routines.getSetting;
  return read && read(context, name, defaultValue, &value) == DOLM_SUCCESS ? value : defaultValue;
}

// The host can remove and add capabilities, whatever has been detected.
void DolmUpdateCurrentAsicCAPS(DolmContext* context) {
  std::uint32_t words[8];
  const auto read = context->routines.getSettingWords;
  if (!read) return;
  if (read(context, "AsicUnSetCaps", words, sizeof words) == DOLM_SUCCESS)
    for (int i = 0; i < 8; i++) context->asic.capabilities[i] &= ~words[i];
  if (read(context, "AsicSetCaps", words, sizeof words) == DOLM_SUCCESS)
    for (int i = 0; i < 8; i++) context->asic.capabilities[i] |= words[i];
}

void DolmReadinRegistrySetting(DolmContext* context, const DolmInitInfo* info) {
  DolmAsicRecord& asic = context->asic;
  // Earlier steps have set bits in both fields.
  for (const Setting& row : disableSettings)
    if (dolmSetting(context, row.name, row.defaultValue)) context->disabled |= row.bit;
  for (const Setting& row : enableSettings)
    if (dolmSetting(context, row.name, row.defaultValue)) context->enabled |= row.bit;
  for (const Setting& row : controlSettings)
    context->controls[row.bit] = dolmSetting(context, row.name, row.defaultValue);

  if (isDisabled(context, DISABLE_RX)) DolmSetCaps(&asic, CAP_NO_RX);
  if (isDisabled(context, DISABLE_FAST_WRITE)) DolmUnSetCaps(&asic, CAP_FAST_WRITE);
  if (isDisabled(context, DISABLE_AGP_WRITE)) DolmUnSetCaps(&asic, CAP_AGP_WRITE);
  if (context->enabled & ENABLE_FAST_WRITE) DolmSetCaps(&asic, CAP_FAST_WRITE);
  for (const auto& row : withdrawn)
    if (context->disabled & row.bit) DolmUnSetCaps(&asic, row.capability);
  if (isDisabled(context, DISABLE_AGP) || context->controls[CONTROL_AGP_LEVEL] == 0)
    for (const int capability : {CAP_FAST_WRITE, CAP_AGP_WRITE, CAP_AGP, CAP_CALIBRATION_FIX})
      DolmUnSetCaps(&asic, capability);

  enum : std::uint32_t { optionMaySkip = 1, optionNoInit = 2, optionWideGart = 4 };
  context->flags = (context->flags & ~FLAG_MAY_SKIP) | (info->options & optionMaySkip ? +FLAG_MAY_SKIP : 0u);
  if (info->options & optionNoInit)
    context->disabled |= DISABLE_MEMORY_INIT | DISABLE_FULL_INIT | DISABLE_PLL_INIT | DISABLE_DYNAMIC_CLOCKS;
  if (!(info->options & optionWideGart)) DolmUnSetCaps(&asic, CAP_WIDE_GART);
  DolmUpdateCurrentAsicCAPS(context);

  context->systemFlags &= ~(SYSTEM_NO_FAST_WRITE | SYSTEM_NO_AGP_WRITE | SYSTEM_ONE_CONTROLLER);
  if (!DolmCapsEnabled(&asic, CAP_FAST_WRITE)) context->systemFlags |= SYSTEM_NO_FAST_WRITE;
  if (!DolmCapsEnabled(&asic, CAP_AGP_WRITE)) context->systemFlags |= SYSTEM_NO_AGP_WRITE;
  if (!DolmCapsEnabled(&asic, CAP_SECOND_CONTROLLER)) context->systemFlags |= SYSTEM_ONE_CONTROLLER;
  if (isDisabled(context, DISABLE_DMA)) context->systemFlags |= SYSTEM_NO_BUS_MASTER;
}
}
