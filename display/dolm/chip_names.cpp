// Names of chips and boards.
#include <cstdio>
#include <cstring>

#include "display/dolm/dolmcap.h"

namespace {

constexpr std::size_t longestName = 72;

void append(char* text, const char* part) {
  const std::size_t length = std::strlen(text);
  if (length + std::strlen(part) < longestName) std::strcpy(text + length, part);
}

}  // namespace

extern "C" {

const char* Sorvandolm_GetDeviceDescription(DolmContext* context) { return dolmRowName(context->asic.row); }

// Boards have no names of their own.
const char* Sorvandolm_GetAdapterString(DolmContext*) { return nullptr; }

// Writes "NAME AGP (0x4E44)"; the second function of a board has an id of its own.
bool Sorvandolm_GetChipType(DolmContext* context, char* text, bool secondary) {
  const DolmAsicRecord& asic = context->asic;
  const char* description = Sorvandolm_GetDeviceDescription(context);
  if (!description) return false;
  text[0] = '\0';
  append(text, description);
  if (DolmCapsEnabled(&asic, CAP_AGP_CAPABILITY)) append(text, " AGP");
  char id[16];
  const std::uint32_t mask = secondary ? static_cast<std::uint32_t>(asic.row->alternateMask) : 0;
  std::snprintf(id, sizeof id, " (0x%04X)", (asic.deviceId ^ mask) & 0xFFFF);
  append(text, id);
  if (secondary) append(text, " Secondary");
  return true;
}

std::uint32_t DOLMQueryASICName(DolmContext* context, char* buffer, std::uint32_t* length, std::uint32_t kind) {
  enum : std::uint32_t { rowName = 1, adapterString = 2, chipType = 4, secondaryFlag = 1 << 12 };
  if (!buffer) return DOLM_BAD_ARGUMENT;
  char type[longestName];
  const char* text = nullptr;
  switch (kind & 0xFF) {
    case rowName:
      text = dolmRowName(context->asic.row);
      break;
    case adapterString:
      text = Sorvandolm_GetAdapterString(context);
      break;
    case chipType:
      text = Sorvandolm_GetChipType(context, type, kind & secondaryFlag) ? type : nullptr;
      break;
  }
  if (!text) {
    *length = 0;
    return DOLM_UNSUPPORTED;
  }
  const std::uint32_t form = kind >> 8 & 15, needed = static_cast<std::uint32_t>(std::strlen(text) + 1);
  if (form != 1 && form != 2) return DOLM_SUCCESS;
  const bool fits = *length >= needed;
  *length = needed;
  if (!fits) return DOLM_BUFFER_TOO_SMALL;
  std::memcpy(buffer, text, needed);
  return DOLM_SUCCESS;
}
}
