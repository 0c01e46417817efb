#include "platform/chip/workers.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <x86intrin.h>

#include <algorithm>
#include <climits>

namespace chip {

namespace {

// In cycles of the time stamp counter: some two or three thousand are a microsecond.
constexpr std::uint64_t worthHelp = 100'000;  // what a helper should have to do when it is called
constexpr std::uint64_t patience = 40'000;    // how long a helper looks for the next job before it sleeps

long futex(std::atomic<std::uint32_t>& word, int operation, std::uint32_t value) {
  return syscall(SYS_futex, &word, operation | FUTEX_PRIVATE_FLAG, value, nullptr, nullptr, 0);
}

}  // namespace

Workers::Workers(unsigned threads) {
  if (threads == 0) threads = std::thread::hardware_concurrency();
  for (unsigned worker = 1; worker < threads; ++worker) helpers.emplace_back([this, worker] { help(worker); });
}

Workers::~Workers() {
  ending = true;
  job += 2;
  futex(job, FUTEX_WAKE, INT_MAX);
  for (std::thread& helper : helpers) helper.join();
}

void Workers::run(std::uint32_t count, void* newBody, Step newStep) {
  const std::uint64_t start = __rdtsc();
  std::uint32_t done = 0;
  std::uint64_t left = 0;
  while (done < count) {
    newStep(newBody, done++, 0);
    left = (__rdtsc() - start) / done * (count - done);
    if (left > 2 * worthHelp && !helpers.empty()) break;
  }
  if (done == count) return;
  items = count;
  body = newBody;
  step = newStep;
  next = done;
  const auto calls = static_cast<int>(std::min<std::uint64_t>(left / worthHelp, helpers.size()));
  wanted = calls;
  ++job;
  if (sleeping != 0) futex(job, FUTEX_WAKE, static_cast<std::uint32_t>(calls));
  takeItems(0);
  // Whoever comes in after this sees an even number and leaves without a look at the record.
  ++job;
  for (int look = 0; inside != 0; ++look)
    if (look < 1000)
      __builtin_ia32_pause();
    else
      std::this_thread::yield();
}

void Workers::takeItems(unsigned worker) {
  for (std::uint32_t item; (item = next.fetch_add(1, std::memory_order_relaxed)) < items;) step(body, item, worker);
}

void Workers::help(unsigned worker) {
  for (std::uint32_t seen = 0; !ending;) {
    for (const std::uint64_t start = __rdtsc(); job == seen && __rdtsc() - start < patience;) __builtin_ia32_pause();
    ++sleeping;
    while (job == seen) futex(job, FUTEX_WAIT, seen);
    --sleeping;
    const std::uint32_t current = job;
    if (current & 1) {
      ++inside;
      if (job == current && wanted.fetch_sub(1) > 0) takeItems(worker);
      --inside;
    }
    seen = current;
  }
}

}  // namespace chip
