// Tables of registers that are emitted together. The command space that they need is computed from the table.
#pragma once

#include "client/context/chip/device_ids.h"
#include "client/context/chip/packets.h"
#include "client/context/chip/shadow.h"

struct RegisterRow {
  std::uint32_t address;
  std::uint32_t count = 1;
  std::uint32_t onlyOn = 0;  // ChipFlags; 0: all chips
  std::uint32_t neverOn = 0;
};

constexpr std::uint32_t roomOf(const auto& rows) {
  std::uint32_t dwords = 0;
  for (const RegisterRow& row : rows) dwords += row.count + 1;
  return dwords;
}

// Emits consecutive registers with their values from the shadow.
inline std::uint32_t* writeRow(const RegisterShadow& shadow, std::uint32_t* out, std::uint32_t address,
                               std::uint32_t count = 1) {
  return writeRegisters(out, address, &shadow.at(address), count);
}

inline std::uint32_t* writeRows(const RegisterShadow& shadow, std::uint32_t chipFlags, std::uint32_t* out,
                                const auto& rows) {
  for (const RegisterRow& row : rows)
    if ((!row.onlyOn || (chipFlags & row.onlyOn)) && !(chipFlags & row.neverOn))
      out = writeRow(shadow, out, row.address, row.count);
  return out;
}
