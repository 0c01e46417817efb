// GL's active texture unit, which routines without a unit argument use. It is restored at the end of the scope.
#pragma once

#include "client/context/context.h"

class ActiveUnit {
 public:
  explicit ActiveUnit(ContextRecord* ctx) : active_(ctx->attribs.texture.activeUnit), before_(active_) {}
  ActiveUnit(ContextRecord* ctx, int unit) : ActiveUnit(ctx) { select(unit); }
  ~ActiveUnit() { active_ = before_; }
  ActiveUnit(const ActiveUnit&) = delete;
  ActiveUnit& operator=(const ActiveUnit&) = delete;

  void select(int unit) { active_ = unit; }

 private:
  std::int32_t& active_;
  const std::int32_t before_;
};
