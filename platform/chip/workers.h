// The cores that share the chip's work. One pool serves all units, one job at a time.
//
// Most jobs are short, and to wake a sleeper takes as long as many of them. So the thread that brings a job begins
// alone. A thread at work calls one more helper as long as what is left is worth it: no thread has to wake them all,
// and an estimate that was wrong at first does no harm. On a busy computer, where a helper may have to wait for a
// processor with work in its hands, that also keeps the short jobs out of its way.
#pragma once

#include <atomic>
#include <cstdint>
#include <thread>
#include <type_traits>
#include <vector>

namespace chip {

extern const bool oneCore;  // is all that this process may run on

class Workers {
 public:
  explicit Workers(unsigned threads);  // the caller of forEach included; 0: as many as there are cores
  ~Workers();
  Workers(const Workers&) = delete;

  unsigned count() const { return static_cast<unsigned>(helpers.size()) + 1; }

  // Runs body(i) for each i below `items`, in no fixed order, and returns when all are done. The picture must not
  // depend on who ran what. `body` must not call forEach. body(i, worker) also learns who runs it, 0 to count() - 1.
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
  // Those called and not yet through. Only the owner of the job and engaged helpers call others, so the job is over
  // once it is 0.
  alignas(64) std::atomic<std::uint32_t> engaged{0};
  std::atomic<bool> ownerSleeps{false};
  alignas(64) std::atomic<std::uint32_t> next{0};
  std::uint32_t items = 0;
  void* body = nullptr;
  Step step = nullptr;
};

}  // namespace chip
