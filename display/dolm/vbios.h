// The board's video BIOS, in either of its layouts. Offsets and lengths in the image are not trusted: all accesses go
// through BiosReader, which reads nothing outside the image.
#pragma once

#include <cstdint>
#include <span>

#include "display/dolm/dolm.h"

constexpr std::uint32_t biosLargestImage = 0x10000, biosLongestTable = 0x2FFF;

// Offsets into the image.
enum : std::uint32_t {
  BIOS_LENGTH = 2,  // in units of 512 bytes
  BIOS_PCI_DATA = 0x18,
  BIOS_HEADER = 0x48,
  BIOS_TEXT = 0x94,
};

// Slots of the legacy header. Each contains the offset of a table; 0: the board has none.
enum LegacySlot : std::uint32_t {
  LEGACY_REGISTERS = 12,
  LEGACY_MEMORY_BLOCK = 20,
  LEGACY_PLL_BLOCK = 48,
  LEGACY_MEMORY_TYPES = 54,
  LEGACY_PANEL = 64,
  LEGACY_SPREAD_SPECTRUM = 66,
  LEGACY_PLLS = 70,
  LEGACY_MEMORY_SIZES = 72,
  LEGACY_CHAINED_REGISTERS = 78,
  LEGACY_RESERVES = 84,
  LEGACY_COMPANION = 86,
  LEGACY_TMDS = 88,
  LEGACY_MISC = 94,
  LEGACY_FAN = 102,
};
constexpr std::uint32_t legacyHeaderSize = 116;
using LegacyHeader = std::uint8_t[legacyHeaderSize];

// The other layout has data and command tables. Its header has this signature at byte 4, in either byte order.
constexpr std::uint8_t quarzSignature[4] = {'Q', 'R', 'Z', 'T'};
constexpr std::uint32_t quarzHeaderSize = 36;
enum QuarzList : std::uint32_t { QUARZ_DATA = 0, QUARZ_COMMANDS = 1, QUARZ_HEADER = 2 };
enum QuarzTable : std::uint32_t {
  DATA_PRESENCE = 2,
  DATA_FIRMWARE = 4,
  DATA_LAST_CLOCK = 5,
  DATA_PANEL = 6,
  DATA_DISPLAYS = 9,
  DATA_I2C_LINES = 10,
  DATA_RESERVES = 11,
  COMMAND_INITIALISE = 0,
  COMMAND_FAN = 57,
  COMMAND_POWER = 58,
};

// Reads a copy in memory, or the ROM through the host of a context. Data outside the image reads as 0; reads() then
// returns false.
class BiosReader {
 public:
  explicit BiosReader(std::span<const std::uint8_t> image) : image(image) {}
  explicit BiosReader(DolmContext* context);

  bool reads(std::uint32_t offset, void* buffer,
             std::uint32_t size) const;  // false: incomplete, the buffer is cleared
  std::uint8_t byte(std::uint32_t offset) const { return static_cast<std::uint8_t>(number(offset, 1)); }
  std::uint16_t half(std::uint32_t offset) const { return static_cast<std::uint16_t>(number(offset, 2)); }
  std::uint32_t word(std::uint32_t offset) const { return number(offset, 4); }

 private:
  std::uint32_t number(std::uint32_t offset, std::uint32_t size) const;

  std::span<const std::uint8_t> image;
  DolmContext* context = nullptr;
};

inline std::uint16_t biosHalf(const std::uint8_t* bytes) {
  return static_cast<std::uint16_t>(bytes[0] | bytes[1] << 8);
}
inline std::uint32_t biosWord(const std::uint8_t* bytes) {
  return biosHalf(bytes) | std::uint32_t{biosHalf(bytes + 2)} << 16;
}

// These tables begin with their size, which limits the reader.
inline BiosReader quarzTable(const std::uint8_t* table) { return BiosReader({table, biosHalf(table)}); }

// A table's offset from its slot; 0: the slot is empty or beyond the length of the header.
std::uint32_t legacyTable(const LegacyHeader& header, std::uint32_t slot);
// False: the BIOS cannot be read.
bool readLegacyHeader(DolmContext* context, LegacyHeader& header);
