// For tests: the command ring set up as an X server does it, and filled as a client does it.
#pragma once

#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>
#include <xf86drm.h>

#include <cstdint>
#include <memory>
#include <vector>

#include "abi/ioctl_numbers.h"
#include "abi/memory_kinds.h"
#include "abi/ring.h"
#include "abi/sarea.h"
#include "display/dolm/chip_registers.h"
#include "platform/kernel/bus.h"

namespace machine {

// Packets that fill a rectangle with a colour. `surface`: the 2D engine's register value for a surface of 32-bit
// pixels.
inline std::vector<std::uint32_t> fillRectangle(std::uint32_t surface, std::uint32_t x, std::uint32_t y,
                                                std::uint32_t width, std::uint32_t height, std::uint32_t colour) {
  return {blit::targetWord / 4,   surface,
          blit::control / 4,      0x10F036D2,
          blit::foreground / 4,   colour,
          blit::planeMask / 4,    0xFFFFFFFF,
          blit::direction / 4,    3,
          blit::targetCorner / 4, y << 16 | x,
          blit::widthHeight / 4,  width << 16 | height};
}

// Handles that an X server passes to its clients.
struct RingHandles {
  std::uint32_t registers, sarea, control, ring, buffers, buffersAddress;
  std::uint32_t bufferCount, bufferSize;
};

// One process's view of the ring.
class TestRing {
 public:
  TestRing(int file, const RingHandles& handles) : file(file), handles(handles) {
    registers = map<std::uint32_t>(handles.registers, registersSize);
    sarea = map<Sarea>(handles.sarea, sizeof(Sarea));
    control = map<RingControlBlock>(handles.control, controlPageSize);
    ringDwords = control->ring.size;
    ring = map<std::uint32_t>(handles.ring, ringDwords * 4);
    pool = map<std::uint8_t>(handles.buffers, std::size_t{handles.bufferCount} * handles.bufferSize);
    list.reset(static_cast<IndirectBufferList*>(
        calloc(1, sizeof(IndirectBufferList) + handles.bufferCount * sizeof(IndirectBuffer))));
    list->count = handles.bufferCount;
    for (std::uint32_t i = 0; i < handles.bufferCount; i++)
      list->buffers[i] = {&control->bufferOwner[i],
                          &control->bufferAge[i],
                          0,
                          reinterpret_cast<std::uint32_t*>(pool + i * handles.bufferSize),
                          handles.bufferSize,
                          handles.buffersAddress + i * handles.bufferSize};
    connection = {
        file, registers, &control->ring, ring, control, list.get(), 0, ringDwords, control->ring.alignmentMask};
    ioctl(file, ioctls::lockId, &client);
  }
  ~TestRing() {
    drmUnmap(registers, registersSize);
    drmUnmap(sarea, sizeof(Sarea));
    drmUnmap(ring, ringDwords * 4);
    drmUnmap(pool, std::size_t{handles.bufferCount} * handles.bufferSize);
    drmUnmap(control, controlPageSize);
  }

  // The ring's Host (abi/ring.h).
  DRMConnection connection;
  void flush() { ioctl(file, ioctls::flushCache); }
  std::uint32_t read(std::uint32_t reg) { return connection.registers[reg / 4]; }
  void write(std::uint32_t reg, std::uint32_t value) { connection.registers[reg / 4] = value; }
  bool skipsIdle() { return false; }
  bool wait() { return usleep(10), true; }

  void lock() {
    std::uint32_t mine = client;
    if (!exchangeWord(&sarea->hardwareLock, mine, mine | hardwareLockHeld)) {
      DrmLockRecord record = {static_cast<std::int32_t>(client), 0};
      while (ioctl(file, ioctls::lock, &record) && errno == EINTR) {
      }
    }
  }
  void unlock() {
    if (!exchangeWord(&sarea->hardwareLock, client | hardwareLockHeld, client)) {
      DrmLockRecord record = {static_cast<std::int32_t>(client), 0};
      ioctl(file, ioctls::unlock, &record);
    }
  }

  // Submits packets in an indirect buffer. Returns the fence that tells when they are done.
  Stamp submit(const std::vector<std::uint32_t>& packets) {
    IndirectBuffer* buffer = ringClaimBuffer(*this, client);
    std::copy(packets.begin(), packets.end(), buffer->address);
    const auto count = static_cast<std::uint32_t>(packets.size());
    lock();
    const Stamp stamp = control->ring.lastIssued + 1;
    *buffer->age = stamp;
    const auto low = static_cast<std::uint32_t>(stamp), high = static_cast<std::uint32_t>(stamp >> 32);
    const std::uint32_t words[] = {0x101CE, buffer->chipAddress, count, 0x1057A, low, high, 0xC0002600, 0, 0x10578, low,
                                   high};
    std::uint32_t* place = ringReserve(*this, std::size(words));
    std::copy(std::begin(words), std::end(words), place);
    if (ringCommit(*this, place + std::size(words))) ringStart(*this);
    control->ring.lastIssued = stamp;
    unlock();
    exchangeWord(buffer->owner, client, 0);
    return stamp;
  }
  bool waitFor(Stamp stamp) {
    for (int i = 0; i < 200'000; i++) {
      if (ringCompletedStamp(*this, (control->ring.flags & ringNoStampWriteBack) != 0) >= stamp) return true;
      wait();
    }
    return false;
  }

