// The handlers of registers and opcodes. Each unit adds its own in a function (units.h) that allUnits in chip.cpp
// calls.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "platform/chip/register_aperture.h"

namespace chip {

class Chip;

// Called after the value was stored in the aperture, for writes by the CPU and by packets.
using RegisterHandler = void (*)(Chip& chip, std::uint32_t address, std::uint32_t value);
// For data ports: gets all dwords that a packet writes to this one register in one call.
using PortHandler = void (*)(Chip& chip, std::span<const std::uint32_t> words);
// The payload is a copy that programs cannot change. If it is invalid, the handler calls chip.refuse and returns.
using PacketHandler = void (*)(Chip& chip, std::span<const std::uint32_t> payload);

class Decoder {
 public:
  struct Packet {
    PacketHandler handler;
    std::uint32_t fewest, maximum;  // payload dwords; other lengths are refused before the call
  };

  void onWrite(std::uint32_t address, RegisterHandler handler) { onWrite(address, address, handler); }
  void onWrite(std::uint32_t first, std::uint32_t last, RegisterHandler handler);  // both inclusive
  void onPort(std::uint32_t address, PortHandler handler) { ports.push_back({address, handler}); }
  void onPacket(std::uint8_t opcode, std::uint32_t fewest, std::uint32_t maximum, PacketHandler handler);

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
