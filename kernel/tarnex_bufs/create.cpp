// Creates buffers. Each kind of memory is allocated from its own pool.
#include "kernel/agp_memory.h"
#include "kernel/ioctl_handlers.h"
#include "kernel/messages.h"
#include "kernel/module.h"
#include "kernel/tarnex_bufs/buffer_queue.h"
#include "kernel/user_record.h"

namespace {

// The records of the ioctls have 32-bit addresses and signed 32-bit sizes.
constexpr std::uint64_t memoryLimit = std::uint64_t{1} << 31;

BufferQueue* newQueue(KernelDevice* device, std::uint32_t kind, std::uint32_t units) {
  auto* queue = static_cast<BufferQueue*>(drm_alloc(device, sizeof(BufferQueue), keAreaBufferQueues));
  if (!queue) return nullptr;
  *queue = {};
  queue->kind = kind;
  queue->n_units = units;
  queue->drmmap.type = mapNone;
  queue->drmmap.mtrr = -1;
  queue->drmmap.size = std::uint64_t{units} * pageSize;
  return queue;
}

int systemPages(KernelDevice* device, BufferQueue* queue) {
  const std::uint64_t size = queue->drmmap.size;
  const int order = drm_order(size);
  std::uint64_t bus = 0;
  queue->pages = drm_alloc_pages_consistent(device, order, keAreaPages, &bus);
  if (!queue->pages) return fail(keOutOfMemory);
  if ((bus + size) >> 32) {
    drm_free_pages_consistent(device, queue->pages, order, keAreaPages, bus);
    return fail(keOutOfMemory);
  }
  __ke_memset(queue->pages, 0, size);  // they may hold data of another process
  if (__ke_debuglevel & keFillNewPages)
    for (std::uint64_t i = 0; i < size / 8; i++) static_cast<std::uint64_t*>(queue->pages)[i] = 0xDEADBEAF;
  queue->busAddress = bus;
  queue->drmmap.type = _TARNEX_PCIBUF;
  queue->drmmap.address = queue->pages;
  queue->drmmap.offset = bus;  // clients must not see the kernel's address
  queue->hw_offset = static_cast<std::uint32_t>(bus);
  KE_DEBUG("page ptr=0x%08lx (physical_address=0x%08lx)\n", shown(queue->pages), static_cast<unsigned long>(bus));
  return 0;
}

int agpMemory(KernelDevice* device, BufferQueue* queue, bool fromTop) {
  if (!device->agp.acquired) {
    KE_ERROR("AGP/GART module was not acquired!\n");
    return fail(keNoDevice);
  }
  int error = 0;
  AgpMemoryEntry* entry = tarnex_agpsup_alloc(device, queue->drmmap.size, 0, &error, 0);
  if (!entry) return error;
  entry->slot = tarnex_bind_agp(device, entry->memory, keAnywhere, fromTop);
  if (!entry->slot) {
    KE_DEBUG("no space in GART aperture!\n");
    tarnex_agpsup_free(device, entry, 0);
    return fail(keOutOfMemory);
  }
  queue->agp = entry;
  queue->drmmap.type = _TARNEX_AGPBUF;
  queue->hw_offset = static_cast<std::uint32_t>(entry->slot->address);
  queue->drmmap.offset = queue->hw_offset;
  KE_DEBUG("agpmem=0x%08lx (physical_address=0x%08lx)\n", shown(entry), static_cast<unsigned long>(queue->hw_offset));
  return 0;
}

int videoMemory(KernelDevice* device, BufferQueue* queue, bool fromTop) {
  if (!device->ummInitialised) {
    KE_ERROR("UMM not initialized!\n");
    return fail(keNoDevice);
  }
  const bool visible = queue->kind == kernelVisibleVideo;
  ApertureManager* aperture = visible ? device->ummAperture : device->invisibleAperture;
  const std::uint64_t base = visible ? device->visibleBase : device->invisibleBase;
  KE_DEBUG("%s: aperture=0x%08lx fb_offset=0x%08lx\n", visible ? "_TARNEX_LFB_MEM" : "_TARNEX_INVISIBLE_MEM",
           shown(aperture), static_cast<unsigned long>(base));
  queue->slot = aperture ? tarnex_aperture_alloc(device, aperture, queue->n_units, fromTop) : nullptr;
  if (!queue->slot) return fail(keOutOfMemory);
  KE_DEBUG("UMM aperture page_index %d\n", queue->slot->first);
  if (visible) queue->drmmap.type = _TARNEX_LFBBUF;
  queue->drmmap.offset = base + std::uint64_t{queue->slot->first} * pageSize;
  queue->hw_offset = static_cast<std::uint32_t>(queue->drmmap.offset - device->fbBusBase + device->fbChipBase);
  KE_DEBUG("ummslot=0x%08lx (physical_address=0x%08lx)\n", shown(queue->slot),
           static_cast<unsigned long>(queue->hw_offset));
  return 0;
}

int pcieMemory(KernelDevice* device, BufferQueue* queue, bool fromTop) {
  PcieGartState* pcie = device->pcie;
  if (!pcie) {
    KE_ERROR("PCIe was not acquired\n");
    return fail(keInvalidArgument);
  }
  int error = 0;
  PcieMemoryEntry* entry = tarnex_pcie_alloc(device, queue->drmmap.size, 0, &error, 0);
  if (!entry) return error;
  KE_DEBUG("pciemem->memory 0x%08x, pciemem->memory->page_count 0x%08x\n",
           static_cast<std::uint32_t>(shown(entry->memory)), entry->pages);
  entry->slot = tarnex_bind_pcie(device, entry, keAnywhere, fromTop);
  if (!entry->slot) {
    KE_DEBUG("no space in GART aperture!\n");
    tarnex_pcie_free(device, entry, 0);
    drm_free(device, entry, sizeof(PcieMemoryEntry), keAreaPcie);
    return fail(keOutOfMemory);
  }
  const auto address = static_cast<std::uint32_t>(entry->slot->address);
  if (!pcie->device_base) pcie->device_base = address - entry->slot->first * pageSize;
  KE_DEBUG("pcie->device_base 0x%08x\n", pcie->device_base);
  queue->pcie = entry;
  queue->drmmap.type = _TARNEX_PCIE;
  queue->drmmap.offset = address;
  queue->drmmap.address = reinterpret_cast<void*>(entry->slot->address);
  queue->hw_offset = entry->slot->first * pageSize + pcie->device_base;
  KE_DEBUG("pciemem=0x%08lx (physical_address=0x%08lx) size=0x%08lx\n", shown(entry),
           static_cast<unsigned long>(queue->hw_offset), static_cast<unsigned long>(queue->drmmap.size));
  return 0;
}

void logMapping([[maybe_unused]] const BufferQueue* queue) {
  KE_DEBUG("mapping.hw_offset=0x%08lx mapping.drmmap.offset=0x%08lx pBufs->mapping.drmmap.size=%ld\n",
           static_cast<unsigned long>(queue->hw_offset), static_cast<unsigned long>(queue->drmmap.offset),
           static_cast<long>(queue->drmmap.size));
}

// Moves the start of the buffer to the alignment, within the extra pages that were allocated for it: the chip address,
// the map offset and the kernel address change by the same distance.
void align(BufferQueue* queue, std::uint32_t alignment) {
  logMapping(queue);
  KE_DEBUG("alignment_mask 0x%08lx alignment_offset=%ld\n", -static_cast<unsigned long>(alignment),
           static_cast<long>(queue->hw_offset & (alignment - 1)));
  const std::uint32_t distance = -queue->hw_offset & (alignment - 1);
  queue->hw_offset += distance;
  queue->drmmap.offset += distance;
  queue->drmmap.size -= distance;
  if (queue->drmmap.address) queue->drmmap.address = static_cast<char*>(queue->drmmap.address) + distance;
  logMapping(queue);
}

}  // namespace

