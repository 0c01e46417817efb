// Steps of the library's entry points. They use the register aperture that the host has mapped, and return a DolmResult
// unless noted otherwise.
#pragma once

#include "display/dolm/dolmio.h"
#include "display/dolm/vbios.h"

extern "C" {
// Setup for the host, and shutdown.
std::uint32_t DOLM_Sorvan_SetupASIC(DolmContext* context, volatile std::uint32_t* registers);
std::uint32_t Dolm_Sorvan_AsicShutDown(DolmContext* context, volatile std::uint32_t* registers, std::uint32_t flags);
std::uint32_t Dolm_Sorvan_QueryGUIStatus(DolmContext* context, volatile std::uint32_t* registers);  // 1: busy
void TurnOff_HalfSpeed(DolmContext* context);
void TurnON_HalfSpeed(DolmContext* context, volatile std::uint32_t* registers, std::uint32_t value);

// Initialisation without running the BIOS.
std::uint32_t LumodolmNoBiosInitializeAdapter(DolmContext* context, volatile std::uint32_t* registers);
std::uint32_t QUARZ_NoBiosInitializeAdapter(DolmContext* context, volatile std::uint32_t* registers);

// Memory. The sizing routine returns the size; 0: no memory found.
std::uint32_t TavikQuarz_ulNoBiosMemoryConfigAndSize(DolmContext* context, volatile std::uint32_t* registers);
std::uint32_t ReserveMCAddressRange(DolmContext* context, DolmRange* request, std::uint32_t flags);
std::uint32_t QueryMCAddressRange(DolmContext* context, DolmRange* request, std::uint32_t id);

// Clocks, resets, power.
std::uint32_t DOLM_SetDynamicClock(DolmContext* context, volatile std::uint32_t* registers, std::uint32_t mode);
std::uint32_t DOLM_Sorvan_ResetAndInitGUI(DolmContext* context, volatile std::uint32_t* registers);
std::uint32_t DOLM_DornaRecoveryBegin(DolmContext* context, volatile std::uint32_t* registers);
std::uint32_t DOLM_DornaRecoveryEnd(DolmContext* context, volatile std::uint32_t* registers, std::uint32_t success);
std::uint32_t Dolm_Sorvan_Powerdown(DolmContext* context, volatile std::uint32_t* registers, std::uint32_t* saved);
std::uint32_t Dolm_Sorvan_Powerup(DolmContext* context, volatile std::uint32_t* registers, std::uint32_t* saved);

// The video BIOS. Tables are identified by list and index. The caller must release each with QUARZ_ReleaseTable.
std::uint32_t QUARZ_CheckQuarzBiosSupport(DolmContext* context);  // 1: the BIOS has such tables
void DolmCheckRomlength_HeaderOffset(DolmContext* context, DolmAsicRecord* asic);
std::uint32_t QUARZ_Load_RomImage(DolmContext* context, DolmAsicRecord* asic);
std::uint8_t* QUARZ_GetTablePointer(DolmContext* context, std::uint32_t list, std::uint32_t index,
                                    std::uint32_t maximumRevision);
void QUARZ_ReleaseTable(DolmContext* context, std::uint8_t* table);
std::uint32_t QUARZ_CheckVBIOSTableRevision(DolmContext* context, std::uint32_t offset, std::uint32_t maximumRevision);
std::uint32_t QUARZ_QueryTableRevision(DolmContext* context, DolmTableRequest* request);
std::uint32_t QUARZ_ExecuteBIOSTable(DolmContext* context, DolmTableRequest* request);
std::uint32_t QUARZ_CheckVBIOSInfo(DolmContext* context);
std::uint32_t QUARZ_CheckForTarnexBoard(DolmContext* context);
void QUARZ_CheckExtPwrConnect(DolmContext* context);
std::uint32_t QUARZ_InitFanCntl(DolmContext* context);
void QUARZ_Check_BIOSReserveFB_BLOCK(DolmContext* context);
std::uint32_t QUARZ_QueryBIOSReserveFB(DolmContext* context, DolmReserve* request);
std::uint32_t COM_CheckVBIOSInfo(DolmContext* context, DolmAsicRecord* asic);
std::uint32_t COM_QueryBIOSReserveFB(DolmContext* context, DolmReserve* request);
std::uint32_t vGetRomBiosTableStructure(DolmContext* context, const LegacyHeader& header, std::uint32_t slot,
                                        void* buffer, std::uint32_t size);
}
