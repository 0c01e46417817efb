#include "client/on_machine/recorded_frames_driver.h"

#include <dlfcn.h>

#include "client/core/context.h"
#include "client/core/current_context.h"
#include "client/timmo/timmo_state.h"

namespace {

// The GL library has loaded the driver.
template <class Type>
Type* ofDriver(const char* name) {
  void* const driver = dlopen("mirvo_dri.so", RTLD_LAZY | RTLD_NOLOAD);
  return driver ? static_cast<Type*>(dlsym(driver, name)) : nullptr;
}

TimmoState* currentState() {
  const auto* const services = ofDriver<GlapiTable>("tnx_glapi");
  return services ? static_cast<ContextRecord*>(services->getContext())->timmo : nullptr;
}

}  // namespace

FrameKind frameKind() {
  const TimmoState* const timmo = currentState();
  if (!timmo || !timmo->active) return FrameKind::plain;
  return timmo->mode == TIMMO_REPLAY ? FrameKind::replayed : FrameKind::recorded;
}

void replaySmallFrames() {
  if (TimmoState* const timmo = currentState()) timmo->minFrameDwords = 0;
}