int create_buffer_queue(FilePrivate* caller, std::uint64_t pages, std::uint32_t pageAlignment, std::uint32_t kind,
                        bool fromTop, BufferQueue** out) {
  KernelDevice* device = caller->device;
  KE_DEBUG("n_pages=%d page_alignment=%d type=%d invert_allocation_scheme=%d\n", static_cast<int>(pages), pageAlignment,
           kind, fromTop);
  if (!pageAlignment) {
    KE_ERROR("kernel module coding error: page_alignment %d\n", pageAlignment);
    return fail(keInvalidArgument);
  }
  const std::uint64_t units = pages + pageAlignment - 1;
  if (units * pageSize >= memoryLimit) return fail(keOutOfMemory);
  BufferQueue* queue = newQueue(device, kind, static_cast<std::uint32_t>(units));
  if (!queue) return fail(keOutOfMemory);
  KE_DEBUG("pBufs->n_units = %d\n", queue->n_units);

  int error;
  switch (kind) {
    case kernelSystemPages:
      error = systemPages(device, queue);
      break;
    case kernelGart:
      error = agpMemory(device, queue, fromTop);
      break;
    case kernelVisibleVideo:
    case kernelHiddenVideo:
      error = videoMemory(device, queue, fromTop);
      break;
    case PCIE_MEM:
      error = pcieMemory(device, queue, fromTop);
      break;
    default:
      KE_ERROR("Unknown buf type %d\n", kind);
      error = fail(keInvalidArgument);
  }
  if (error) {
    drm_free(device, queue, sizeof(BufferQueue), keAreaBufferQueues);
    return error;
  }
  align(queue, pageAlignment * pageSize);
  queue->handle = queue->drmmap.offset;
  KE_DEBUG("new buffer queue 0x%08lx in priv 0x%08lx created (handle 0x%08lx)\n", shown(queue), shown(caller),
           queue->handle);
  *out = queue;
  return 0;
}

