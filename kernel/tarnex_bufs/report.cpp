#include "kernel/ioctl_handlers.h"
#include "kernel/messages.h"
#include "kernel/pool_report.h"
#include "kernel/tarnex_bufs/buffer_queue.h"
#include "kernel/user_record.h"

namespace {

struct PoolSizes {
  Word free, largest, total;  // pages
};

PoolSizes sizesOf(KernelDevice* device, ApertureManager* aperture) {
  return {tarnex_aperture_free_size(device, aperture), tarnex_aperture_maxfree_size(device, aperture),
          tarnex_aperture_size(device, aperture)};
}

}  // namespace

void _tarnex_bufmeminfo(KernelDevice* device, BufferMemInfo* info, FreeSizes* free) {
  *info = {};
  *free = {};
  const auto reportGart = [&](ApertureManager* aperture, [[maybe_unused]] const char* name) {
    const PoolSizes gart = sizesOf(device, aperture);
    KE_DEBUG("free elements in %s aperture: %ld\n", name, static_cast<long>(gart.free));
    KE_DEBUG("max elements in %s aperture: %ld\n", name, static_cast<long>(gart.largest));
    free->gart = static_cast<std::uint32_t>(gart.free * pageSize);
    info->maxAvailableBlock_AGP = gart.largest * pageSize;
    info->totalPages_AGP = gart.total;
  };
  if (device->agp.acquired) reportGart(device->agp.aperture, "AGP");
  if (device->ummInitialised && device->ummAperture) {
    const PoolSizes visible = sizesOf(device, device->ummAperture);
    KE_DEBUG("free elements in UMM aperture: %ld\n", static_cast<long>(visible.free));
    KE_DEBUG("max elements in UMM aperture: %ld\n", static_cast<long>(visible.largest));
    free->visible = static_cast<std::uint32_t>(visible.free * pageSize);
    info->maxAvailableBlock_LFB = visible.largest * pageSize;
  }
  if (device->ummInitialised && device->invisibleAperture) {
    const PoolSizes hidden = sizesOf(device, device->invisibleAperture);
    KE_DEBUG("free elements in invisible UMM aperture: %ld\n", static_cast<long>(hidden.free));
    KE_DEBUG("max elements in invisible UMM aperture: %ld\n", static_cast<long>(hidden.largest));
    KE_DEBUG("total number of elements in invisible UMM aperture: %ld\n", static_cast<long>(hidden.total));
    free->invisible = static_cast<std::uint32_t>(hidden.free * pageSize);
    info->maxAvailableBlock_invisibleFB = hidden.largest * pageSize;
    info->totalSize_invisibleFB = hidden.total * pageSize;
  }
  if (device->pcie) reportGart(device->pcie->aperture, "PCIe");
  info->totalTIMMOBufferSize = static_cast<std::uint32_t>(__ke_atomic_read(&device->timmoTotal));
}

int tarnex_bufmeminfo(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  KE_ENTER();
  KernelDevice* device = __ke_get_file_priv(file)->device;
  BufferMemInfo info;
  FreeSizes free;
  __ke_down_struct_sem(device->os, kePools);
  _tarnex_bufmeminfo(device, &info, &free);
  __ke_up_struct_sem(device->os, kePools);
  if (!store(info, argument)) return fail(keBadAddress);
  KE_DEBUG(
      "maxAvailableBlock_PCI=0x%08lx maxAvailableBlock_AGP=0x%08lx maxAvailableBlock_LFB=0x%08lx "
      "maxAvailableBlock_invisibleFB=0x%08lx totalSize_invisibleFB=0x%08lx totalTIMMOBufferSize=0x%08lx\n",
      info.maxAvailableBlock_PCI, info.maxAvailableBlock_AGP, info.maxAvailableBlock_LFB,
      info.maxAvailableBlock_invisibleFB, info.totalSize_invisibleFB, info.totalTIMMOBufferSize);
  return 0;
}
