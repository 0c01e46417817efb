// The stereo output is on while at least one client has enabled it.
#include "kernel/card.h"
#include "kernel/ioctl_handlers.h"
#include "kernel/messages.h"
#include "kernel/module.h"
#include "kernel/user_record.h"

int tarnex_enable_stereo_on_device(KernelDevice* device, int on) {
  KE_ENTER();
  int result = 1;
  __ke_spin_lock(device->os, keLockOpenCount);
  if (on) {
    if (device->stereoCount++ == 0 && !_lumox_EnableStereo(device, 1)) device->stereoCount = result = 0;
  } else if (device->stereoCount > 0 && --device->stereoCount == 0) {
    _lumox_EnableStereo(device, 0);
  }
  __ke_spin_unlock(device->os, keLockOpenCount);
  return result;
}

int tarnex_enable_stereo(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  KE_ENTER();
  FilePrivate* caller = __ke_get_file_priv(file);
  KernelDevice* device = caller->device;
  if (!device->registers) {
    KE_ERROR("No IO register map found!\n");
    return fail(keNoDevice);
  }
  std::uint32_t on;
  if (!fetch(on, argument)) return fail(keBadAddress);
  KE_DEBUG("enable = %d\n", on);

  int result = 0;
  __ke_down(caller->semaphore);
  if (on) {
    KE_DEBUG("enable\n");
    if (!caller->stereo && !(tarnex_SuperFlags & superFlagsNoHardwareStereo)) {
      caller->stereo = tarnex_enable_stereo_on_device(device, 1);
      if (!caller->stereo) {
        KE_DEBUG("failed to enable stereo on HW\n");
        result = fail(keNoDevice);
      }
    }
  } else {
    KE_DEBUG("disable\n");
    if (caller->stereo) tarnex_enable_stereo_on_device(device, 0);
    caller->stereo = 0;
  }
  __ke_up(caller->semaphore);
  return result;
}