int alloc_cache_ram(FilePrivate* caller, std::uint64_t blocks, std::uint32_t kind, bool fromTop, BufferQueue** out) {
  KernelDevice* device = caller->device;
  KE_DEBUG("%d blocks\n", static_cast<int>(blocks));
  if (!device->ummInitialised) {
    KE_ERROR("UMM not initialized!\n");
    return fail(keNoDevice);
  }
  const CachePool& pool = cachePools[kind - kernelZMask];
  KE_DEBUG("%s\n", pool.name);
  ApertureManager* aperture = device->*pool.aperture;
  if (!aperture) return fail(keOutOfMemory);
  const std::uint64_t alignment = (device->*pool.size).blockAlignment;
  const std::uint64_t aligned = (blocks + alignment - 1) / alignment * alignment;
  KE_DEBUG("blocks_aligned %ld\n", static_cast<long>(aligned));
  BufferQueue* queue = aligned < memoryLimit ? newQueue(device, kind, static_cast<std::uint32_t>(aligned)) : nullptr;
  if (!queue) return fail(keOutOfMemory);
  queue->slot = tarnex_aperture_alloc(device, aperture, queue->n_units, fromTop);
  if (!queue->slot) {
    drm_free(device, queue, sizeof(BufferQueue), keAreaBufferQueues);
    return fail(keOutOfMemory);
  }
  KE_DEBUG("cache aperture block_index %d\n", queue->slot->first);
  queue->hw_offset = queue->slot->first;
  queue->drmmap.size = 0;
  // Never a multiple of the page size, unlike the handles of buffers that can be mapped.
  queue->handle = std::uint64_t{queue->slot->first} * pageSize + kind;
  KE_DEBUG("aperture slot=0x%08lx (block_offset=0x%08lx)\n", shown(queue->slot),
           static_cast<unsigned long>(queue->hw_offset));
  KE_DEBUG("new cache buffer 0x%08lx in priv 0x%08lx created (handle 0x%08lx)\n", shown(queue), shown(caller),
           queue->handle);
  *out = queue;
  return 0;
}
