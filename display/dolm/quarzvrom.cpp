// A video BIOS with command and data tables. The library reads the data; it has no interpreter for the commands.
#include <algorithm>
#include <cstring>

#include "display/dolm/memory_sizing.h"

namespace {

constexpr std::uint32_t commonHeader = 4;  // of lists and tables: size, format revision, content revision
constexpr std::uint32_t dataListSize = 52, commandListSize = 152;

BiosReader imageOf(const DolmAsicRecord& asic) {
  return BiosReader(std::span<const std::uint8_t>(asic.image, std::min(asic.romSize, biosLargestImage)));
}

// Reads a table into memory of the host, which QUARZ_ReleaseTable frees.
std::uint8_t* readTable(DolmContext* context, std::uint32_t offset, std::uint32_t size, std::uint32_t bytes) {
  constexpr std::uint32_t tableKind = 2;
  void* memory = nullptr;
  if (!context->routines.allocate || context->routines.allocate(context, size, &memory, tableKind) || !memory)
    return nullptr;
  std::memset(memory, 0, size);
  if (dolmReadRomImage(context, memory, offset, bytes) == DOLM_SUCCESS) return static_cast<std::uint8_t*>(memory);
  context->routines.release(context, memory);
  return nullptr;
}

// A table's offset in the image; 0: the list has no such entry.
std::uint32_t tableOffset(const BiosReader& bios, std::uint32_t header, std::uint32_t list, std::uint32_t index) {
  const std::uint32_t offset = bios.half(header + (list == QUARZ_DATA ? 32 : 30));
  const std::uint32_t entry = commonHeader + 2 * index;
  return offset && index < biosLargestImage && entry + 2 <= bios.half(offset) ? bios.half(offset + entry) : 0;
}

// Gets a table and releases it at the end of the scope.
class Table {
 public:
  Table(DolmContext* context, std::uint32_t list, std::uint32_t index, std::uint32_t maximumRevision)
      : context(context), bytes(QUARZ_GetTablePointer(context, list, index, maximumRevision)) {}
  ~Table() { QUARZ_ReleaseTable(context, bytes); }
  Table(const Table&) = delete;

  explicit operator bool() const { return bytes; }
  BiosReader read() const { return quarzTable(bytes); }

 private:
  DolmContext* context;
  std::uint8_t* bytes;
};

std::uint32_t execute(DolmContext* context, std::uint32_t index, void* parameters) {
  DolmTableRequest request = {.size = sizeof request, .index = index, .parameters = parameters};
  return QUARZ_ExecuteBIOSTable(context, &request);
}

// Has the system BIOS initialised the board? Then it has a display mode.
bool isRunning(DolmContext* context) {
  const std::uint32_t total = DolmRegisters(context).read(regHTotal1);
  return total != 0 && total != 0xFF;
}

}  // namespace

