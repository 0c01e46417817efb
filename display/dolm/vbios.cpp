#include "display/dolm/vbios.h"

#include <cstring>

#include "display/dolm/dolmio.h"

BiosReader::BiosReader(DolmContext* context) : context(context) {}

bool BiosReader::reads(std::uint32_t offset, void* buffer, std::uint32_t size) const {
  if (context) return dolmReadRomImage(context, buffer, offset, size) == DOLM_SUCCESS;
  std::memset(buffer, 0, size);
  if (offset > image.size() || size > image.size() - offset) return false;
  std::memcpy(buffer, image.data() + offset, size);
  return true;
}

std::uint32_t BiosReader::number(std::uint32_t offset, std::uint32_t size) const {
  std::uint8_t bytes[4] = {};
  return reads(offset, bytes, size) ? biosWord(bytes) : 0;
}

std::uint32_t legacyTable(const LegacyHeader& header, std::uint32_t slot) {
  constexpr std::uint32_t lengthAt = 6;
  return slot + 2 <= biosHalf(header + lengthAt) && slot + 2 <= legacyHeaderSize ? biosHalf(header + slot) : 0;
}

bool readLegacyHeader(DolmContext* context, LegacyHeader& header) {
  const BiosReader bios(context);
  return bios.reads(bios.half(BIOS_HEADER), header, legacyHeaderSize);
}
