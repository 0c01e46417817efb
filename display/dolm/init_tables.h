// Executes the initialisation tables of a legacy BIOS. The tables are not trusted: every entry is read within the
// image's bounds, and every loop has a limit.
#pragma once

#include "display/dolm/zyr.h"

// Entries of a register table begin with a 16-bit word: operation and register.
constexpr std::uint32_t longestEntry = 10;
constexpr std::uint32_t entryKind(std::uint32_t word) { return word >> 13; }
constexpr std::uint32_t entryRegister(std::uint32_t word) { return word & 0x1FFC; }

// Tables that run before and after the memory is sized. Offsets in the image; 0: none.
struct InitTables {
  std::uint32_t memoryType = 0, beforeMemory = 0, afterMemory = 0;
};

// The PLL values for clocks that the host has chosen.
struct ChosenClocks {
  std::uint32_t dividers, engineControl, enginePost, memoryControl, memoryPost, refresh;
};

constexpr std::uint32_t sgramTableSize = 600;
struct SgramTable {
  std::uint8_t bytes[sgramTableSize];
};

extern "C" {
// Executes one entry and returns its length; 0: end of the table. `result` is DOLM_FAILURE if a wait has timed out.
std::uint32_t Sorvandolm_ulREV3_5Decoder(DolmContext* context, volatile std::uint32_t* registers,
                                         const std::uint8_t* entry, std::uint32_t* result);
// `force` runs the table even if register initialisation is disabled, and without the checks of its revision and
// entries.
std::uint32_t LumodolmNoBiosExtendedRegisterInitialization(DolmContext* context, volatile std::uint32_t* registers,
                                                           std::uint32_t table, std::uint32_t force);
std::uint32_t Lumodolm_ulWalkTable(DolmContext* context, std::uint32_t table);  // the offset after it; 0: no end found
void LumodolmGetInitTables(DolmContext* context, const LegacyHeader& header, InitTables* tables);
std::uint32_t Sorvandolm_usMultiMemTypeBIOSSuppport(DolmContext* context, const LegacyHeader& header,
                                                    std::uint32_t kind);

std::uint32_t Lumodolm_boolNoBiosInitializePLL(DolmContext* context, volatile std::uint32_t* registers,
                                               std::uint32_t table, std::uint32_t block);  // 0: failed
std::uint32_t Lumodolm_ulNoBiosInitializePllInterpreter(DolmContext* context, volatile std::uint32_t* registers,
                                                        const std::uint8_t* entry, const ChosenClocks* clocks);

std::uint32_t Sorvandolm_usCalculatePostDiv(std::uint32_t clock);
std::uint32_t Sorvandolm_ulCalculatePllCntl(std::uint32_t clock, std::uint32_t post);
std::uint32_t Sorvandolm_bQueryMemStep(DolmContext* context);
void Lumodolm_vCalculateEngineClock(DolmContext* context, std::uint32_t block, std::uint32_t clock, ChosenClocks* out);
void Lumodolm_vCalculateMemoryClock(DolmContext* context, std::uint32_t block, std::uint32_t clock, ChosenClocks* out);

std::uint32_t Sorvandolm_boolWaitForMcStatus(DolmContext* context, volatile std::uint32_t* registers);
std::uint32_t Sorvandolm_boolWaitForMcIdle(DolmContext* context, volatile std::uint32_t* registers);

// Devices on the board.
std::uint32_t Dolm_ProgramI2C(DolmContext* context, volatile std::uint32_t* registers, std::uint32_t line,
                              std::uint32_t clockPin, std::uint32_t dataPin, std::uint32_t address,
                              const std::uint8_t* data, std::uint32_t length);
std::uint32_t Dolm_InitExtSpreadSpectrum(DolmContext* context, volatile std::uint32_t* registers,
                                         const LegacyHeader& header);
std::uint32_t Dolm_InitExtTMDS(DolmContext* context, volatile std::uint32_t* registers, const LegacyHeader& header);
std::uint32_t Dolm_InitFanCntl(DolmContext* context, volatile std::uint32_t* registers, const LegacyHeader& header);
std::uint32_t Dolm_InitBridget(DolmContext* context, const LegacyHeader& header);
std::uint32_t Lumodolm_ulNoBiosBridgetRegisterInitializationInterpreter(DolmContext* context, std::uint32_t table);

// Memory.
std::uint32_t Sorvandolm_boolReadSgramResetTable(DolmContext* context, const LegacyHeader& header, SgramTable* table);
void Lumodolm_vResetSGRAM(DolmContext* context, volatile std::uint32_t* registers, const SgramTable* table);
void Molendolm_vGetMemSync(volatile std::uint32_t* registers, std::uint32_t fields[2]);
void Molendolm_vSetMemSync(volatile std::uint32_t* registers, const std::uint32_t fields[2]);
}

bool clockStopped(const DolmRegisters& io);
// Calls the sizing routine for the chip's memory controller. Returns the size; 0: no memory found.
std::uint32_t sizeMemory(DolmContext* context, volatile std::uint32_t* registers, const LegacyHeader& header);
