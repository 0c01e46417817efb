#include "platform/gl/driver.h"

#include <dlfcn.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>
#include <string>

#include "abi/dri_protocol.h"
#include "abi/glapi.h"
#include "platform/gl/later_functions.h"

namespace {

using CreateScreen = decltype(&__driCreateScreen);

// The folder of the drivers: LIBGL_DRIVERS_PATH, by default the folder of this library.
std::string driverFolder() {
  if (const char* path = secure_getenv("LIBGL_DRIVERS_PATH")) return path;
  Dl_info info{};
  dladdr(reinterpret_cast<void*>(&driverFolder), &info);
  const char* slash = info.dli_fname ? std::strrchr(info.dli_fname, '/') : nullptr;
  return slash ? std::string(info.dli_fname, slash) : std::string(".");
}

// Makes this library's symbols global, because the driver resolves them by name. A program may have opened the library
// with RTLD_LOCAL.
void makeSymbolsGlobal() {
  Dl_info info{};
  if (dladdr(reinterpret_cast<void*>(&makeSymbolsGlobal), &info))
    dlopen(info.dli_fname, RTLD_NOW | RTLD_NOLOAD | RTLD_GLOBAL);
}

template <class Function>
bool find(void* driver, const char* name, Function* function) {
  *function = reinterpret_cast<Function>(dlsym(driver, name));
  return *function;
}

// Loads the driver and passes it this library's services, once per process. Null: loading has failed.
CreateScreen loadDriver(const std::string& name) {
  static std::mutex mutex;
  const std::lock_guard lock(mutex);
  static std::map<std::string, CreateScreen> loaded;
  auto [place, isNew] = loaded.try_emplace(name, nullptr);
  if (!isNew) return place->second;

  // The name comes from the server, so it must not lead out of the folder.
  const std::string file = driverFolder() + "/" + name + "_dri.so";
  makeSymbolsGlobal();
  void* driver = name.find('/') == std::string::npos ? dlopen(file.c_str(), RTLD_NOW) : nullptr;
  if (!driver) {
    const char* reason = dlerror();
    std::fprintf(stderr, "libGL error: the driver \"%s\" could not be loaded: %s\n", name.c_str(),
                 reason ? reason : "not a plain name");
    return nullptr;
  }
  decltype(&__glapiInitialize) initialize;
  decltype(&__driRegisterExtensions) registerExtensions;
  CreateScreen createScreen;
  if (!find(driver, "__driCreateScreen", &createScreen)) return nullptr;
  static const GlapiTable services = {glapiVersion,          _glapi_check_multithread, _glapi_set_context,
                                      _glapi_get_context,    _glapi_set_dispatch,      _glapi_get_dispatch_table_size,
                                      _glapi_add_entrypoint, _glapi_add_entrypoint2};
  if (find(driver, "__glapiInitialize", &initialize)) initialize(&services);
  if (find(driver, "__driRegisterExtensions", &registerExtensions)) registerExtensions();
  findLaterQueries(driver);
  return place->second = createScreen;
}

}  // namespace

void* startDriver(Display* display, int number, ScreenRecord* screen) {
  int capable = 0;
  if (!XF86DRIQueryDirectRenderingCapable(display, number, &capable) || !capable) return nullptr;
  int major, minor, patch;
  char* name = nullptr;
  if (!XF86DRIGetClientDriverName(display, number, &major, &minor, &patch, &name)) return nullptr;
  CreateScreen createScreen = loadDriver(name);
  std::free(name);
  if (!createScreen) return nullptr;
  return createScreen(display, number, &screen->driver, int(screen->visuals.size()), screen->visuals.data());
}