extern "C" {

std::uint32_t QUARZ_CheckQuarzBiosSupport(DolmContext* context) {
  const BiosReader bios(context);
  std::uint8_t found[4], reversed[4];
  if (!bios.reads(bios.half(BIOS_HEADER) + 4u, found, sizeof found)) return 0;
  std::reverse_copy(found, found + 4, reversed);
  return std::ranges::equal(found, quarzSignature) || std::ranges::equal(reversed, quarzSignature);
}

void DolmCheckRomlength_HeaderOffset(DolmContext* context, DolmAsicRecord* asic) {
  const BiosReader bios(context);
  asic->romSize = bios.byte(BIOS_LENGTH) * 512u;
  asic->headerOffset = bios.half(BIOS_HEADER);
}

std::uint32_t QUARZ_Load_RomImage(DolmContext* context, DolmAsicRecord* asic) {
  if (context->state & STATE_IMAGE) return DOLM_SUCCESS;
  DolmCheckRomlength_HeaderOffset(context, asic);
  const std::uint32_t size = std::min(asic->romSize, biosLargestImage);
  asic->image = size ? readTable(context, 0, size, size) : nullptr;
  if (!asic->image) return DOLM_FAILURE;
  context->state |= STATE_IMAGE;
  return DOLM_SUCCESS;
}

std::uint8_t* QUARZ_GetTablePointer(DolmContext* context, std::uint32_t list, std::uint32_t index,
                                    std::uint32_t maximumRevision) {
  if (list > QUARZ_HEADER || !DolmCapsEnabled(&context->asic, CAP_QUARZ)) return nullptr;
  if (context->state & STATE_IMAGE) {
    const BiosReader bios = imageOf(context->asic);
    const std::uint32_t header = context->asic.headerOffset;
    const std::uint32_t offset = list == QUARZ_HEADER ? header : tableOffset(bios, header, list, index);
    const std::uint32_t size = bios.half(offset);
    const bool inside = offset + size <= std::min(context->asic.romSize, biosLargestImage);
    const std::uint32_t minimum = list == QUARZ_HEADER ? quarzHeaderSize : commonHeader;
    return offset && inside && size >= minimum ? context->asic.image + offset : nullptr;
  }
  const BiosReader bios(context);
  const std::uint32_t header = bios.half(BIOS_HEADER);
  if (list == QUARZ_HEADER) {
    const std::uint32_t size = bios.half(header);
    return size >= quarzHeaderSize ? readTable(context, header, size, quarzHeaderSize) : nullptr;
  }
  const std::uint32_t master = bios.half(header + (list == QUARZ_DATA ? 32 : 30));
  if (bios.byte(master + 2) != 0 || bios.half(master) != (list == QUARZ_DATA ? dataListSize : commandListSize))
    return nullptr;
  const std::uint32_t offset = tableOffset(bios, header, list, index);
  const std::uint32_t size = offset ? QUARZ_CheckVBIOSTableRevision(context, offset, maximumRevision) : 0;
  return size >= commonHeader ? readTable(context, offset, size, size) : nullptr;
}

void QUARZ_ReleaseTable(DolmContext* context, std::uint8_t* table) {
  if (table && !(context->state & STATE_IMAGE) && context->routines.release) context->routines.release(context, table);
}

// Returns the table's size; 0: unreadable, or newer than the caller supports.
std::uint32_t QUARZ_CheckVBIOSTableRevision(DolmContext* context, std::uint32_t offset, std::uint32_t maximumRevision) {
  std::uint8_t head[commonHeader];
  if (dolmReadRomImage(context, head, offset, sizeof head)) return 0;
  return head[2] <= maximumRevision ? biosHalf(head) : 0;
}

std::uint32_t QUARZ_QueryTableRevision(DolmContext* context, DolmTableRequest* request) {
  constexpr std::uint32_t latestKnown = 3, any = 0xFF;
  if (!request) return DOLM_BAD_ARGUMENT;
  if (request->size < sizeof *request) return DOLM_TOO_SMALL;
  const Table table(context, QUARZ_COMMANDS, request->index, any);
  if (!table) return DOLM_FAILURE;
  const std::uint32_t format = table.read().byte(2), content = table.read().byte(3);
  if (format > latestKnown) return DOLM_BAD_REVISION;
  request->revision = content << 16 | format;
  return DOLM_SUCCESS;
}

std::uint32_t QUARZ_ExecuteBIOSTable(DolmContext* context, DolmTableRequest* request) {
  if (!request || !(context->state & STATE_IMAGE)) return DOLM_BAD_ARGUMENT;
  if (request->size < sizeof *request) return DOLM_TOO_SMALL;
  if (const std::uint32_t result = QUARZ_QueryTableRevision(context, request)) return result;
  return DOLM_FAILURE;  // the library cannot run commands
}

void QUARZ_Check_BIOSReserveFB_BLOCK(DolmContext* context) {
  constexpr std::uint32_t any = 0xFF;
  const Table table(context, QUARZ_DATA, DATA_RESERVES, any);
  const std::uint32_t size = table ? table.read().half(0) : 0;
  context->asic.reserveCount = size > commonHeader && table.read().byte(3) > 1 ? (size - commonHeader) / 8 : 0;
}

std::uint32_t QUARZ_CheckVBIOSInfo(DolmContext* context) {
  constexpr std::uint32_t any = 0xFF, first = 1;
  DolmAsicRecord& asic = context->asic;
  QUARZ_Check_BIOSReserveFB_BLOCK(context);
  (Table(context, QUARZ_DATA, DATA_PRESENCE, any) ? DolmSetCaps : DolmUnSetCaps)(&asic, CAP_TABLE_2);
  if (const Table header(context, QUARZ_HEADER, 0, any); header) asic.headerLength = header.read().half(0);

  const Table firmware(context, QUARZ_DATA, DATA_FIRMWARE, first);
  if (!firmware) return DOLM_FAILURE;
  const BiosReader values = firmware.read();
  asic.memoryClock = values.word(8);
  asic.engineClock = values.word(12);
  asic.referenceClock = values.half(82);
  asic.pllLimits[0] = values.half(72);
  asic.pllLimits[1] = values.word(24);
  asic.pllLimits[2] = values.word(28);
  if (!(values.byte(80) & 4)) DolmUnSetCaps(&asic, CAP_SECOND_CONTROLLER);
  const Table last(context, QUARZ_DATA, DATA_LAST_CLOCK, first);
  if (!last) return DOLM_FAILURE;
  asic.lastClock = last.read().half(4);

  // The memory's name is the third string of the board's texts.
  char texts[60];
  if (dolmReadRomImage(context, texts, BIOS_TEXT, sizeof texts)) return DOLM_FAILURE;
  const char *text = texts, *const end = texts + sizeof texts;
  for (int skip = 0; skip < 2 && text != end; skip++) text = std::find(text, end, '\0') + (text != end);
  text = std::min(text, end);
  const char* const finish = std::find(text, end, '\0');
  if (finish == end) return DOLM_SUCCESS;
  const std::size_t length = std::min<std::size_t>(finish - text, sizeof asic.memoryName - 1);
  std::copy_n(text, length, asic.memoryName);
  asic.memoryName[length] = '\0';
  return DOLM_SUCCESS;
}

std::uint32_t QUARZ_QueryBIOSReserveFB(DolmContext* context, DolmReserve* request) {
  constexpr std::uint32_t any = 0xFF, defaultSize = 4096;
  const DolmAsicRecord& asic = context->asic;
  if (request->index < asic.reserveCount) {
    if (const Table table(context, QUARZ_DATA, DATA_RESERVES, any); table) {
      const std::uint32_t entry = commonHeader + 8 * request->index;
      request->start = table.read().word(entry);
      request->size = table.read().half(entry + 4) * 1024u;
      return DOLM_SUCCESS;
    }
  }
  const bool sameSize = !asic.secondMemorySize || asic.secondMemorySize == asic.memorySize;
  if (request->index == 0 && asic.reserveCount == 0 && sameSize && asic.memorySize >= defaultSize) {
    request->start = asic.memorySize - defaultSize;
    request->size = defaultSize;
    return DOLM_SUCCESS;
  }
  request->start = request->size = ~0u;
  return DOLM_FAILURE;
}

std::uint32_t QUARZ_CheckForTarnexBoard(DolmContext* context) {
  char text[3];
  return dolmReadRomImage(context, text, BIOS_TEXT, sizeof text) == DOLM_SUCCESS && !std::memcmp(text, "TNX", 3);
}

void QUARZ_CheckExtPwrConnect(DolmContext* context) {
  std::uint32_t attached = 0;
  if (execute(context, COMMAND_POWER, &attached) == DOLM_SUCCESS && !attached) context->systemFlags |= SYSTEM_NO_POWER;
}

std::uint32_t QUARZ_InitFanCntl(DolmContext* context) { return execute(context, COMMAND_FAN, nullptr); }

void TavikQuarz_PreNoBiosInitializeAdapter(DolmContext* context) {
  if (isRunning(context))
    context->flags &= ~FLAG_NOT_RUNNING;
  else
    context->flags |= FLAG_NOT_RUNNING;
  if (context->flags & FLAG_MAY_SKIP && !(context->flags & (FLAG_NOT_RUNNING | FLAG_NO_STATUS)) &&
      !isDisabled(context, DISABLE_INIT_SKIP))
    context->disabled |= DISABLE_FULL_INIT;
}

std::uint32_t QUARZ_NoBiosInitializeAdapter(DolmContext* context, volatile std::uint32_t* registers) {
  if (!(context->state & STATE_IMAGE)) return DOLM_FAILURE;
  const std::uint32_t setting = context->disabled & DISABLE_FULL_INIT;
  if (DolmCapsEnabled(&context->asic, CAP_TAVIK)) TavikQuarz_PreNoBiosInitializeAdapter(context);
  std::uint32_t result = DOLM_SUCCESS;
  if (!isDisabled(context, DISABLE_FULL_INIT)) {
    const Table firmware(context, QUARZ_DATA, DATA_FIRMWARE, 1);
    result = DOLM_FAILURE;
    if (firmware) {
      std::uint32_t clocks[] = {firmware.read().word(8), firmware.read().word(12)};
      result = execute(context, COMMAND_INITIALISE, clocks);
      if (result == DOLM_SUCCESS) QUARZ_InitFanCntl(context);
    }
  }
  context->disabled = (context->disabled & ~DISABLE_FULL_INIT) | setting;
  if (result || !DolmCapsEnabled(&context->asic, CAP_TAVIK_MEMORY)) return result;
  return memoryResult(context, TavikQuarz_ulNoBiosMemoryConfigAndSize(context, registers));
}
}
