#pragma once

#include <dlfcn.h>

#include "platform/gl/displays.h"

// Loads the driver that the X server names for the screen, and initialises the screen with it. Returns the driver's
// screen. Null: that failed.
void* startDriver(_XDisplay*, int number, ScreenRecord* screen);

// An exported routine of the driver that is not among its callbacks, of which `callback` is any. Null: the driver does
// not export it.
template <typename Routine, typename Callback>
Routine* driverRoutine(Callback* callback, const char* name) {
  Dl_info info{};
  if (!dladdr(reinterpret_cast<void*>(callback), &info)) return nullptr;
  void* driver = dlopen(info.dli_fname, RTLD_NOW | RTLD_NOLOAD);
  if (!driver) return nullptr;
  auto* routine = reinterpret_cast<Routine*>(dlsym(driver, name));
  dlclose(driver);  // drops only this reference: the driver stays loaded
  return routine;
}
