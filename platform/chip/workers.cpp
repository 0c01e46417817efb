#include "platform/chip/workers.h"

namespace chip {

Workers::Workers(unsigned threads) {
  if (threads == 0) threads = std::thread::hardware_concurrency();
  for (unsigned worker = 1; worker < threads; ++worker) helpers.emplace_back([this, worker] { help(worker); });
}

Workers::~Workers() {
  ending = true;
  job += 2;
  job.notify_all();
  for (std::thread& helper : helpers) helper.join();
}

void Workers::run(std::uint32_t count, void* newBody, Step newStep) {
  if (count == 0) return;
  if (count == 1 || helpers.empty()) {
    for (std::uint32_t item = 0; item < count; ++item) newStep(newBody, item, 0);
    return;
  }
  items = count;
  body = newBody;
  step = newStep;
  next = 0;
  ++job;
  job.notify_all();
  takeItems(0);
  // Whoever comes in after this sees an even number and leaves without a look at the record.
  ++job;
  while (inside != 0) std::this_thread::yield();
}

void Workers::takeItems(unsigned worker) {
  for (std::uint32_t item; (item = next.fetch_add(1, std::memory_order_relaxed)) < items;) step(body, item, worker);
}

void Workers::help(unsigned worker) {
  // Drawing comes as many short jobs, and waking a sleeper takes longer than most of them.
  constexpr int patience = 4000;
  for (std::uint32_t seen = 0; !ending;) {
    for (int look = 0; look < patience && job == seen; ++look) __builtin_ia32_pause();
    job.wait(seen);
    const std::uint32_t current = job;
    if (current & 1) {
      ++inside;
      if (job == current) takeItems(worker);
      --inside;
    }
    seen = current;
  }
}

}  // namespace chip
