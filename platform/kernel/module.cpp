#include "platform/kernel/module.h"

#include "platform/kernel/module_options.h"

namespace machine {

static KernelDriverInfo driverInfo;

int loadModule(const std::string& options) {
  moduleOptions = options;
  driverInfo = {};
  driverInfo.interfaceTag = kernelInterfaceTag;
  const int result = tarnex_init(&driverInfo);
  // The detection has cleared the flags that the options ask for.
  if (result == 0) drm_parse_options(moduleOptions.c_str());
  return result;
}

void unloadModule() { tarnex_cleanup(&driverInfo); }

}  // namespace machine
