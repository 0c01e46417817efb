// Steps that are still being built: each fails until it exists.
#include "display/dolm/dolm.h"

#define MISSING(name) \
  extern "C" [[gnu::weak]] std::uint32_t name() { return DOLM_FAILURE; }
MISSING(LumodolmNoBiosInitializeAdapter)
MISSING(DOLM_Sorvan_SetupASIC)
MISSING(DOLM_Sorvan_ResetAndInitGUI)
MISSING(Dolm_Sorvan_AsicShutDown)
MISSING(Dolm_Sorvan_QueryGUIStatus)
MISSING(Dolm_Sorvan_Powerup)
MISSING(Dolm_Sorvan_Powerdown)
MISSING(DOLM_DornaRecoveryBegin)
MISSING(DOLM_DornaRecoveryEnd)
MISSING(DOLM_SetDynamicClock)
MISSING(ReserveMCAddressRange)
MISSING(QueryMCAddressRange)
extern "C" [[gnu::weak]] std::uint32_t DolmSetBrindleCapTable(DolmContext*) { return DOLM_SUCCESS; }
MISSING(TavikQuarz_ulNoBiosMemoryConfigAndSize)
