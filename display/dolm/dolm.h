// ASIC initialisation library: identifies the chip, detects its memory and clocks, and initialises it. It accesses the
// system only through callbacks of its host and is independent of the operating system. Of the routines below, the
// display driver calls only those that start the chip or shut it down; the others are for other hosts.
//
// The host owns the context and reads some of its fields by their offsets, so the layout is fixed.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

struct DolmContext;
struct DolmRow;

enum DolmResult : std::uint32_t {
  DOLM_SUCCESS = 0,
  DOLM_FAILURE = 1,
  DOLM_TOO_SMALL = 2,
  DOLM_INITIALISED = 4,
  DOLM_BAD_ARGUMENT = 5,
  DOLM_STILL_BUSY = 6,
  DOLM_BUFFER_TOO_SMALL = 7,
  DOLM_UNSUPPORTED = 8,
  DOLM_NO_TABLE = 110,
  DOLM_BAD_REVISION = 112,
  DOLM_RANGE_PRESENT = 120,
  DOLM_RANGE_TAKEN = 121,
  DOLM_RANGE_ABSENT = 122,
};

// Callbacks into the host. Null: not supported.
struct DolmHostRoutines {
  std::uint32_t (*readPci)(std::uint32_t bus, std::uint32_t slot, std::uint32_t reg, void* buffer, std::uint32_t count,
                           std::uint32_t* done);
  std::uint32_t (*writePci)(std::uint32_t bus, std::uint32_t slot, std::uint32_t reg, const void* data,
                            std::uint32_t count, std::uint32_t* done);
  std::uint32_t (*readOwnPci)(void* host, void* buffer, std::uint32_t reg, std::uint32_t count, std::uint32_t* done);
  std::uint32_t (*writeOwnPci)(void* host, const void* data, std::uint32_t reg, std::uint32_t count,
                               std::uint32_t* done);
  std::uint32_t (*readSecondPci)(void* host, void* buffer, std::uint32_t reg, std::uint32_t count, std::uint32_t* done);
  std::uint32_t (*writeSecondPci)(void* host, const void* data, std::uint32_t reg, std::uint32_t count,
                                  std::uint32_t* done);
  std::uint32_t (*readRom)(DolmContext* context, void* buffer, std::uint32_t offset, std::uint32_t size);
  std::uint32_t (*delay)(void* host, std::uint32_t microseconds);
  std::uint32_t (*getSetting)(DolmContext* context, const char* name, std::uint32_t defaultValue, std::uint32_t* value);
  std::uint32_t (*setSetting)(DolmContext* context, const char* name, std::uint32_t value);
  std::uint32_t (*getSettingWords)(DolmContext* context, const char* name, std::uint32_t* words, std::uint32_t bytes);
  std::uint32_t (*runSynchronised)(void* host, std::uint32_t one, std::uint32_t (*routine)(DolmContext* context),
                                   DolmContext* context);
  std::uint32_t (*allocate)(DolmContext* context, std::uint32_t size, void** memory, std::uint32_t kind);
  std::uint32_t (*release)(DolmContext* context, void* memory);
  std::uint32_t (*copyMemory)(void* host, void* destination, const void* source, std::uint32_t count);
  std::uint32_t (*mapIo)(void* host, std::uint64_t base, std::uint32_t size, void** mapping);
  std::uint32_t (*unmapIo)(void* host, void* mapping, std::uint32_t size);
};

struct DolmCallbacks {
  std::uint32_t size;
  void* host;
  std::uint32_t deviceId;
  DolmHostRoutines routines;
  std::uint64_t reserved[8];
};

struct DolmInitInfo {
  std::uint32_t size, flags;  // flags: must be dolmInitFlags
  void* host;
  std::uint32_t deviceId;
  std::uint64_t romBase;
  volatile std::uint32_t* registers;
  void* furtherPointer;
  std::uint32_t options;
  std::uint8_t fill[36];
};
constexpr std::uint32_t dolmInitFlags = 0x1FFFF;

struct DolmAsicInfo {
  std::uint32_t size, subsystemId, memoryTag;
  char memoryName[32];
  std::uint32_t engineClock, memoryClock, referenceClock;
  std::uint32_t pllLimits[3];
  std::uint32_t word372, headerLength, headerOffset, lastClock, always104;
  std::uint32_t family, deviceId, revisionKey, ordinal;
  std::uint32_t capabilities[8];
  std::uint32_t fill[6];
};

struct DolmSystemInfo {
  std::uint32_t size, northSlot, vgaSlot, northIds, vgaIds, systemFlags;
  std::uint32_t agpTargetSlot, agpTargetOffset, agpMajor, agpMinor, slot0E, offset0E;
  std::uint32_t fill[4];
};

