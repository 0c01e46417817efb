// Acquires the AGP bridge from the system and releases it.
#include "kernel/agpkit/memory_entries.h"
#include "kernel/device_life.h"
#include "kernel/ioctl_handlers.h"
#include "kernel/messages.h"
#include "kernel/user_record.h"

namespace {

constexpr std::uint32_t blitPages = 2048;

std::uint64_t apertureBytes(const AgpDeviceState& agp) { return agp.bridge.apertureSize << 20; }

int drm_agp_init(AgpDeviceState& agp, int useInternal) {
  KE_DEBUG("head 0x%08lx\n", shown(&agp));
  agp = {};
  agp.agp_mtrr = -1;
  if (!__ke_agp_available(useInternal)) return fail(keNoDevice);
  __ke_agp_copy_info(&agp.bridge);
  KE_INFO("AGP detected, AgpState   = 0x%08x (hardware caps of chipset)\n",
          static_cast<std::uint32_t>(agp.bridge.mode));
  return 0;
}

void removeMtrr(AgpDeviceState& agp) {
  if (!__ke_config_mtrr || agp.agp_mtrr < 0) return;
  KE_DEBUG("removing AGP aperture from mtrr tables (register=%i, base=0x%08lx, size=0x%lx)\n", agp.agp_mtrr,
           agp.bridge.apertureBase, apertureBytes(agp));
  [[maybe_unused]] const int result = __ke_mtrr_del(agp.agp_mtrr, agp.bridge.apertureBase, apertureBytes(agp));
  KE_DEBUG("mtrr_del = %d\n", result);
  agp.agp_mtrr = -1;
}

void removeAperture(KernelDevice* device) {
  AgpDeviceState& agp = device->agp;
  if (!agp.aperture) return;
  if (agp.blitSlot) tarnex_aperture_free(device, agp.aperture, agp.blitSlot);
  if (agp.reservedSlot) tarnex_aperture_free(device, agp.aperture, agp.reservedSlot);
  tarnex_term_aperture(device, agp.aperture);
  agp.blitSlot = agp.reservedSlot = nullptr;
  agp.aperture = nullptr;
}

int addMtrr(AgpDeviceState& agp) {
  if (!__ke_config_mtrr) return 0;
  KE_DEBUG("adding AGP aperture to mtrr table (base=0x%08lx, size=%d MB, type=WC, increment=1)\n",
           agp.bridge.apertureBase, static_cast<int>(agp.bridge.apertureSize));
  agp.agp_mtrr = __ke_mtrr_add_wc(agp.bridge.apertureBase, apertureBytes(agp));
  if (agp.agp_mtrr < 0) {
    KE_DEBUG("error: mtrr allocation failed, retVal = %08x\n", agp.agp_mtrr);
    return agp.agp_mtrr;
  }
  KE_DEBUG("dev->agp.agp_mtrr = %d\n", agp.agp_mtrr);
  return 0;
}

// Reserves the aperture's first page and a range for blits: clients never get them.
int reserveSlots(KernelDevice* device) {
  AgpDeviceState& agp = device->agp;
  agp.reservedSlot = tarnex_aperture_alloc_offset(device, agp.aperture, 1, 0);
  if (!agp.reservedSlot) {
    KE_DEBUG("failed to reserve %lu pages from GART range. (reserved_slot)\n", 1ul);
    return fail(keOutOfMemory);
  }
  agp.blitSlot = tarnex_aperture_alloc_from_end(device, agp.aperture, blitPages);
  if (!agp.blitSlot) {
    KE_DEBUG("failed to reserve %lu pages from GART range. (blit_slot)\n", static_cast<unsigned long>(blitPages));
    return fail(keOutOfMemory);
  }
  agp.blitSlot->address = 0;
  return 0;
}

int acquireBridge(KernelDevice* device, int useInternal) {
  AgpDeviceState& agp = device->agp;
  if (const int error = drm_agp_init(agp, useInternal)) return error;
  agp.aperture = tarnex_init_aperture(device, static_cast<std::uint32_t>(apertureBytes(agp) / 4096));
  if (!agp.aperture) return fail(keOutOfMemory);
  int error = __ke_agp_acquire();
  if (!error) {
    error = addMtrr(agp);
    if (!error) error = reserveSlots(device);
    if (!error) return 0;
    removeMtrr(agp);
    __ke_agp_release();
    __ke_agp_uninit();
  }
  removeAperture(device);
  return error;
}

int _tarnex_agp_acquire(KernelDevice* device, int useInternal) {
  KE_ENTER();
  PoolsLock lock(device);
  if (device->agp.acquired) return 0;
  if (useInternal && __ke_config_iommu && !__ke_no_iommu) {
    KE_INFO("AGP GART is configured for kernel IOMMU, internal GART will not be used\n");
    useInternal = 0;
  }
  const int result = acquireBridge(device, useInternal);
  if (!result) {
    KE_DEBUG("successfully acquired AGP/GART module.\n");
    device->agp.acquired = 1;
  }
  KE_DEBUG("retcode %d (agp_acquired %d)\n", result, device->agp.acquired);
  return result;
}

}  // namespace

int drm_agp_acquire(KeInode*, KeFile* file, std::uint32_t, Word) {
  return _tarnex_agp_acquire(__ke_get_file_priv(file)->device, 0);
}

int tarnex_agp_acquire(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  std::uint32_t useInternal;
  if (!fetch(useInternal, argument)) return fail(keBadAddress);
  KE_DEBUG("status.useinternal %d\n", useInternal);
  return _tarnex_agp_acquire(__ke_get_file_priv(file)->device, useInternal != 0);
}

// The bridge stays acquired until the last close.
int drm_agp_release(KeInode*, KeFile*, std::uint32_t, Word) {
  KE_ENTER();
  return 0;
}

void _tarnex_release_agp(KernelDevice* device) {
  __ke_agp_release();
  __ke_agp_uninit();
  removeMtrr(device->agp);
  removeAperture(device);
}
