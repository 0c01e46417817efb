#include "platform/chip/decoder.h"

#include <cassert>

namespace chip {

void Decoder::onWrite(std::uint32_t first, std::uint32_t last, RegisterHandler handler) {
  for (std::uint32_t address = first; address <= last; address += 4) {
    assert(!registers[address / 4] && "two units want the same register");
    registers[address / 4] = handler;
  }
}

void Decoder::onPacket(std::uint8_t opcode, std::uint32_t fewest, std::uint32_t maximum, PacketHandler handler) {
  assert(!packets[opcode].handler && "two units want the same opcode");
  packets[opcode] = {handler, fewest, maximum};
}

}  // namespace chip