  const int file;
  const RingHandles handles;
  std::uint32_t client = 0;
  Sarea* sarea;
  RingControlBlock* control;

 private:
  template <class Memory>
  Memory* map(std::uint32_t handle, std::size_t size) {
    drmAddress address = nullptr;
    return drmMap(file, handle, size, &address) == 0 ? static_cast<Memory*>(address) : nullptr;
  }

  struct Free {
    void operator()(void* memory) const { std::free(memory); }
  };
  std::uint32_t* registers;
  std::uint32_t* ring;
  std::uint8_t* pool;
  std::uint32_t ringDwords;
  std::unique_ptr<IndirectBufferList, Free> list;
};

// Sets up the ring as an X server does when it starts, with an administrator's device file. False: a step failed.
inline bool setUpRing(int file, bool pciExpress, RingHandles& handles) {
  constexpr std::uint32_t ringBytes = 1 << 20, screenBytes = 8 << 20, visible = 64 << 20, hidden = 32 << 20;
  const auto request = [&](std::uint32_t command, auto record) { return ioctl(file, command, &record) == 0; };
  const auto allocate = [&](std::uint32_t kind, std::int32_t size, std::uint32_t& handle, std::uint32_t& address) {
    BufferRequest buffer = {0, kind, size, 0, 0};
    const bool done = ioctl(file, ioctls::allocBuffer, &buffer) == 0;
    handle = static_cast<std::uint32_t>(buffer.handle);
    address = buffer.alignment;
    return done;
  };
  std::uint32_t frameBuffer = 0, table = 0, controlAddress, ringAddress;
  handles.bufferCount = 16;
  handles.bufferSize = 65536;
  if (drmAddMap(file, registersStart, registersSize, DRM_REGISTERS, drmMapFlags{}, &handles.registers) ||
      drmAddMap(file, 0, sizeof(Sarea), DRM_SHM, DRM_CONTAINS_LOCK, &handles.sarea) ||
      drmAddMap(file, videoStart, screenBytes, DRM_FRAME_BUFFER, drmMapFlags{}, &frameBuffer))
    return false;
  const std::uint32_t start = videoStart + screenBytes;
  if (!request(ioctls::initMemoryManager,
               MemoryManagerRecord{frameBuffer, start, start, visible - screenBytes, hidden}))
    return false;
  if (pciExpress) {
    if (drmAddMap(file, videoStart + visible + hidden, 0x10000, DRM_FRAME_BUFFER, drmMapFlags{}, &table) ||
        !request(ioctls::initPcie, PcieRecord{64 << 20, 0, 0, ringBytes, table}))
      return false;
  } else if (!request(ioctls::acquireAgp, std::uint32_t{0}) || drmAgpEnable(file, 0x104)) {
    return false;
  }
  if (!allocate(kernelSystemPages, sizeof(RingControlBlock), handles.control, controlAddress) ||
      !allocate(kernelGart, ringBytes, handles.ring, ringAddress) ||
      !allocate(kernelGart, static_cast<std::int32_t>(handles.bufferCount * handles.bufferSize), handles.buffers,
                handles.buffersAddress))
    return false;

  drmAddress place;
  if (drmMap(file, handles.registers, registersSize, &place)) return false;
  auto* registers = static_cast<volatile std::uint32_t*>(place);
  if (drmMap(file, handles.control, controlPageSize, &place)) return false;
  auto* control = static_cast<RingControlBlock*>(place);
  *control = {};
  control->ring.size = ringBytes / 4;
  control->ring.alignmentMask = 15;
  control->ring.flags = pciExpress ? ringNoReadIndexWriteBack | ringNoStampWriteBack : 0;
  registers[regRingControl / 4] = 17 | 0x3F << 8 | 2 << 18 | (pciExpress ? 1u << 27 : 0);
  registers[regRingBase / 4] = ringAddress;
  if (!pciExpress) {
    registers[regScratchAddress / 4] = controlAddress;
    registers[regScratchMask / 4] = 15;
    registers[regReadIndexAddress / 4] = controlAddress + 16;
  }
  if (!request(ioctls::initCommandProcessor, CommandProcessorRecord{handles.control, handles.ring, handles.buffers,
                                                                    handles.bufferCount, handles.bufferSize}))
    return false;
  control->completed = control->consumed = control->ring.lastIssued = 1;
  registers[regCompletedLow / 4] = 1;
  registers[regConsumedLow / 4] = 1;
  if (pciExpress) {
    registers[regAgpRange / 4] = 0xFFFFFFC0;
  } else {
    registers[regAgpBase / 4] = gartStart;
    registers[regAgpRange / 4] = ((gartStart + (128 << 20) - 1) & 0xFFFF0000) | gartStart >> 16;
  }
  registers[blit::defaultLimit / 4] = 0x1FFF1FFF;
  registers[regCommandMode / 4] = 0x80000000;
  control->ring.writeIndex = control->readIndex = registers[regRingReadIndex / 4];
  registers[regRingWriteIndex / 4] = control->ring.writeIndex;
  control->ring.flags |= ringRunning;
  ioctl(file, ioctls::flushCache);
  drmUnmap(control, controlPageSize);
  drmUnmap(place = const_cast<std::uint32_t*>(registers), registersSize);
  return true;
}

}  // namespace machine
