// Setup that only Ferron chips need.
#include "client/context/chip/register_fields.h"
#include "display/dolm/zyr.h"

void setUpFerron(const DolmRegisters& io, DolmContext* context, volatile std::uint32_t* registers) {
  if (io.has(CAP_DELAYS)) {
    io.changePll(0x1E, 0xDEFFFFFF, 0x1E000007);
    io.changePll(0x24, 0xD1BFFFFF, 0x59800000);
  }
  constexpr std::uint32_t tilings[4] = {0, 3, 6, 7};
  const std::uint32_t pipes = io.read(regPipesFused) >> 12 & 3;
  io.write(REG_PASS_PIPES, (2u << pipes) - 1);
  io.write(REG_TILE_CONFIG, packField(TILE_PIPES, tilings[pipes]) | TILE_START);
  Dolm_Sorvan_WaitForIdle(context, registers);
  io.setBits(0x170C, 0x80000000);
  if (io.has(CAP_ALT_TILING)) {
    io.setBits(REG_TILE_CONFIG, 0x800000);
    Dolm_Sorvan_WaitForIdle(context, registers);
  }
  io.setBits(reg3428, 0x20000);
}
