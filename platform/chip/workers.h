// The chip's thread pool, for all units and one job at a time.
//
// Most jobs are short, and waking a thread takes as long as many of them. So the thread that has a job begins alone,
// and every working thread calls one more helper as long as enough work is left: no thread has to wake all others, and
// a wrong estimate at the start does no harm. On a busy computer this also keeps short jobs away from helpers, which
// might have to wait for a core in the middle of their work.
#pragma once

#include <atomic>
#include <cstdint>
#include <thread>
#include <type_traits>
#include <vector>

namespace chip {

extern const bool oneCore;  // the process may run on one core only

class Workers {
 public:
  explicit Workers(unsigned threads);  // the caller of forEach included; 0: as many as there are cores
  ~Workers();
  Workers(const Workers&) = delete;

  unsigned count() const { return static_cast<unsigned>(helpers.size()) + 1; }

  // Runs body(i) for each i below `items`, in any order, and returns when all are done. The result must not depend on
  // which thread ran what. `body` must not call forEach. body(i, worker) also gets the number of the thread, below
  // count().
  template <class Body>
  void forEach(std::uint32_t items, Body&& body) {
    using Plain = std::remove_reference_t<Body>;
    run(items, const_cast<void*>(static_cast<const void*>(&body)), [](void* self, std::uint32_t item, unsigned worker) {
      if constexpr (std::is_invocable_v<Plain&, std::uint32_t, unsigned>) {
        (*static_cast<Plain*>(self))(item, worker);
      } else {
        (*static_cast<Plain*>(self))(item);
      }
    });
  }

 private:
  using Step = void (*)(void* body, std::uint32_t item, unsigned worker);
  enum State : std::uint32_t { asleep, looking, called, working, dismissed };
  struct alignas(64) Helper {
    std::atomic<std::uint32_t> state{looking};
    std::thread thread;
  };

  void run(std::uint32_t items, void* body, Step step);
  void takeItems(unsigned worker);
  void callHelper(bool wake);
  void help(unsigned worker);
  void waitForHelpers();

  std::vector<Helper> helpers;
  // Helpers that were called and have not finished. Only the thread that has the job and engaged helpers call others,
  // so the job is done when this is 0.
  alignas(64) std::atomic<std::uint32_t> engaged{0};
  std::atomic<bool> ownerSleeps{false};
  alignas(64) std::atomic<std::uint32_t> next{0};
  std::uint32_t items = 0;
  void* body = nullptr;
  Step step = nullptr;
};

}  // namespace chip
