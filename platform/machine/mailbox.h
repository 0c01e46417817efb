// How a program's calls reach the device process: through memory that both map. A caller claims a free slot, fills in
// its call and passes the turn; a thread of the device answers and passes it back. Both spin for a moment before they
// sleep, because the next call of a submission follows at once and a sleeping thread costs a hundred times as much to
// reach.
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

// Where memory lies that a program maps: which of the descriptors it got, the place there, how much in one piece.
struct BusPlace {
  std::uint32_t file;
  std::uint64_t offset, length;
};

enum class Call : std::uint32_t {
  ioctl,    // command, address of the record
  map,      // offset, length, whether to write: counted until `unmap`; answers with the first part
  mapPart,  // offset, bytes already mapped, bytes left
  unmap,    // offset
  bus,      // operation, address with the number of bytes above it, value: where the whole bus is open
};

enum Turn : std::uint32_t { programsTurn = 0, kernelsTurn = 1, slotClosed = 2 };
// Beside the turn in its word: the other side sleeps until it changes. In a word of its own a late wake-up for one turn
// would use up the sleep before the next.
constexpr std::uint32_t otherSleeps = 4;

struct alignas(64) CallSlot {
  std::atomic<std::uint32_t> caller;  // 0: free, else the thread that uses the slot
  std::atomic<std::uint32_t> served;  // a thread of the device waits here
  alignas(64) std::atomic<std::uint32_t> turn;
  Call call;
  std::int32_t process;  // whose memory the addresses in the call mean
  std::uint64_t arguments[3];
  std::int64_t result;  // negative: an error number
  BusPlace place;       // of `map` and `mapPart`
  ProcessTask task;     // when it is one, the turn came for that, and its result goes back
};

// Waiting for the hardware lock may last. Such calls leave the upper half of the slots to the calls that end the wait.
constexpr int callSlots = 64;

struct Mailbox {
  std::atomic<std::uint32_t> closed;  // the device process is gone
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

// Spins for some microseconds while it is the other side's turn. True when the turn came back.
inline bool spinForTurn(const CallSlot& slot, Turn others) {
  constexpr std::uint64_t limit = 60'000;  // cycles
  const std::uint64_t start = __rdtsc();
  while (turnOf(slot) == others) {
    if (__rdtsc() - start > limit) return false;
    _mm_pause();
  }
  return true;
}

// Sleeps until the turn may have changed or the time is over.
inline void sleepForTurn(CallSlot& slot, Turn others, const timespec* limit) {
  std::uint32_t word = others;
  if (slot.turn.compare_exchange_strong(word, others | otherSleeps) || word == (others | otherSleeps))
    futex(slot.turn, FUTEX_WAIT, others | otherSleeps, limit);
}

}  // namespace machine
