// What the chips can do, and the settings that change it.
#pragma once

#include <initializer_list>

#include "display/dolm/dolm.h"

enum DolmCapability : int {
  CAP_AGP = 1,
  CAP_SECOND_CONTROLLER = 2,
  CAP_PCI_EXPRESS = 8,
  CAP_BRIDGE = 9,  // the chip sits behind a PCI Express to AGP bridge
  CAP_AGP_1X = 24,
  CAP_AGP_2X = 25,
  CAP_AGP_4X = 26,
  CAP_AGP_8X = 27,
  CAP_MULTI_FUNCTION = 42,
  CAP_AGP_WRITE = 43,
  CAP_WORKSTATION = 46,
  CAP_POWER_CONNECTOR = 49,
  CAP_MOBILE = 60,
  CAP_TABLE_2 = 65,
  CAP_AGP_CAPABILITY = 74,
  CAP_INTEGRATED = 83,
  CAP_FAST_WRITE = 93,
  CAP_HALF_SPEED = 107,
  CAP_NO_RX = 116,
  CAP_CLOCK_CHECK = 125,
  CAP_TAVIK_MEMORY = 127,
  CAP_TAVIK = 131,
  CAP_QUARZ = 132,  // the BIOS has command and data tables
  CAP_CALIBRATION_FIX = 134,
  CAP_NORTH_CALIBRATION = 143,
  CAP_AUXWIN = 150,
  CAP_FERRON = 154,
  CAP_TUNING = 155,
  CAP_TAMIR = 156,  // an integrated chipset that checks coherency
  CAP_ALT_TILING = 157,
  CAP_CONFIG_RESET = 160,
  CAP_169 = 169,
  CAP_WIDE_BARS = 170,
  CAP_WORKSTATION_LISTED = 171,
  CAP_HEMLO = 173,  // another integrated chipset
};

// DolmContext::disabled and enabled
enum DolmDisable : std::uint32_t {
  DISABLE_REGISTER_INIT = 0x2,
  DISABLE_MEMORY_INIT = 0x4,
  DISABLE_FULL_INIT = 0x8,
  DISABLE_MULTI_ADAPTER = 0x10,
  DISABLE_PLL_INIT = 0x20,
  DISABLE_INIT_SKIP = 0x40,
  DISABLE_CHOSEN_CLOCKS_OFF = 0x80,
  DISABLE_AGP = 0x100,
  DISABLE_DMA = 0x400,
  DISABLE_HALF_SPEED = 0x800,
  DISABLE_CHIPSET_FIXES = 0x1000,
  DISABLE_AGP_WRITE = 0x2000,
  DISABLE_FAST_WRITE = 0x4000,
  DISABLE_ALI_FIX = 0x8000,
  DISABLE_EXTENDED_DESKTOP = 0x10000,
  DISABLE_PCI_LATENCY = 0x20000,
  DISABLE_RX = 0x40000,
  DISABLE_DYNAMIC_CLOCKS = 0x80000,
  DISABLE_D3HOT = 0x100000,
  DISABLE_TCL = 0x200000,
  DISABLE_WORKSTATION = 0x400000,
  DISABLE_CALIBRATION_FIX = 0x800000,
  DISABLE_AUXWIN = 0x1000000,
  DISABLE_ALT_TILING = 0x2000000,
  DISABLE_CONFIG_RESET = 0x4000000,

  ENABLE_MOBILE = 0x1,
  ENABLE_FAST_WRITE = 0x2,
  ENABLE_SAVE_NORTH = 0x4,
  ENABLE_LVDS_FIRST = 0x8,
};
enum DolmControl : int {
  CONTROL_LATENCY,
  CONTROL_AGP_LEVEL,
  CONTROL_AIB_VERSION,
  CONTROL_SDR_LINE,
  CONTROL_IDLE_CLOCKS,
  CONTROL_MCLK,
  CONTROL_XCLK,
  CONTROL_CHANNELS,
  CONTROL_FETCH,
};

struct DolmRow {
  std::uint64_t family, deviceId, revisionKey, ordinal;
  const std::uint32_t* capabilities;
  std::uint64_t name, alternateMask;
};

std::uint32_t north(const DolmContext* context);  // vendor OR device << 16
bool hasAny(const DolmContext* context, std::initializer_list<int> capabilities);
inline bool isDisabled(const DolmContext* context, DolmDisable bit) { return context->disabled & bit; }

extern "C" {
void DolmSetCaps(DolmAsicRecord* record, int capability);
void DolmUnSetCaps(DolmAsicRecord* record, int capability);
std::uint32_t DolmCapsEnabled(const DolmAsicRecord* record, int capability);
std::uint32_t Dolm_PreInit_AsicCaps(DolmContext* context, DolmAsicRecord* record);
std::uint32_t DolmInitCapTable(DolmContext* context);
std::uint32_t Sorvan_FindAsicRevID(DolmContext* context);
void DolmInit_Current_AsicCaps(DolmAsicRecord* record, const DolmRow* row);
std::uint32_t DolmSetAsicCapTable(DolmContext* context, DolmAsicRecord* record);
// Writes family, device id, revision key, ordinal and the four words of the bitmap.
std::uint32_t DolmQuerySpecificAsicCaps(std::uint64_t* out, std::uint32_t deviceId, std::uint32_t revisionKey);
std::uint32_t dolmSetting(DolmContext* context, const char* name, std::uint32_t defaultValue);
void DolmUpdateCurrentAsicCAPS(DolmContext* context);
void DolmReadinRegistrySetting(DolmContext* context, const DolmInitInfo* info);
std::uint32_t DolmCheckNorthAndSouthBridgeInfo(DolmContext* context);
std::uint32_t DolmCheckASICInfo(DolmContext* context);
std::uint32_t DolmCheckChipSetInfo(DolmContext* context);
std::uint32_t DolmCheckAsic64bitBars(DolmContext* context);
std::uint32_t DolmSetBrindleCapTable(DolmContext* context);
std::uint32_t DolmSetupChipsetRegisters(DolmContext* context, std::uint32_t value);
std::uint32_t DolmSetOptimalNB(DolmContext* context);
void DOLMCheckForcedAGPSpeed(DolmContext* context);
const char* dolmRowName(const DolmRow* row);
}
