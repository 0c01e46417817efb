// Which unit answers a register and an opcode. Each unit enters its own from its own file, in a function that
// allUnits (units.h) lists.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "platform/chip/registers.h"

namespace chip {

class Chip;

// Called after the value was stored in the aperture, for writes of the processor and of packets alike.
using RegisterHandler = void (*)(Chip& chip, std::uint32_t address, std::uint32_t value);
// For a port that takes many words: a packet's words for this one register, in one call.
using PortHandler = void (*)(Chip& chip, std::span<const std::uint32_t> words);
// The payload is the chip's own copy. Anything wrong in it: chip.refuse(...), and return.
using PacketHandler = void (*)(Chip& chip, std::span<const std::uint32_t> payload);

class Decoder {
 public:
  struct Packet {
    PacketHandler handler;
    std::uint32_t fewest, most;  // payload dwords; others are refused before the handler sees them
  };

  void onWrite(std::uint32_t address, RegisterHandler handler) { onWrite(address, address, handler); }
  void onWrite(std::uint32_t first, std::uint32_t last, RegisterHandler handler);  // both included
  void onPort(std::uint32_t address, PortHandler handler) { ports.push_back({address, handler}); }
  void onPacket(std::uint8_t opcode, std::uint32_t fewest, std::uint32_t most, PacketHandler handler);

  RegisterHandler handler(std::uint32_t address) const { return registers[address / 4]; }
  PortHandler port(std::uint32_t address) const {
    for (const auto& [known, handler] : ports)
      if (known == address) return handler;
    return nullptr;
  }
  const Packet& packet(std::uint32_t opcode) const { return packets[opcode]; }

 private:
  std::array<RegisterHandler, apertureSize / 4> registers{};
  std::array<Packet, 256> packets{};
  std::vector<std::pair<std::uint32_t, PortHandler>> ports;
};

}  // namespace chip
