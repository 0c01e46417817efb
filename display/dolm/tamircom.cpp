// Integrated chipsets: clock gating, coherency checks with the host, and the maximum fetch size.
#include "display/dolm/dolmsteps.h"
#include "display/dolm/zyr.h"

extern "C" {

std::uint32_t SetTamirDynamicClock(DolmContext* context, volatile std::uint32_t* registers, std::uint32_t mode) {
  const DolmRegisters io(context, registers);
  if (mode > CLOCKS_GATED) return DOLM_FAILURE;
  if (mode == CLOCKS_FORCED_ON) {
    io.changePll(0x14, ~0u, 0x1000);
    io.changePll(0x0D, ~0u, 0xFFFFFFF8);
    io.changePll(0x0B, ~0u, 0xFF81FF);
    io.changePll(0x35, ~0u, 0x707);
    io.changePll(0x08, 0xFF7FFF3F, 0);
    io.changePll(0x2D, 0xFF74013F, 0);
    return DOLM_SUCCESS;
  }
  io.changePll(0x14, ~0x1000u, 0);
  io.changePll(0x0D, 0x7FFF, 0x7FF8);
  io.changePll(0x0B, 0xFF007E00, 0x1FF | (io.has(CAP_GATES_0D_21) ? 0x8000 : 0));
  io.changePll(0x35, ~0x700u, 0x7);
  io.changePll(0x08, ~0u, 0xC0);
  io.changePll(0x2D, ~0u, 0xFFEC0);
  return DOLM_SUCCESS;
}

// While these bits are set, accesses of the host are not checked for coherency.
std::uint32_t DisableTamirCoherencyChecking(volatile std::uint32_t* registers) {
  vWriteMmRegisterUlong(registers, regHostControl / 4, ulReadMmRegisterUlong(registers, regHostControl / 4) | 0x400);
  vWriteMmRegisterUlong(registers, 0x180C / 4, ulReadMmRegisterUlong(registers, 0x180C / 4) | 2);
  return DOLM_SUCCESS;
}
std::uint32_t EnableTamirCoherencyChecking(volatile std::uint32_t* registers) {
  vWriteMmRegisterUlong(registers, regHostControl / 4, ulReadMmRegisterUlong(registers, regHostControl / 4) & ~0x400u);
  vWriteMmRegisterUlong(registers, 0x180C / 4, ulReadMmRegisterUlong(registers, 0x180C / 4) & ~2u);
  return DOLM_SUCCESS;
}

std::uint32_t ulGetTamirMaxFetchSize(DolmContext* context, volatile std::uint32_t* registers) {
  const DolmRegisters io(context, registers);
  io.write(regNorthBridgeIndex, 0x1C);
  return (io.read(regNorthBridgeData) >> 4 & 0xF) == 1 ? 1 : context->controls[CONTROL_FETCH];
}

void DOLM_SetMAXFetchSize(DolmContext* context, volatile std::uint32_t* registers) {
  const DolmRegisters io(context, registers);
  std::uint32_t size = context->controls[CONTROL_FETCH];
  if (north(context) == 0x164710B9)
    size = context->asic.fetchKind == 1 ? 0 : context->asic.fetchKind == 2 ? 1 : 2;
  else if (io.has(CAP_HEMLO))
    size = 1;
  else if (io.has(CAP_TAMIR))
    size = ulGetTamirMaxFetchSize(context, registers);
  io.change(regRingControl, ~(3u << 18), (size & 3) << 18);
}
}
