// The processor's turn at the window's pixels. It has the hardware lock meanwhile: else the window may move, and its
// old place belongs to others. These wait for some milliseconds and two rows or primitives at most: all long loops ask
// giveWay.
#pragma once

#include <chrono>
#include <utility>

#include "client/core/forward.h"

class WindowTurn {
 public:
  explicit WindowTurn(ContextRecord* ctx);
  WindowTurn(const WindowTurn&) = delete;
  WindowTurn& operator=(const WindowTurn&) = delete;

  static WindowTurn* current();  // of the calling thread; null outside
  void begin();                  // once the chip has finished; nothing in a turn that has begun
  bool giveWay();                // false: the window got another size, and has no place for the rest of an image

 protected:
  ~WindowTurn();
  virtual void prepare() = 0;  // waits for the chip, without the lock

 private:
  ContextRecord* ctx_;
  WindowTurn* outer_;
  bool begun_ = false;
  std::chrono::steady_clock::time_point wanted_;  // since when others were seen to wait; 0: they were not
};

// The usual one: it begins at once and ends with its scope.
template <class Prepare>
class HeldWindow final : public WindowTurn {
 public:
  HeldWindow(ContextRecord* ctx, Prepare prepare) : WindowTurn(ctx), prepare_(std::move(prepare)) { begin(); }

 private:
  void prepare() override { prepare_(); }
  Prepare prepare_;
};

// For loops that do not know in whose turn they are.
inline bool giveWay() {
  WindowTurn* const turn = WindowTurn::current();
  return !turn || turn->giveWay();
}