struct DolmRange {
  std::uint32_t id, start, size, alignment;
};

struct DolmReserve {
  std::uint32_t index, start, size;
};

struct DolmI2CRequest {
  std::uint32_t size, mode, readAddress, readCount, writeAddress, writeLength, operation, speed;
  const std::uint8_t* writeData;
  std::uint8_t* readBuffer;
  std::uint64_t fill;
};

struct DolmTableRequest {
  std::uint32_t size, index;
  void* parameters;
  std::uint32_t revision;
  std::uint32_t fill;
};

// The start of a device's PCI configuration space.
struct PciHeader {
  std::uint16_t vendor, device, command, status;
  std::uint8_t revision, interface, subClass, baseClass;
  std::uint8_t rest[4];
};

struct DolmAsicRecord {
  std::uint32_t deviceId, subsystemId, subsystemVendor;
  std::uint32_t family, revisionKey, ordinal, ordinalCopy;
  std::uint32_t frameBuffer[2];
  std::uint64_t hostValue;
  std::uint32_t memorySize, memoryTag;
  char memoryName[32];
  std::uint32_t busWidth;  // bits
  std::uint32_t memoryLimit, secondMemorySize, fetchKind;
  std::int32_t forcedAgpRate;  // -1: none
  std::uint32_t romSize, headerOffset, headerLength;
  std::uint32_t engineClock, memoryClock, referenceClock;  // 10 kHz
  std::uint32_t pllLimits[3];
  std::uint32_t lastClock, word372;
  std::uint64_t romBase;
  volatile std::uint32_t* registers;
  void* furtherPointer;
  const DolmRow* row;
  std::uint32_t capabilities[8];
  std::uint32_t reserveCount;
  std::uint8_t* image;
};

struct DolmRegulator {
  std::uint32_t size;
  DolmContext* context;
  const char* banner;
  volatile std::uint32_t* registers;
  std::uint32_t deviceId, subsystemId, family, headerOffset;
  std::uint64_t fill[5];
};

struct DolmPoolSlot {
  void* memory;
  std::uint32_t inUse;
};

struct DolmContext {
  std::uint32_t size;
  const char* banner;
  void* host;
  DolmHostRoutines routines;
  PciHeader north;
  std::uint32_t northSlot, agpTargetSlot, agpTargetOffset, agpMajor, agpMinor, slot0E, offset0E;
  PciHeader vga;
  std::uint32_t vgaSlot;
  DolmAsicRecord asic;
  DolmRange ranges[5];
  std::uint32_t disabled, enabled;  // DISABLE_... and ENABLE_... bits, from settings
  std::uint32_t controls[9];
  std::uint32_t gap580[5];
  std::uint32_t saved[114];  // saved registers: zyrpower.h
  std::uint32_t state, quirk, powerState, previousPowerState, flags, systemFlags;
  std::uint32_t gap1080[4];
  DolmRegulator regulator;
  std::uint32_t preStep, gap1188;
  std::uint32_t messageLevels[4];
  std::uint32_t hiddenBase, gap1212;
  std::uint8_t* pool;
  std::uint32_t poolSize, poolSlotsInUse;
  DolmPoolSlot slots[8];
  std::uint32_t ownNorthSlot;
  std::uint32_t rest[15];
};

// A second screen on the card uses a copy.
static_assert(std::is_trivially_copyable_v<DolmContext>);
static_assert(sizeof(DolmContext) == 1424 && sizeof(DolmAsicRecord) == 232 && sizeof(DolmCallbacks) == 224);
static_assert(sizeof(DolmInitInfo) == 88 && sizeof(DolmAsicInfo) == 160 && sizeof(DolmSystemInfo) == 64);
static_assert(sizeof(DolmI2CRequest) == 56 && sizeof(DolmTableRequest) == 24 && sizeof(DolmRegulator) == 88);
#define AT(field, offset) static_assert(offsetof(DolmContext, field) == offset)
AT(north, 160);
AT(vga, 204);
AT(asic, 224);
AT(asic.busWidth, 312);
AT(asic.engineClock, 344);
AT(asic.romBase, 376);
AT(asic.registers, 384);
AT(asic.row, 400);
AT(asic.capabilities, 408);
AT(asic.image, 448);
AT(ranges, 456);
AT(disabled, 536);
AT(saved, 600);
AT(state, 1056);
AT(flags, 1072);
AT(regulator, 1096);
AT(preStep, 1184);
AT(hiddenBase, 1208);
AT(pool, 1216);
AT(ownNorthSlot, 1360);
#undef AT

