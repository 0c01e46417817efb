// Does for the card what the display driver will do, in its order, as far as clients need it: memory manager, bus,
// command ring, indirect buffers, and the screen's shared buffers, all of them linear. It goes when that driver comes.
#include <xf86drm.h>

#include <bit>
#include <stdexcept>
#include <string>

#include "abi/ring.h"
#include "client/entry/drm_ring.h"
#include "client/entry/kernel_interface.h"
#include "platform/kernel/bus.h"
#include "platform/xserver/driver.h"

namespace xserver {
namespace {

constexpr uint32_t registerBytes = 0x10000;
constexpr uint32_t ringBytes = 1 << 20, bufferCount = 100, bufferBytes = 65536, textureBytes = 0x400000;
constexpr uint32_t tableBytes = 0x10000, pageWindowBytes = 0x4000000;

struct Card {
  HwCapsRecord caps{};
  bool pciExpress = false;
  uint32_t hiddenMemory = 0;  // beyond what the processor sees
  uint32_t agpAddress = 0, agpSize = 0;
  Word registerHandle = 0;
  volatile uint32_t* registers = nullptr;
  DRMConnection* connection = nullptr;
  std::vector<Word> buffers;  // in the order of their allocation
} card;

void need(bool done, const char* what) {
  if (!done) throw std::runtime_error(std::string("the graphics card cannot be started: ") + what);
}

uint32_t readRegister(uint32_t address) { return card.registers[address / 4]; }
void writeRegister(uint32_t address, uint32_t value) { card.registers[address / 4] = value; }

template <class T>
T* map(int fd, Word handle, uint32_t size, const char* what) {
  drmAddress address = nullptr;
  need(drmMap(fd, drm_handle_t(handle), size, &address) == 0, what);
  return static_cast<T*>(address);
}

Word addMap(int fd, Word offset, uint32_t size, drmMapType type, const char* what) {
  drm_handle_t handle = 0;
  need(drmAddMap(fd, drm_handle_t(offset), size, type, drmMapFlags(0), &handle) == 0, what);
  return handle;
}

Word allocate(int fd, uint32_t kind, Word size, uint32_t& offset, const char* what) {
  Word handle = tarnex_AllocMemBuffer(fd, kind, size, 0, &offset);
  need(isBufferHandle(handle), what);
  card.buffers.push_back(handle);
  return handle;
}

uint32_t rounded(uint32_t value, uint32_t to) { return (value + to - 1) / to * to; }

// What is left of the video memory behind the screen goes to the kernel's memory manager.
void startMemoryManager(DriverScreen& screen) {
  uint32_t screenBytes = (screen.pitch * uint32_t(screen.height) + 0x201FFF) & ~0xFFFu;
  need(screenBytes < screen.memorySize, "its memory is too small for the screen");
  uint32_t start = screen.memoryAddress + screenBytes;
  MemoryManagerRecord record{uint32_t(screen.memoryHandle), start, start, screen.memorySize - screenBytes,
                             card.hiddenMemory};
  need(tarnex_InitUMM(screen.fd, &record) == 0, "the memory manager");
}

void startBus(DriverScreen& screen) {
  if (card.pciExpress) {
    uint32_t table = screen.memoryAddress + screen.memorySize + card.hiddenMemory;
    PcieRecord record{pageWindowBytes, 0, 0, ringBytes,
                      addMap(screen.fd, table, tableBytes, DRM_FRAME_BUFFER, "the page table")};
    need(tarnex_InitPCIe(screen.fd, &record) == 0, "memory behind the page table");
    return;
  }
  need(tarnex_AGPAcquire(screen.fd, 0) == 0, "the AGP bridge");
  uint32_t mode = uint32_t(drmAgpGetMode(screen.fd));
  uint32_t fastest = std::bit_floor(mode & 7);
  need(fastest && drmAgpEnable(screen.fd, (mode & ~7u) | fastest | 0x100) == 0, "the AGP mode");
  card.agpAddress = uint32_t(drmAgpBase(screen.fd));
  card.agpSize = uint32_t(drmAgpSize(screen.fd));
}

// How this generation of chips emits clip rectangles and cache flushes.
constexpr RingChipWords chipWords{0x10F4, 0xFFFE, 0xFFFE, 2, 0xFFFF, 0x10EC, 0x1FFF, 13, 0x00B405A0, {4, 4}, 0x1393};

void startRing(DriverScreen& screen) {
  int fd = screen.fd;
  DDXParameterBlock& block = screen.parameters;
  uint32_t controlOffset, ringOffset, bufferOffset;
  block.ringControlHandle =
      allocate(fd, kernelSystemPages, sizeof(RingControlBlock), controlOffset, "the control block");
  block.ringHandle = allocate(fd, kernelGart, ringBytes, ringOffset, "the command ring");
  block.bufferCount = bufferCount;
  block.bufferSize = bufferBytes;
  block.bufferAreaHandle = allocate(fd, kernelGart, Word(bufferCount) * bufferBytes, bufferOffset, "command buffers");
  block.bufferAreaOffset = bufferOffset;

  auto* control = map<RingControlBlock>(fd, block.ringControlHandle, controlPageSize, "the control block's map");
  *control = {};
  control->ring.flags = card.pciExpress ? ringNoReadIndexWriteBack | ringNoStampWriteBack : 0;
  control->ring.size = ringBytes / 4;
  control->ring.reserved = std::min(ringBytes / 16 - 1, 0x3FFFu);
  control->ring.alignmentMask = 15;
  control->ring.chip = chipWords;

  writeRegister(0x1724, 3);
  writeRegister(0x718, readRegister(0x718) & 0xF0000000);
  uint32_t size = uint32_t(std::countr_zero(ringBytes / 4)) - 1;
  writeRegister(0x704, (readRegister(0x704) & 0xFFF3C0C0) | size | 0x3F << 8 | 2 << 18);
  writeRegister(0x700, ringOffset);
  if (card.pciExpress) {
    writeRegister(0x704, readRegister(0x704) | 1 << 27);
  } else {
    writeRegister(0x774, controlOffset);
    writeRegister(0x770, 15);
    writeRegister(0x70C, controlOffset + 16);
    writeRegister(0x704, readRegister(0x704) & ~(1u << 27));
  }
  writeRegister(0x2140, 0);
  CommandProcessorRecord record{block.ringControlHandle, block.ringHandle, block.bufferAreaHandle, bufferCount,
                                bufferBytes};
  need(tarnex_InitCP(fd, &record) == 0, "the command processor");

  block.textureAreaSize = textureBytes;
  block.textureAreaHandle = addMap(fd, 0, textureBytes, DRM_SHM, "the texture area");

  DRMConnectionParams params{
      fd,          card.registers, block.ringControlHandle, block.ringHandle, block.bufferAreaHandle, bufferCount,
      bufferBytes, bufferOffset};
  need(tarnex_InitDRM(&params, &card.connection) == 0, "the connection to the ring");

  Stamp stamp = ++control->ring.lastIssued;
  control->completed = control->consumed = control->ring.lastCompleted = control->ring.lastConsumed = stamp;
  for (uint32_t low : {regConsumedLow, regCompletedLow}) {
    writeRegister(low + 4, uint32_t(uint64_t(stamp) >> 32));
    writeRegister(low, uint32_t(stamp));
  }
  drmUnmap(control, controlPageSize);
}

void allocateScreenBuffers(DriverScreen& screen) {
  DDXParameterBlock& block = screen.parameters;
  uint32_t width = uint32_t(screen.width), height = uint32_t(screen.height), offset = screen.memoryAddress;
  uint32_t size = screen.pitch * height;
  block.frontBuffer = {0,      tilingLinear,      32, width, height, screen.pitch, height, size, offset,
                       offset, kernelVisibleVideo};
  block.backBuffer = block.frontBuffer;
  block.backBuffer.busAddress = 0;
  block.backBuffer.handle = allocate(screen.fd, kernelVisibleVideo, size, block.backBuffer.offset, "the back buffer");
  block.depthBuffer = block.backBuffer;
  block.depthBuffer.alignedHeight = rounded(height, 32);
  block.depthBuffer.size = screen.pitch * block.depthBuffer.alignedHeight;
  block.depthBuffer.handle =
      allocate(screen.fd, kernelVisibleVideo, block.depthBuffer.size, block.depthBuffer.offset, "the depth buffer");
  block.FSAASamples = 1;
  screen.hidden = {{map<uint8_t>(screen.fd, block.backBuffer.handle, size, "the back buffer's map"), screen.width,
                    screen.height, screen.pitch, 24}};
}

Word processorFeatures() {
  Word features = 0;
  if (__builtin_cpu_supports("mmx")) features |= 1;
  if (__builtin_cpu_supports("sse")) features |= 4;
  if (__builtin_cpu_supports("cmov")) features |= 8;
  if (__builtin_cpu_supports("sse2")) features |= 16;
  if (__builtin_cpu_is("amd")) features |= 0x40000000;
  if (__builtin_cpu_is("intel")) features |= 0x80000000;
  return features;
}

void describeCard(DriverScreen& screen) {
  DDXParameterBlock& block = screen.parameters;
  block.deviceID = card.caps.deviceId;
  block.width = uint32_t(screen.width);
  block.height = uint32_t(screen.height);
  block.depth = 24;
  block.bpp = 32;
  tarnex_GetAGPCommand(screen.fd, &block.agpCommand);
  block.registerHandle = card.registerHandle;
  block.registerSize = registerBytes;
  block.QS_ID = card.caps.dwTarnex_ID;
  block.cpuFlags = processorFeatures();
  block.ChipRev = card.pciExpress ? 2 : 1;
  block.memoryClock = block.engineClock = 30000;
  block.memoryBusWidth = 256;
  block.fbAddr = screen.memoryAddress;
  block.fbSize = screen.memorySize;
  block.agpBase = card.agpAddress;
  block.BlockSignalsOnLock = 1;
}

// Programs that use the 2D engine set only what they need to differ.
void resetDrawingDefaults(const DriverScreen& screen) {
  const uint32_t defaults[][2] = {
      {0x16E0, screen.pitch / 64 << 22 | screen.memoryAddress >> 10},  // the surface that is meant when none is named
      {0x16E8, 0x1FFF1FFF},
      {0x146C, 0x100036D0},
      {0x147C, 0xFFFFFFFF},
      {0x1478, 0},
      {0x15D8, 0xFFFFFFFF},
      {0x15DC, 0},
      {0x16CC, 0xFFFFFFFF},
  };
  for (const auto& [address, value] : defaults) writeRegister(address, value);
}

// Lines the write index up with the chip's own and lets it run.
void startCommandProcessor() {
  writeRegister(0x740, (readRegister(0x740) & 0x0FFFFFFF) | 0x80000000);
  writeRegister(0x30, readRegister(0x30) & ~0x40u);
  if (card.pciExpress) {
    writeRegister(0x14C, 0xFFFFFFC0);
  } else {
    writeRegister(0x170, card.agpAddress);
    writeRegister(0x14C, ((card.agpAddress + card.agpSize - 1) & 0xFFFF0000) | card.agpAddress >> 16);
  }
  while (readRegister(regEngineStatus) & 0x00010200) {
  }
  RingControlBlock& control = *card.connection->control;
  control.ring.freeCount = 0;
  control.readIndex = control.ring.writeIndex = readRegister(regRingReadIndex);
  writeRegister(regRingWriteIndex, control.readIndex);
  control.ring.flags |= ringRunning;
}

}  // namespace

void findCard(DriverScreen& screen) {
  card.registerHandle = addMap(screen.fd, machine::registersStart, registerBytes, DRM_REGISTERS, "its registers");
  card.registers = map<volatile uint32_t>(screen.fd, card.registerHandle, registerBytes, "its registers' map");
  need(tarnex_QueryHwCaps(screen.fd, &card.caps) == 0, "the kernel module does not know it");
  card.pciExpress = tarnex_AGPAcquire(screen.fd, 0) != 0;  // such a card has no bridge
  screen.sampleCounts = card.pciExpress ? std::vector<uint32_t>{1} : std::vector<uint32_t>{1, 2, 4, 6};
  constexpr uint32_t window = 128u << 20;  // of the processor
  uint32_t memory = readRegister(0xF8);
  screen.memoryAddress = machine::videoStart;
  if (card.pciExpress) memory -= tableBytes;
  screen.memorySize = std::min(memory, window);
  card.hiddenMemory = memory - screen.memorySize;
  screen.pitch = rounded(uint32_t(screen.width) * 4, 256);
}

void startCard(DriverScreen& screen) {
  startMemoryManager(screen);
  startBus(screen);
  startRing(screen);
  resetDrawingDefaults(screen);
  startCommandProcessor();
  allocateScreenBuffers(screen);
  tarnex_SetBlockMode(screen.fd, 1);
  describeCard(screen);
}

void waitForEngine() {
  const DRMConnection& connection = *card.connection;
  // Most of the time the chip has nothing to do, and asking it would cost more than looking.
  bool idle =
      readRegister(regRingReadIndex) == ringWriteIndex(connection) && !(readRegister(regEngineStatus) & engineBusy);
  if (!idle) tarnex_PM4WaitForIdle(card.connection);
}

void stopCard(DriverScreen& screen) {
  if (card.connection) {
    waitForEngine();
    writeRegister(0x740, readRegister(0x740) & 0x0FFFFFFF);
    card.connection->control->ring.flags &= ~uint32_t(ringRunning);
    tarnex_TermDRM(card.connection);
    card.connection = nullptr;
  }
  for (size_t i = card.buffers.size(); i-- > 0;) tarnex_FreeBuffer(screen.fd, card.buffers[i]);
  card.buffers.clear();
}

}  // namespace xserver
