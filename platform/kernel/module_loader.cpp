#include "platform/kernel/module_loader.h"

#include "platform/kernel/bus.h"
#include "platform/kernel/module_options.h"
#include "platform/kernel/system.h"

namespace machine {

static KernelDriverInfo driverInfo;

int loadModule(const std::string& options) {
  moduleOptions = options;
  driverInfo = {};
  driverInfo.interfaceTag = kernelInterfaceTag;
  const int result = tarnex_init(&driverInfo);
  // Device detection has reset the flags that the options set.
  if (result == 0) drm_parse_options(moduleOptions.c_str());
  return result;
}

void unloadModule() { tarnex_cleanup(&driverInfo); }

void reportLostMemory() {
  __ke_lock_kernel();  // another file may be closing, and the device with it
  if (tarnex_device.openCount == 0 && (pagesInUse() || kernelMemoryInUse()))
    __ke_printk("<3>[mirvo:%s] *ERROR* %u pages and %ld bytes were not freed\n", __func__, pagesInUse(),
                kernelMemoryInUse());
  __ke_unlock_kernel();
}

}  // namespace machine