enum DolmState : std::uint32_t {  // DolmContext::state
  STATE_DISPLAYS_SAVED = 0x1,
  STATE_IMAGE = 0x2,  // the BIOS image is cached in memory
  STATE_INITIALISED = 0x4,
  STATE_HALF_SPEED_OFF = 0x10,
  STATE_SKIPPED = 0x20,
  STATE_IDLE_CLOCKS_ZERO = 0x40,
};
enum DolmFlag : std::uint32_t {  // DolmContext::flags
  FLAG_MAY_SKIP = 0x1,           // set by the host: skip the initialisation of a running chip
  FLAG_NOT_RUNNING = 0x2,
  FLAG_NO_STATUS = 0x4,  // the engine does not respond: waits end at once
  FLAG_RECOVERY = 0x8,
  FLAG_BOARD_VARIANT = 0x10,
};
enum DolmPowerState : std::uint32_t {  // DolmContext::powerState; DOLM_D0 is full power
  DOLM_D0 = 1,
  DOLM_D1 = 2,
  DOLM_D2 = 4,
  DOLM_D3 = 8,
  DOLM_DEEPEST = 16,
};
enum DolmClockMode : std::uint32_t {  // of DOLMSetDynamicClock
  CLOCKS_FORCED_ON = 0,
  CLOCKS_GATED = 1,
  CLOCKS_GATED_2 = 2,  // 2 to 5 are other selections of gated clocks
  CLOCKS_GATED_5 = 5,
};
enum DolmSystemFlag : std::uint32_t {  // DolmContext::systemFlags
  SYSTEM_ONE_CONTROLLER = 0x2,
  SYSTEM_NO_AGP_WRITE = 0x4,
  SYSTEM_NO_FAST_WRITE = 0x8,
  SYSTEM_NO_BUS_MASTER = 0x20,
  SYSTEM_NO_POWER = 0x40,
};

extern "C" {
// In the order in which a host calls them.
std::uint32_t DOLMGetExtensionSize();
std::uint32_t DOLMEarlyASICInit(DolmContext* context, DolmAsicInfo* info, const DolmCallbacks* callbacks);
std::uint32_t DOLMInitialize(DolmContext* context, const DolmInitInfo* info);
std::uint32_t DOLMQuerySystemInfo(DolmContext* context, DolmSystemInfo* info);
std::uint32_t DOLMQueryASICInfo(DolmContext* context, DolmAsicInfo* info);
std::uint32_t DOLMFixChipsetBugs(DolmContext* context);
std::uint32_t DOLMNoBiosInitializeAdapter(DolmContext* context, volatile std::uint32_t* registers,
                                          const std::uint32_t frameBuffer[2]);
std::uint32_t DOLM_ASICSetup(DolmContext* context);
std::uint32_t DOLMResetAndInitializeGUI(DolmContext* context);

std::uint32_t DOLM_AsicShutDown(DolmContext* context, std::uint32_t flags);
std::uint32_t DOLM_GetGuiStatus(DolmContext* context);
std::uint32_t DOLM_WaitForIdle(DolmContext* context);  // 1: idle; 0: still busy
std::uint32_t DOLM_WaitForMCIdle(DolmContext* context);
std::uint32_t Dolm_Powerup(DolmContext* context);
std::uint32_t Dolm_Powerdown(DolmContext* context, std::uint32_t state);
std::uint32_t DOLMDornaRecoveryBegin(DolmContext* context);
std::uint32_t DOLMDornaRecoveryEnd(DolmContext* context, std::uint32_t success);
std::uint32_t DOLMSetDynamicClock(DolmContext* context, std::uint32_t mode);
std::uint32_t Dolm_WriteAndReadI2C(DolmContext* context, DolmI2CRequest* request);
std::uint32_t DOLM_QueryBIOSReserveFB(DolmContext* context, DolmReserve* request);
std::uint32_t DOLMReserveMCAddressRange(DolmContext* context, DolmRange* request);
std::uint32_t DOLMQueryMCAddressRange(DolmContext* context, DolmRange* request);
std::uint32_t DOLM_TuneNorthBridge(DolmContext* context, std::uint32_t value, std::uint32_t* before,
                                   std::uint32_t* after);
std::uint32_t DOLMQueryASICName(DolmContext* context, char* buffer, std::uint32_t* length, std::uint32_t kind);
std::uint32_t DOLM_InitAdditionInfo(DolmContext* context, std::uint32_t kind, std::uint64_t value);
std::uint64_t DOLM_QueryAdditionInfo(DolmContext* context, std::uint32_t kind);
std::uint32_t DOLMInitPowerManagementStream();
std::uint32_t DOLM_ExecuteBIOSTable(DolmContext* context, DolmTableRequest* request);
std::uint32_t DOLM_QueryTableRevision(DolmContext* context, DolmTableRequest* request);
}
