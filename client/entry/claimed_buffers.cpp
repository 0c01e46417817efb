#include "client/entry/claimed_buffers.h"

#include <algorithm>
#include <new>

#include "abi/memory_kinds.h"
#include "client/context/entry/cmm_surface.h"
#include "client/entry/device_wait.h"
#include "client/entry/drm_ring.h"

struct OwnBuffer {
  IndirectBuffer buffer;
  std::uint32_t owner;  // as the control page has them for the pool
  Stamp age;
  Word handle;
  OwnBuffer* next;
};

namespace {

constexpr unsigned mostOwnBuffers = 64;

bool isRead(const QSConnection* qs, const OwnBuffer& own) {
  Stamp consumed;
  __tnxDRMGetTimeStamps(qs->connection, &consumed, nullptr);
  return consumed >= __atomic_load_n(&own.age, __ATOMIC_RELAXED);
}

OwnBuffer* firstOf(const QSConnection* qs) { return __atomic_load_n(&qs->ownBuffers, __ATOMIC_ACQUIRE); }

IndirectBuffer* claimOwn(const QSConnection* qs) {
  for (OwnBuffer* own = firstOf(qs); own; own = own->next) {
    std::uint32_t free = 0;
    if (!isRead(qs, *own) || !__atomic_compare_exchange_n(&own->owner, &free, qs->clientId, false, __ATOMIC_ACQUIRE,
                                                          __ATOMIC_RELAXED))
      continue;
    if (isRead(qs, *own)) return &own->buffer;
    giveBackBuffer(qs, &own->buffer);
  }
  return nullptr;
}

// Threads make theirs at the same time; none goes before the screen does.
IndirectBuffer* makeOwn(QSConnection* qs) {
  unsigned count = 0;
  for (const OwnBuffer* own = firstOf(qs); own; own = own->next) ++count;
  if (count >= mostOwnBuffers) return nullptr;
  const std::uint32_t size = qs->connection->buffers->buffers[0].size;
  BufferAddress address;
  const Word handle = tnxX11AllocMappedBuffer(qs->connection, size, kernelGart, &address);
  if (!handle) return nullptr;
  auto* const own = new (std::nothrow) OwnBuffer{};
  if (!own) {
    Word unused = handle;
    tnxX11FreeBuffer(qs->connection, &unused, size, &address);
    return nullptr;
  }
  own->buffer = {&own->owner, &own->age, 0, static_cast<std::uint32_t*>(address.cpu), size, address.chip};
  own->owner = qs->clientId;
  own->handle = handle;
  own->next = firstOf(qs);
  while (!__atomic_compare_exchange_n(&qs->ownBuffers, &own->next, own, false, __ATOMIC_RELEASE, __ATOMIC_RELAXED)) {
  }
  return &own->buffer;
}

}  // namespace

IndirectBuffer* claimBuffer(QSConnection* qs) {
  if (!qs->clientId) return nullptr;
  const auto claim = [qs] {
    IndirectBuffer* const buffer = claimReadBuffer(qs->connection, qs->clientId);
    return buffer ? buffer : claimOwn(qs);
  };
  if (IndirectBuffer* const buffer = claim()) return buffer;
  if (IndirectBuffer* const buffer = makeOwn(qs)) return buffer;
  if (!firstOf(qs)) return tarnex_DRMPoll(qs->connection, qs->clientId);
  for (DeviceWait wait(qs->connection->fd);; wait.round())
    if (IndirectBuffer* const buffer = claim()) return buffer;
}

void giveBackBuffer(const QSConnection* qs, IndirectBuffer* buffer) {
  std::uint32_t own = qs->clientId;
  __atomic_compare_exchange_n(buffer->owner, &own, 0, false, __ATOMIC_RELEASE, __ATOMIC_RELAXED);
}

void freeOwnBuffers(QSConnection* qs) {
  while (OwnBuffer* const own = qs->ownBuffers) {
    qs->ownBuffers = own->next;
    waitUntilConsumed(qs->connection, own->age);
    BufferAddress address{own->buffer.address, own->buffer.chipAddress};
    tnxX11FreeBuffer(qs->connection, &own->handle, own->buffer.size, &address);
    delete own;
  }
}
