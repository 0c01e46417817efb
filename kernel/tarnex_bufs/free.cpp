#include "kernel/agp_memory.h"
#include "kernel/device_life.h"
#include "kernel/messages.h"
#include "kernel/module.h"
#include "kernel/tarnex_bufs/buffer_queue.h"
#include "kernel/user_record.h"

int tarnex_free_buffer_queue(KernelDevice* device, BufferQueue* queue) {
  DeviceMap& map = queue->drmmap;
  KE_DEBUG("free buffer queue 0x%08lx (type %d)\n", shown(queue), queue->kind);
  if (queue->kind > PCIE_MEM) {
    KE_ERROR("Unknown buf type %d\n", queue->kind);
    return fail(keInvalidArgument);
  }
  if (queue->mapped) {
    if (!tarnex_rmmap(device, map.offset)) {
      KE_DEBUG("buffer qeue 0x%08lx still mapped\n", shown(queue));
      return fail(keBusy);
    }
    queue->mapped = 0;
    KE_DEBUG("map removed!\n");
  }

  const std::uint64_t size = std::uint64_t{queue->n_units} * pageSize;
  switch (queue->kind) {
    case kernelSystemPages:
      drm_free_pages_consistent(device, queue->pages, drm_order(size), keAreaPages, queue->busAddress);
      break;
    case kernelGart:
      tarnex_agpsup_free(device, queue->agp, 0);
      if (map.address) drm_ioremapfree(device, map.address, map.size);
      break;
    case kernelVisibleVideo:
      tarnex_aperture_free(device, device->ummAperture, queue->slot);
      break;
    case kernelHiddenVideo:
      tarnex_aperture_free(device, device->invisibleAperture, queue->slot);
      break;
    case PCIE_MEM:
      if (device->pcie) {
        tarnex_pcie_free(device, queue->pcie, 0);
        tarnex_aperture_free(device, device->pcie->aperture, queue->pcie->slot);
        drm_free(device, queue->pcie, sizeof(PcieMemoryEntry), keAreaPcie);
      }
      break;
    default:
      tarnex_aperture_free(device, device->*cachePools[queue->kind - kernelZMask].aperture, queue->slot);
  }

  if (queue->flags & modifyBufferTimmo) {
    __ke_atomic_sub(static_cast<int>(size), &device->timmoTotal);
    KE_DEBUG("remove as TIMMO buffer -> timmo buffer total size -= %ld -> %d\n", static_cast<long>(size),
             __ke_atomic_read(&device->timmoTotal));
  }
  drm_free(device, queue, sizeof(BufferQueue), keAreaBufferQueues);
  KE_DEBUG("buffer queue 0x%08lx successfully destroyed.\n", shown(queue));
  return 0;
}

int tarnex_free_dead_queues(KernelDevice* device) {
  __ke_down_struct_sem(device->os, keDeadQueues);
  BufferQueue* dead = device->deadQueues;
  device->deadQueues = nullptr;
  __ke_up_struct_sem(device->os, keDeadQueues);

  int freed = 0;
  BufferQueue* alive = nullptr;
  for (BufferQueue* next; dead; dead = next) {
    next = dead->next;
    if (!tarnex_free_buffer_queue(device, dead)) {
      freed++;
    } else {
      dead->next = alive;
      alive = dead;
    }
  }
  if (alive) {
    BufferQueue* last = alive;
    while (last->next) last = last->next;
    __ke_down_struct_sem(device->os, keDeadQueues);
    last->next = device->deadQueues;
    device->deadQueues = alive;
    __ke_up_struct_sem(device->os, keDeadQueues);
  }
  return freed;
}
