#include "client/entry/submission/drm_ring.h"

#include <xf86drm.h>

#include <atomic>
#include <cerrno>
#include <cstdio>

#include "abi/ring.h"
#include "client/entry/submission/device_wait.h"
#include "client/entry/submission/kernel_interface.h"

namespace {

struct DriverRing {
  DRMConnection& connection;
  DeviceWait waiting{connection.fd};

  explicit DriverRing(DRMConnection* connection) : connection(*connection) {}
  void flush() { tarnex_FlushCache(connection.fd); }
  std::uint32_t read(std::uint32_t reg) { return connection.registers[reg / 4]; }
  void write(std::uint32_t reg, std::uint32_t value) { connection.registers[reg / 4] = value; }
  bool skipsIdle() { return connection.skipIdle; }
  bool wait() {
    const LockedWait lockedWait;  // only the holder of the lock may write to the ring
    waiting.round();
    return true;
  }
};

struct NonBlockingRing : DriverRing {
  using DriverRing::DriverRing;
  static bool wait() { return false; }
};

template <class Result>
Result orReport(Result result) {
  static std::atomic<bool> reported;
  if (!result && !reported.exchange(true)) fprintf(stderr, "mirvo: the command ring is not running\n");
  return result;
}

template <class Pointer>
int map(int fd, Word handle, Word size, Pointer*& out) {
  if (size != static_cast<drmSize>(size)) return -EINVAL;
  drmAddress address = nullptr;
  const int error = drmMap(fd, static_cast<drm_handle_t>(handle), static_cast<drmSize>(size), &address);
  out = error ? nullptr : static_cast<Pointer*>(address);
  return error;
}

// Unmaps and frees whatever is there.
void close(DRMConnection* connection) {
  IndirectBufferList* list = connection->buffers;
  if (list && list->count && list->buffers[0].address)
    drmUnmap(list->buffers[0].address, list->count * list->buffers[0].size);
  if (connection->ring) drmUnmap(connection->ring, connection->ringSize * 4);
  if (connection->control) drmUnmap(connection->control, controlPageSize);
  drmFree(list);
  drmFree(connection);
}

int open(const DRMConnectionParams& params, DRMConnection& connection) {
  if (const int error = map(params.fd, params.controlHandle, controlPageSize, connection.control)) return error;
  connection.state = &connection.control->ring;
  const std::uint32_t size = connection.state->size, mask = connection.state->alignmentMask;
  if (!size || size > 0x3FFFFFFF || mask & (mask + 1) || size & mask) return -EINVAL;
  connection.ringSize = size;
  connection.alignmentMask = mask;
  if (const int error = map(params.fd, params.ringHandle, Word{size} * 4, connection.ring)) return error;
  std::uint8_t* pool;
  const Word poolSize = Word{params.bufferCount} * params.bufferSize;
  if (const int error = map(params.fd, params.buffersHandle, poolSize, pool)) return error;
  connection.buffers->count = params.bufferCount;
  for (std::uint32_t i = 0; i < params.bufferCount; i++) {
    const Word offset = Word{i} * params.bufferSize;
    connection.buffers->buffers[i] = {&connection.control->bufferOwner[i],
                                      &connection.control->bufferAge[i],
                                      0,
                                      reinterpret_cast<std::uint32_t*>(pool + offset),
                                      params.bufferSize,
                                      static_cast<std::uint32_t>(params.buffersOffset + offset)};
  }
  return 0;
}

}  // namespace

int tarnex_InitDRM(const DRMConnectionParams* params, DRMConnection** out) {
  if (!params || !params->registers || !params->bufferCount || params->bufferCount > maxIndirectBuffers ||
      params->bufferSize < 16384 || params->bufferSize % 4096 || !out)
    return -EINVAL;
  *out = nullptr;
  auto* connection = static_cast<DRMConnection*>(drmMalloc(sizeof(DRMConnection)));
  if (!connection) return -ENOMEM;
  connection->fd = params->fd;
  connection->registers = params->registers;
  connection->buffers = static_cast<IndirectBufferList*>(
      drmMalloc(sizeof(IndirectBufferList) + params->bufferCount * sizeof(IndirectBuffer)));
  const int error = connection->buffers ? open(*params, *connection) : -ENOMEM;
  if (error)
    close(connection);
  else
    *out = connection;
  return error;
}

int tarnex_TermDRM(DRMConnection* connection) {
  if (!connection || !connection->buffers || !connection->control || !connection->ring) return -EINVAL;
  close(connection);
  return 0;
}

std::uint32_t* tarnex_PM4Alloc(DRMConnection* connection, std::uint32_t dwords) {
  DriverRing ring(connection);
  return orReport(ringAlloc(ring, dwords));
}

std::uint32_t* reserveRing(DRMConnection* connection, std::uint32_t dwords) {
  DriverRing ring(connection);
  return orReport(ringReserve(ring, dwords));
}

int __tnxDRMPM4Queue(DRMConnection* connection, std::uint32_t* end) {
  DriverRing ring(connection);
  return ringCommit(ring, end);
}

void startRing(DRMConnection* connection) {
  DriverRing ring(connection);
  ringStart(ring);
}

int tarnex_PM4WaitForIdle(DRMConnection* connection) {
  assertMayWait();
  DriverRing ring(connection);
  return orReport(ringWaitIdle(ring)) ? 0 : -ENODEV;
}

IndirectBuffer* tarnex_DRMPoll(DRMConnection* connection, std::uint32_t client) {
  assertMayWait();
  DriverRing ring(connection);
  return ringClaimBuffer(ring, client);
}

IndirectBuffer* claimReadBuffer(DRMConnection* connection, std::uint32_t client) {
  NonBlockingRing ring(connection);
  return ringClaimBuffer(ring, client);
}

void __tnxDRMGetTimeStamps(DRMConnection* connection, Stamp* consumed, Stamp* completed) {
  DriverRing ring(connection);
  const bool fromRegisters = connection->state->flags & ringNoReadIndexWriteBack;
  if (consumed) *consumed = ringConsumedStamp(ring, fromRegisters);
  if (completed) *completed = ringCompletedStamp(ring, fromRegisters);
}

void waitUntilConsumed(DRMConnection* connection, Stamp stamp) {
  assertMayWait();
  DeviceWait wait(connection->fd);
  for (Stamp consumed; __tnxDRMGetTimeStamps(connection, &consumed, nullptr), consumed < stamp;) wait.round();
}

void waitUntilCompleted(DRMConnection* connection, Stamp stamp) {
  assertMayWait();
  DeviceWait wait(connection->fd);
  for (Stamp completed; __tnxDRMGetTimeStamps(connection, nullptr, &completed), completed < stamp;) wait.round();
}

void waitInsideCall(DRMConnection* connection, Stamp stamp) {
  const LockedWait lockedWait;  // the objects must not be deleted meanwhile
  waitUntilCompleted(connection, stamp);
}

Stamp lastIssued(const DRMConnection* connection) { return readStamp(connection->state->lastIssued); }

void renewHostPath(DRMConnection* connection) {
  DriverRing ring(connection);
  ringInvalidateHostPath(ring);
}
