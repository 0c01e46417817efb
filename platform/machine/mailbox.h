// Calls of a program to the device process, through shared memory. A caller claims a free slot, writes its call and
// passes the turn; a thread of the device executes it and passes the turn back. Both spin for a moment before they
// sleep, because the next call of a submission follows at once, and waking a thread takes a hundred times as long.
#pragma once

#include <linux/futex.h>
#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>
#include <x86intrin.h>

#include <atomic>
#include <climits>
#include <cstdint>

#include "platform/kernel/process_task.h"

namespace machine {

// Memory for a program to map: which of its descriptors, the offset in that file, and the contiguous length.
struct BusPlace {
  std::uint32_t file;
  std::uint64_t offset, length;
};

enum class Call : std::uint32_t {
  ioctl,    // command, address of the record
  map,      // offset, length, whether writable: counts until `unmap`; returns the first part
  mapPart,  // offset, bytes already mapped, bytes left
  unmap,    // offset
  bus,      // operation, address with the number of bytes above it, value: only if the whole bus is open
};

enum Turn : std::uint32_t { programsTurn = 0, kernelsTurn = 1, slotClosed = 2 };
// A flag in the same word as the turn: the other side sleeps until the turn changes. With a separate word, a late
// wake-up for one turn would end the sleep before the next.
constexpr std::uint32_t otherSleeps = 4;

struct alignas(64) CallSlot {
  std::atomic<std::uint32_t> caller;  // 0: free, else the thread that uses the slot
  std::atomic<std::uint32_t> served;  // a thread of the device serves this slot
  alignas(64) std::atomic<std::uint32_t> turn;
  Call call;
  std::int32_t process;
  std::int32_t thread;  // that calls: the kernel reaches the process's memory through it
  std::uint64_t arguments[3];
  std::int64_t result;  // negative: an error number
  BusPlace place;       // of `map` and `mapPart`
  ProcessTask task;     // not `none`: the program has to perform this task, and its result goes back
};

// Calls for the hardware lock can block for long. They only use the lower half of the slots, so that calls which
// release the lock always find one.
constexpr int callSlots = 64;

struct Mailbox {
  std::atomic<std::uint32_t> closed;  // the device process has ended
  CallSlot slots[callSlots];
};

inline long futex(std::atomic<std::uint32_t>& word, int operation, std::uint32_t value,
                  const timespec* limit = nullptr) {
  return syscall(SYS_futex, &word, operation, value, limit, nullptr, 0);
}

inline Turn turnOf(const CallSlot& slot) { return Turn{slot.turn.load(std::memory_order_acquire) & ~otherSleeps}; }

inline void passTurn(CallSlot& slot, Turn to) {
  if (slot.turn.exchange(to) & otherSleeps) futex(slot.turn, FUTEX_WAKE, INT_MAX);
}

// Spins for some microseconds while it is the other side's turn. True: the turn has come back.
inline bool spinForTurn(const CallSlot& slot, Turn others) {
  constexpr std::uint64_t limit = 60'000;  // cycles
  const std::uint64_t start = __rdtsc();
  while (turnOf(slot) == others) {
    if (__rdtsc() - start > limit) return false;
    _mm_pause();
  }
  return true;
}

// Sleeps until the turn may have changed, or until the time limit.
inline void sleepForTurn(CallSlot& slot, Turn others, const timespec* limit) {
  std::uint32_t word = others;
  if (slot.turn.compare_exchange_strong(word, others | otherSleeps) || word == (others | otherSleeps))
    futex(slot.turn, FUTEX_WAIT, others | otherSleeps, limit);
}

}  // namespace machine
