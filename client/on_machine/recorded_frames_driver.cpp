#include "client/on_machine/recorded_frames_driver.h"

#include <dlfcn.h>

#include "client/context/context.h"
#include "client/context/current_context.h"
#include "client/context/timmo/timmo_state.h"

namespace {

// Finds a symbol in the driver, which the GL library has loaded.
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

RecordedFrame recordedFrame() {
  const TimmoState* const timmo = currentState();
  if (!timmo || !timmo->active) return {};
  return {timmo->mode == TIMMO_REPLAY ? FrameKind::replayed : FrameKind::recorded, timmo->resyncCount,
          timmo->recordedDwords, timmo->replayedDwords, timmo->extreme};
}

void recordNextFrame() {
  if (TimmoState* const timmo = currentState()) {
    timmo->recordNext = true;
    timmo->patience = timmo->smallFrames = 0;
  }
}

void neverRecord() {
  if (TimmoState* const timmo = currentState()) timmo->enabled = false;
}

void replaySmallFrames() {
  if (TimmoState* const timmo = currentState()) timmo->minFrameDwords = 0;
}
