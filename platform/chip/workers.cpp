#include "platform/chip/workers.h"

#include <linux/futex.h>
#include <sched.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <x86intrin.h>

#include <algorithm>

namespace chip {

namespace {

// In cycles of the time stamp counter; some two or three thousand take a microsecond.
constexpr std::uint64_t worthAsking = 10'000, worthWaking = 100'000;  // work left for each thread after one more joins
constexpr std::uint64_t patience = 40'000;                            // how long a thread polls before it sleeps

long futex(std::atomic<std::uint32_t>& word, int operation, std::uint32_t value) {
  return syscall(SYS_futex, &word, operation | FUTEX_PRIVATE_FLAG, value, nullptr, nullptr, 0);
}

// The number of cores that this process may run on. Containers can have far fewer than the machine, and several threads
// on one core only slow each other down.
unsigned coresToRunOn() {
  cpu_set_t cores;
  return sched_getaffinity(0, sizeof cores, &cores) == 0 ? static_cast<unsigned>(CPU_COUNT(&cores))
                                                         : std::max(std::thread::hardware_concurrency(), 1u);
}

bool change(std::atomic<std::uint32_t>& state, std::uint32_t from, std::uint32_t to) {
  return state.load(std::memory_order_relaxed) == from && state.compare_exchange_strong(from, to);
}

}  // namespace

const bool oneCore = coresToRunOn() == 1;

Workers::Workers(unsigned threads) : helpers((threads ? threads : coresToRunOn()) - 1) {
  for (unsigned i = 0; i < helpers.size(); ++i) helpers[i].thread = std::thread([this, i] { help(i + 1); });
}

Workers::~Workers() {
  for (Helper& helper : helpers) {
    helper.state = dismissed;
    futex(helper.state, FUTEX_WAKE, 1);
    helper.thread.join();
  }
}

void Workers::run(std::uint32_t count, void* newBody, Step newStep) {
  items = count;
  body = newBody;
  step = newStep;
  next = 0;
  _mm_sfence();  // makes non-temporal stores visible (streamed_list.h)
  takeItems(0);
  if (engaged != 0) waitForHelpers();
}

void Workers::takeItems(unsigned worker) {
  const std::uint64_t start = __rdtsc();
  std::uint64_t done = 0;
  for (std::uint32_t item; (item = next.fetch_add(1, std::memory_order_relaxed)) < items;) {
    step(body, item, worker);
    ++done;
    const std::uint32_t begun = next.load(std::memory_order_relaxed), others = engaged.load(std::memory_order_relaxed);
    if (begun >= items || others >= helpers.size()) continue;
    const std::uint64_t left = (__rdtsc() - start) / done * (items - begun) / (others + 2);
    if (left > worthAsking) callHelper(left > worthWaking);
  }
  _mm_sfence();
}

// Calls one helper: first those that are awake, always in the same order, so that the others can stay asleep.
void Workers::callHelper(bool wake) {
  ++engaged;
  for (Helper& helper : helpers)
    if (change(helper.state, looking, called)) return;
  for (Helper& helper : helpers) {
    if (!wake || !change(helper.state, asleep, called)) continue;
    futex(helper.state, FUTEX_WAKE, 1);
    return;
  }
  --engaged;
}

// Cancels helpers that were called but have not begun, and waits for the others.
void Workers::waitForHelpers() {
  for (Helper& helper : helpers)
    if (change(helper.state, called, looking)) --engaged;
  for (const std::uint64_t start = __rdtsc(); engaged != 0 && __rdtsc() - start < patience;) __builtin_ia32_pause();
  if (engaged == 0) return;
  ownerSleeps = true;
  while (const std::uint32_t still = engaged) futex(engaged, FUTEX_WAIT, still);
  ownerSleeps = false;
}

void Workers::help(unsigned worker) {
  std::atomic<std::uint32_t>& state = helpers[worker - 1].state;
  for (std::uint64_t start = __rdtsc(); state != dismissed;) {
    if (change(state, called, working)) {
      takeItems(worker);
      state = looking;
      if (--engaged == 0 && ownerSleeps) futex(engaged, FUTEX_WAKE, 1);
    } else if (__rdtsc() - start < patience) {
      __builtin_ia32_pause();
      continue;
    } else if (change(state, looking, asleep)) {
      while (state == asleep) futex(state, FUTEX_WAIT, asleep);
    }
    start = __rdtsc();
  }
}

}  // namespace chip
