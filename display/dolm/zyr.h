// Routines that the files of the chip families share.
#pragma once

#include "display/dolm/dolmsteps.h"

inline bool engineBusy(volatile std::uint32_t* registers) {
  return ulReadMmRegisterUlong(registers, regEngineStatus / 4) >> 31;
}
// Does the chip have the clock gates of the newest generations?
inline bool hasNewClocks(const DolmContext* context) {
  return hasAny(context, {CAP_STAGED_RESET, CAP_I2C_LINES, CAP_FERRON});
}

inline std::uint32_t initialiseAdapter(DolmContext* context, volatile std::uint32_t* registers) {
  return DolmCapsEnabled(&context->asic, CAP_QUARZ) ? QUARZ_NoBiosInitializeAdapter(context, registers)
                                                    : LumodolmNoBiosInitializeAdapter(context, registers);
}

// Result of the initialisation after the memory has been sized. Fails if the size is 0 or the frame buffer has no
// address.
std::uint32_t memoryResult(DolmContext* context, std::uint32_t size);

void setUpFerron(const DolmRegisters& io, DolmContext* context, volatile std::uint32_t* registers);

enum DolmRangeId : std::uint32_t { RANGE_FRAME_BUFFER = 1 };
enum DolmRangeFlag : std::uint32_t { RANGE_PREFER_START = 1, RANGE_ONLY_START = 2 };

extern "C" {
std::uint32_t DolmIsPCIEToAGPBridgePresent(DolmContext* context);

std::uint32_t SetTamirDynamicClock(DolmContext* context, volatile std::uint32_t* registers, std::uint32_t mode);
std::uint32_t DisableTamirCoherencyChecking(volatile std::uint32_t* registers);
std::uint32_t EnableTamirCoherencyChecking(volatile std::uint32_t* registers);
std::uint32_t ulGetTamirMaxFetchSize(DolmContext* context, volatile std::uint32_t* registers);
void DOLM_SetMAXFetchSize(DolmContext* context, volatile std::uint32_t* registers);

void Sorvan_SetAGPMaxIdleClocks(DolmContext* context, volatile std::uint32_t* registers, std::uint32_t clocks);
void Setup_BUS_CNTL_CONFIG_CNTL(DolmContext* context, volatile std::uint32_t* registers);
void Setup_Tavik_ASIC(DolmContext* context, volatile std::uint32_t* registers);
void Setup_Sorvan_ASIC(DolmContext* context, volatile std::uint32_t* registers);

std::uint32_t DOLM_ResetGUIEngine(DolmContext* context);
std::uint32_t DOLM_CompleteResetGUIEngine(DolmContext* context);
void Sorvan_GaSoftReset(DolmContext* context, volatile std::uint32_t* registers, std::uint32_t value);
std::uint32_t Dolm_CompleteASICReset(DolmContext* context, volatile std::uint32_t* registers, std::uint8_t* buffer);
}
