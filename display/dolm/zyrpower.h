// DolmContext::saved contains the registers that lower power states and the complete reset lose. Each value belongs to
// a flag, which is set while the value is saved: a second power-down must not save what the first one has changed.
#pragma once

#include "display/dolm/zyr.h"

enum DolmSavedWord : std::uint32_t {
  SAVED_NORTH = 0,          // 64 words
  SAVED_BIOS_SCRATCH = 64,  // 8 words
  SAVED_OVERLAY_BASE = 72,
  SAVED_ENGINE_SCRATCH = 74,  // 6 words
  SAVED_SCRATCH_ADDRESS = 80,
  SAVED_SCRATCH_MASK = 81,
  SAVED_SOFT_RESETS = 84,
  SAVED_PLL_0D = 85,
  SAVED_PLL_12 = 86,
  SAVED_PLL_08 = 87,
  SAVED_PLL_2D = 88,
  SAVED_PLL_15 = 89,
  SAVED_PLL_14 = 90,
  SAVED_PLL_01 = 91,
  SAVED_PLL_1F = 92,
  SAVED_HARDWARE_RESETS = 93,
  SAVED_PANEL = 94,  // 3 words
  SAVED_PLL_35 = 97,
  SAVED_MEMORY_SYNC = 98,  // 2 words
  SAVED_PLL_34 = 102,
  SAVED_AGP_BASE = 104,
  SAVED_AGP_CONTROL = 105,
  SAVED_PLL_16 = 106,
  SAVED_HOST_CONTROL = 107,
  SAVED_DISPLAY_LAYOUT = 108,
  SAVED_TRANSMITTER = 109,
  SAVED_MEMORY_SIZE = 110,
  SAVED_FRAME_BUFFER = 111,
  SAVED_PLL_0A = 112,
  SAVED_FLAGS = 113,
};

enum DolmSavedFlag : std::uint32_t {  // in SAVED_FLAGS
  POWER_MEMORY_SYNC = 0x1,
  POWER_CORE_CLOCKS = 0x2,
  POWER_DISPLAY_CLOCKS = 0x4,
  POWER_PLL_15_SET = 0x8,
  POWER_PLL_14_CHANGED = 0x10,
  POWER_PLL_01_CLEARED = 0x20,
  POWER_PLL_1F_SET = 0x40,
  POWER_SOFT_RESETS = 0x80,
  POWER_HARDWARE_RESETS = 0x100,
  POWER_LIGHT_STATE = 0x200,
  POWER_DEEP_STATE = 0x400,
  POWER_AGP = 0x800,
  POWER_BIOS_SCRATCH = 0x1000,
  POWER_MOBILE_AGP = 0x2000,
  POWER_PLL_01_AGP = 0x4000,
  POWER_DISPLAY_LAYOUT = 0x8000,
  POWER_NORTH = 0x20000,
  POWER_MISC = 0x40000,
  POWER_SYSTEM = 0x80000,
  POWER_ENGINE_SCRATCH = 0x100000,
  POWER_TRANSMITTER = 0x200000,
  POWER_INTEGRATED_MEMORY = 0x400000,
  POWER_PANEL = 0x800000,
  POWER_MEMORY_CLOCKS = 0x1000000,
};

// The steps of power-down and power-up, in the order in which they run.
extern "C" {
std::uint32_t IsTMDSOutputEnabled(DolmContext* context);
void D1D2PowerDownTMDS(DolmContext* context);
void D3PowerDownTMDS(DolmContext* context);
void DOLM_Set_Register(DolmContext* context);
void DOLM_Save_MC_CHP_IO_CNTL(DolmContext* context, std::uint32_t* saved);
void DOLM_ForceCoreClocks(DolmContext* context, std::uint32_t* saved);
void DOLM_ForceDisplayClocks(DolmContext* context, std::uint32_t* saved);
void DOLM_ForceMemoryClocks(DolmContext* context, std::uint32_t* saved);
void DOLM_EnableSystemPwrMgmt(DolmContext* context, std::uint32_t* saved);
void DOLM_SetMiscRegisters(DolmContext* context, std::uint32_t* saved);
void DOLM_EnableMobileAGPPLLCNTL(DolmContext* context, std::uint32_t* saved);
void DOLM_SetPowerManagementMode(DolmContext* context);
void DOLM_ClearSoftResets(DolmContext* context, std::uint32_t* saved);
void DOLM_SetHardwareResets(DolmContext* context, std::uint32_t* saved);
void DOLM_DisableCRTCs(DolmContext* context);
void DOLM_PrepDx(DolmContext* context, std::uint32_t* saved);
void DOLM_SaveBridgePCICfgSpace(DolmContext* context, std::uint32_t* saved);
void Dolm_Save_UMA_Registers(DolmContext* context, std::uint32_t* saved);
void DOLM_SaveAgpReg(DolmContext* context, std::uint32_t* saved);
void Dolm_Save_GUI_Scratch_Register(DolmContext* context, std::uint32_t* saved);
void Dolm_Save_BIOS_Scratch_Register(DolmContext* context, std::uint32_t* saved);
void Dolm_Save_LVDS_Registers(DolmContext* context, std::uint32_t* saved);

void DOLM_RestoreBridgePCICfgSpace(DolmContext* context, std::uint32_t* saved);
void Dolm_Restore_UMA_Registers(DolmContext* context, std::uint32_t* saved);
void Dolm_Restore_BIOS_Scratch_Register(DolmContext* context, std::uint32_t* saved);
void Dolm_Restore_LVDS_Registers(DolmContext* context, std::uint32_t* saved);
void DOLM_RestoreHardwareReset(DolmContext* context, std::uint32_t* saved);
void DOLM_Clear_Bits_For_Powerup(DolmContext* context);
void DOLM_RestoreAgpReg(DolmContext* context, std::uint32_t* saved);
void DOLM_Set_AIC_CTRL(DolmContext* context);
void Dolm_Restore_GUI_Scratch_Register(DolmContext* context, std::uint32_t* saved);
void DOLM_RestoreSoftResets(DolmContext* context, std::uint32_t* saved);
void DOLM_RestoreMobileAGPPLLCNTL(DolmContext* context, std::uint32_t* saved);
void DOLM_RestoreMiscRegisters(DolmContext* context, std::uint32_t* saved);
void DOLM_RestoreSystemPwrMgmtRegs(DolmContext* context, std::uint32_t* saved);
void DOLM_Restore_MC_CHP_IO_CNTL(DolmContext* context, std::uint32_t* saved);
void DOLM_RestoreCoreClocks(DolmContext* context, std::uint32_t* saved);
void DOLM_RestoreDisplayClocks(DolmContext* context, std::uint32_t* saved);
void DOLM_ReSet_Register(DolmContext* context);
}
