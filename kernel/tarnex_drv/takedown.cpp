// Takedown: the last close frees everything that the device holds, in an order that avoids any use after free.
#define KE_FUNCTION "tarnex_takedown"

#include "kernel/card.h"
#include "kernel/device_life.h"
#include "kernel/messages.h"
#include "kernel/module.h"

namespace {

void freeLostQueues(KernelDevice* device) {
  KE_DEBUG("cleanup lost buffer queues\n");
  device->takedownFreedCount += tarnex_free_dead_queues(device);
  __ke_down_struct_sem(device->os, keDeadQueues);
  if (device->deadQueues) {
    for (BufferQueue* queue = device->deadQueues; queue; queue = queue->next)
      KE_ERROR("outstanding mapping for buffer queue 0x%08lx - memory leak probable!\n", shown(queue));
    KE_ERROR("dead buffer queue not empty!!\n");
    device->deadQueues = nullptr;
  }
  __ke_up_struct_sem(device->os, keDeadQueues);
}

void freeString(KernelDevice* device, char*& text, std::size_t length) {
  drm_free(device, text, length + 1, keAreaStrings);
  text = nullptr;
}

void freeNames(KernelDevice* device) {
  if (device->deviceName) {
    KE_DEBUG("free devname...\n");
    freeString(device, device->deviceName, __ke_strlen(device->deviceName));
  }
  if (device->unique) {
    KE_DEBUG("free unique\n");
    freeString(device, device->unique, device->uniqueLength);
    device->uniqueLength = 0;
  }
}

template <class Entry>
void freeChain(KernelDevice* device, Entry*& entry, int area) {
  while (entry) {
    Entry* next = entry->next;
    drm_free(device, entry, sizeof(Entry), area);
    entry = next;
  }
}

template <class Entry>
void freeBuckets(KernelDevice* device, Bucket<Entry> (&buckets)[16], int area) {
  for (Bucket<Entry>& bucket : buckets) {
    freeChain(device, bucket.head, area);
    bucket.tail = nullptr;
  }
}

void freeAgp(KernelDevice* device) {
  AgpDeviceState& agp = device->agp;
  if (!agp.acquired) return;
  KE_DEBUG("cleanup AGP memory...\n");
  if (agp.memory) KE_DEBUG("free AGP memory\n");
  for (AgpMemoryEntry* entry = agp.memory; entry; entry = entry->next) {
    if (entry->slot) tarnex_unbind_agp(device, entry->slot);
    drm_free_agp(device, entry->memory, entry->pages);
  }
  freeChain(device, agp.memory, keAreaAgp);
  _tarnex_release_agp(device);
  agp.acquired = 0;
}

void unmapFromKernel(KernelDevice* device, DeviceMap* map) {
  if (map->address) drm_ioremapfree(device, map->address, map->size);
  map->address = nullptr;
}

void freeMap(KernelDevice* device, DeviceMap* map) {
  KE_DEBUG("map 0x%08lx, type=%d, map_count=%d\n", shown(map), map->type, __ke_atomic_read(&map->mapCount));
  const char* name = nullptr;
  bool ours = true;  // false: the map belongs to a buffer queue or context
  switch (map->type) {
    case _DRM_FRAME_BUFFER:
      name = "_DRM_FRAME_BUFFER";
      break;
    case _DRM_REGISTERS:
      name = "_DRM_REGISTERS";
      break;
    case _DRM_SHM:
      name = "_DRM_SHM";
      break;
    case _TARNEX_AGP:
      name = "_TARNEX_AGP";
      break;
    case _TARNEX_PCIE:
      name = "_TARNEX_PCIE", ours = false;
      break;
    case _TARNEX_CTX:
      name = "_TARNEX_CTX", ours = false;
      break;
    case _TARNEX_PCIBUF:
      name = "_TARNEX_PCIBUF", ours = false;
      break;
    case _TARNEX_AGPBUF:
      name = "_TARNEX_AGPBUF", ours = false;
      break;
    case _TARNEX_LFBBUF:
      name = "_TARNEX_LFBBUF", ours = false;
      break;
    default:
      KE_ERROR("map 0x%08lx - type UNKNOWN %d\n", shown(map), map->type);
      return;
  }
  KE_DEBUG("map 0x%08lx - type %s\n", shown(map), name);
  if (!ours) return;

  if (map->type == _DRM_SHM) {
    drm_vfree(map->address, map->size, 1);
  } else {
    if (map->type != _TARNEX_AGP && __ke_config_mtrr && map->mtrr >= 0) {
      KE_DEBUG("deleting mtrr %d ... (offset=0x%lx, size=0x%lx)\n", map->mtrr, map->offset, map->size);
      [[maybe_unused]] const int result = __ke_mtrr_del(map->mtrr, map->offset, map->size);
      KE_DEBUG("mtrr_del = %d\n", result);
    }
    unmapFromKernel(device, map);
  }
  drm_free(device, map, sizeof(DeviceMap), keAreaMaps);
}

void freeMaps(KernelDevice* device) {
  KE_DEBUG("clear map area (including mtrr information)\n");
  KE_DEBUG("maplist.head 0x%08lx\n", shown(device->maps));
  for (DeviceMap *map = device->maps, *next; map; map = next) {
    next = map->next;
    freeMap(device, map);
  }
  KE_DEBUG("reinit maplist\n");
  device->maps = nullptr;
  device->mapCount = 0;
}

void freeContexts(KernelDevice* device) {
  KE_DEBUG("cleanup contexts\n");
  __ke_spin_lock(device->os, keLockContexts);
  if (device->contexts) {
    for (int i = __ke_atomic_read(&device->contextCounter); i-- > 0;) {
      ContextSlot& slot = device->contexts[i];
      if (!slot.pages) continue;
      KE_DEBUG("free context slot %d - usage_count %d\n", i, slot.usageCount);
      drm_free_pages(device, slot.pages, slot.order, keAreaContexts);
      slot = {};
    }
    drm_free(device, device->contexts, device->contextTableSize * sizeof(ContextSlot), keAreaContextTable);
    device->contexts = nullptr;
    device->contextTableSize = 0;
  }
  __ke_atomic_set(&device->contextCounter, 0);
  __ke_spin_unlock(device->os, keLockContexts);
}

void freeQueue(KeWaitQueue*& queue) {
  if (queue) __ke_free_wait_queue_head_struct(queue);
  queue = nullptr;
}

void freeLocks(KernelDevice* device) {
  if (device->irqQueue) {
    KE_DEBUG("remove irq wait lock\n");
    __ke_wake_up_interruptible(device->irqQueue);
    freeQueue(device->irqQueue);
  }
  if (device->hardwareLock) {
    KE_DEBUG("remove hw lock\n");
    device->hardwareLock = nullptr;
    device->lockHolder[0] = device->lockHolder[1] = 0;
    if (device->lockQueue) __ke_wake_up_interruptible(device->lockQueue);
  }
  device->afterMutexes = 0;
  freeQueue(device->lockQueue);
  device->registers = nullptr;
  __ke_atomic_set(&device->ready, 1);
}

void freePools(KernelDevice* device) {
  const struct {
    ApertureManager*& aperture;
    const char* name;
  } pools[] = {{device->ummAperture, "UMM aperture"},
               {device->invisibleAperture, "invisible UMM aperture"},
               {device->zMaskAperture, "UMM ZMask aperture"},
               {device->hiZAperture, "UMM HIZ aperture"},
               {device->cMaskAperture, "UMM CMask aperture"}};
  if (!device->ummInitialised) return;
  for (const auto& pool : pools)
    if (pool.aperture) {
      KE_DEBUG("terminate %s 0x%08lx\n", pool.name, shown(pool.aperture));
      tarnex_term_aperture(device, pool.aperture);
      pool.aperture = nullptr;
    }
  device->ummInitialised = 0;
}

}  // namespace

void tarnex_takedown(KernelDevice* device) {
  KE_ENTER();
  tarnex_remove_all_drawables(device);
  tarnex_unregister_all_textures(device);
  if (device->stereoCount) {
    _lumox_EnableStereo(device, 0);
    device->stereoCount = 0;
  }
  freeLostQueues(device);

  __ke_down_struct_sem(device->os, kePools);
  freeNames(device);
  KE_DEBUG("clear magiclist list\n");
  freeBuckets(device, device->magics, keAreaMagic);
  KE_DEBUG("clear mutexlist list\n");
  freeBuckets(device, device->mutexes, keAreaMutexes);
  freeAgp(device);
  KE_DEBUG("clear vma list (only built for debugging)\n");
  freeChain(device, device->vmas, keAreaVma);
  freeMaps(device);
  freeContexts(device);
  freeLocks(device);
  freePools(device);
  device->cpInitialised = 0;
  __ke_atomic_set(&device->timmoTotal, 0);
  __ke_up_struct_sem(device->os, kePools);

  if (device->irqInstalled) _lumox_close_irq(device);
  KE_DEBUG("takedown finished\n");
}
