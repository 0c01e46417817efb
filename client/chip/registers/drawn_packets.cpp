#include "client/context/chip/drawn_packets.h"

#include "client/chip/arrays/stream_packets.h"
#include "client/chip/immediate/entries.h"

namespace {

bool loadsState(std::uint32_t header, std::uint32_t count) {
  if (packetType(header) != PacketType::registers) {
    const std::uint32_t opcode = packetOpcode(header);
    return opcode == OP_NOP || opcode == OP_STREAMS;
  }
  const std::uint32_t first = firstRegister(header), end = first + 4 * (isPort(header) ? 1 : count);
  const auto writes = [&](std::uint32_t address) { return first <= address && address < end; };
  return !writes(REG_PRIMITIVE) && !writes(REG_INNER_BUFFER);
}

}  // namespace

bool drawsAnything(const std::uint32_t* packets, const std::uint32_t* end) {
  while (packets < end) {
    const std::uint32_t header = *packets, count = header == packetFiller ? 0 : payloadDwords(header);
    if (count && !loadsState(header, count)) return true;
    packets += count + 1;
  }
  return false;
}
