#include "kernel/card.h"
#include "kernel/device_life.h"
#include "kernel/messages.h"
#include "kernel/module.h"
#include "kernel/user_record.h"

constinit KernelDevice tarnex_device{};

int tarnex_init(KernelDriverInfo* info) {
  if (__ke_PAGE_SIZE != 4096) {
    KE_ERROR("page size inconsistency in linked module binaries.\n");
    return fail(kePageSizeMismatch);
  }
  if (info->interfaceTag != kernelInterfaceTag) {
    KE_ERROR("incompatible device\n");
    return fail(keNoDevice);
  }
  __ke_memset(&tarnex_device, 0, sizeof(tarnex_device));
  drm_mem_init(&tarnex_device);
  tarnex_device.os = info;
  *info = {kernelInterfaceTag, &tarnex_device, tarnex_proc_list, "mirvo", 8, 13, 4, "Jun 21 2005"};
  drm_parse_options(__ke_module_parm());
  if (_lumox_IsDeviceSupported(&tarnex_device)) return 0;
  KE_ERROR("Device not found!\n");
  return fail(keNoDevice);
}

void tarnex_cleanup(KernelDriverInfo* info) {
  KE_ENTER();
  KernelDevice* device = info->device;
  if (!device || !device->agp.acquired) return;
  KE_DEBUG("release AGPGART module...\n");
  _tarnex_release_agp(device);
  device->agp.acquired = 0;
}
