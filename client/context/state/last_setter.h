#pragma once

#include <utility>

#include "client/core/forward.h"

// Which context last set values of a shared object. A value that another one has set already may be new to this one: it
// has not drawn with it yet.
class LastSetter {
 public:
  // To be called with each setting. True: another context may have set something since this one last did.
  bool replacedBy(const ContextRecord* ctx) { return std::exchange(context_, ctx) != ctx; }

 private:
  const ContextRecord* context_ = nullptr;
};
