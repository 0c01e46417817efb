#include "platform/kernel/command_ring.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <thread>

#include "abi/ring.h"
#include "kernel/ioctl_handlers.h"
#include "platform/kernel/error_numbers.h"
#include "platform/kernel/machine_card.h"
#include "platform/kernel/maps.h"
#include "platform/kernel/process.h"

using namespace machine;

namespace {

KeFile* initialisedBy;
bool stopped;  // the X server that set up the ring has closed its file

std::uint32_t readRegister(std::uint32_t reg) { return card.registers[reg / 4]; }

Stamp stampIn(std::uint32_t lowRegister) {
  return joinStamp([=] { return readRegister(lowRegister + 4); }, [=] { return readRegister(lowRegister); });
}

bool chipIsIdle() {
  return readRegister(regRingReadIndex) == readRegister(regRingWriteIndex) &&
         !(readRegister(regEngineStatus) & engineBusy);
}

template <class Done>
void waitUntil(Done done) {
  using namespace std::chrono;
  card.wake();
  for (const auto limit = steady_clock::now() + seconds(2); !done() && steady_clock::now() < limit;)
    std::this_thread::sleep_for(microseconds(50));
}

}  // namespace

void machine::completeDeadSubmission(KernelDevice* device) {
  if (!device->cpInitialised) return;
  const DRMConnection& ring = device->ring;
  const std::uint32_t write = ringWriteIndex(ring);
  if (write < ring.ringSize && write % (ring.alignmentMask + 1) == 0) card.registers[regRingWriteIndex / 4] = write;
  waitUntil(chipIsIdle);
  RingState& state = *ring.state;
  state.lastIssued = std::max({readStamp(state.lastIssued), stampIn(regConsumedLow), stampIn(regCompletedLow)});
  state.freeCount = 0;
}

void machine::waitForSubmissions(KernelDevice* device) {
  if (!device->cpInitialised || !device->registers) return;
  // The chip works in order: once it has read a later buffer, all drawing of this one is done.
  const Stamp issued = readStamp(device->ring.state->lastIssued);
  waitUntil([=] { return chipIsIdle() || stampIn(regCompletedLow) >= issued || stampIn(regConsumedLow) > issued; });
}

void machine::releaseIndirectBuffers(KernelDevice* device, std::uint32_t client) {
  if (!device->cpInitialised || !client) return;
  const Stamp issued = readStamp(device->ring.state->lastIssued);
  for (std::uint32_t i = 0; i < device->ring.buffers->count; i++) {
    const IndirectBuffer& buffer = device->ring.buffers->buffers[i];
    if (__atomic_load_n(buffer.owner, __ATOMIC_SEQ_CST) != client) continue;
    *buffer.age = issued;
    exchangeWord(buffer.owner, client, 0);
  }
}

void machine::releaseCommandProcessor(KernelDevice* device, KeFile* file) {
  if (file != initialisedBy) return;
  device->cpInitialised = 0;
  std::free(device->ring.buffers);
  device->ring = {};
  initialisedBy = nullptr;
  stopped = true;
  card.allowDoorbell(false);
}

extern "C" {

int tarnex_cp_init(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  KernelDevice* device = stateOf(file).device;
  CommandProcessorRecord record;
  if (!fetch(record, argument)) return fail(keBadAddress);
  if (!device->registers) return fail(keNoDevice);
  if (record.bufferCount < 1 || record.bufferCount > maxIndirectBuffers || record.bufferSize < 16384 ||
      record.bufferSize % pageSize)
    return fail(keInvalidArgument);
  auto* control = reinterpret_cast<RingControlBlock*>(mapMemory(device, record.controlHandle, controlPageSize));
  if (!control) return fail(keInvalidArgument);
  // Only these copies are used from here on, because every client can write to the page.
  const std::uint32_t ringSize = control->ring.size, mask = control->ring.alignmentMask;
  auto* ring = reinterpret_cast<std::uint32_t*>(mapMemory(device, record.ringHandle, std::uint64_t{ringSize} * 4));
  std::uint8_t* pool = mapMemory(device, record.buffersHandle, std::uint64_t{record.bufferCount} * record.bufferSize);
  const bool sound =
      ring && pool && ringSize && !(ringSize & (ringSize - 1)) && mask && !(mask & (mask + 1)) && mask < ringSize;
  if (!sound) return fail(keInvalidArgument);
  auto* buffers = static_cast<IndirectBufferList*>(
      std::calloc(1, sizeof(IndirectBufferList) + record.bufferCount * sizeof(IndirectBuffer)));
  if (!buffers) return fail(keOutOfMemory);

  buffers->count = record.bufferCount;
  for (std::uint32_t i = 0; i < record.bufferCount; i++) {
    const std::uint32_t start = i * record.bufferSize;
    buffers->buffers[i] = {&control->bufferOwner[i],
                           &control->bufferAge[i],
                           0,
                           reinterpret_cast<std::uint32_t*>(pool + start),
                           record.bufferSize,
                           static_cast<std::uint32_t>(record.buffersHandle) + start};
  }
  std::free(device->ring.buffers);
  device->ring = {};
  device->ring.fd = -1;
  device->ring.registers = device->registers;
  device->ring.state = &control->ring;
  device->ring.ring = ring;
  device->ring.control = control;
  device->ring.buffers = buffers;
  device->ring.ringSize = ringSize;
  device->ring.alignmentMask = mask;
  device->ring.device = device;
  initialisedBy = file;
  device->cpInitialised = 1;
  stopped = false;
  card.allowDoorbell(true);
  return 0;
}

// Clients that wait for the chip call this now and then, and stop waiting if it fails.
int tarnex_flush_cache(KeInode*, KeFile*, std::uint32_t, Word) {
  if (stopped) return fail(keNoDevice);
  __ke_flush_cache();
  card.wake();
  return 0;
}

int tarnex_cp_resume(KeInode*, KeFile*, std::uint32_t, Word) {
  card.wake();
  return 0;
}
}
