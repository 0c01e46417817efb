#include <initializer_list>

#include "kernel/device_life.h"
#include "kernel/messages.h"
#include "kernel/user_record.h"

int tarnex_setup_dev(KernelDevice* device) {
  KE_ENTER();
  for (KeAtomic* counter : {&device->ioctlsInFlight, &device->counter1, &device->opens, &device->closes,
                            &device->ioctls, &device->counters[0], &device->counters[1], &device->counters[2]})
    __ke_atomic_set(counter, 0);
  __ke_memset(device->mutexes, 0, sizeof(device->mutexes));
  __ke_memset(device->magics, 0, sizeof(device->magics));
  device->maps = nullptr;
  device->mapCount = 0;
  device->hardwareLock = nullptr;
  device->vmas = nullptr;

  int result = 0;
  device->lockQueue = __ke_alloc_wait_queue_head_struct();
  if (!device->lockQueue) {
    KE_ERROR("out of memory when allocating lock wait_queue!\n");
    result = fail(keOutOfMemory);
  }
  device->irqQueue = __ke_alloc_wait_queue_head_struct();
  if (!device->irqQueue) {
    KE_ERROR("out of memory when allocating irq wait_queue!\n");
    return fail(keOutOfMemory);
  }
  __ke_atomic_set(&device->ready, 1);
  __ke_atomic_set(&device->timmoTotal, 0);
  device->stereoCount = 0;
  device->pcie = nullptr;
  return result;
}
