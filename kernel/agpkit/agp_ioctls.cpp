// The AGP ioctls of the direct-rendering core, and two of this module.
#include "kernel/agp_memory.h"
#include "kernel/agpkit/memory_entries.h"
#include "kernel/card.h"
#include "kernel/ioctl_handlers.h"
#include "kernel/messages.h"
#include "kernel/user_record.h"

namespace {

KernelDevice* deviceOf(KeFile* file) { return __ke_get_file_priv(file)->device; }

}  // namespace

int drm_agp_enable(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  KE_ENTER();
  KernelDevice* device = deviceOf(file);
  if (!device->agp.acquired) return fail(keNoDevice);
  if (device->agp.enabled) return 0;
  DrmAgpModeRecord mode;
  if (!fetch(mode, argument)) return fail(keBadAddress);
  __ke_agp_enable(mode.mode);
  if (!_lumox_CheckAGPCommand(device)) return fail(keInvalidArgument);
  device->agp.enabled = 1;
  KE_INFO("AGP enabled,  AgpCommand = 0x%08x (selected caps)\n", device->agpCaps.agp_command);
  return 0;
}

int drm_agp_info(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  KE_ENTER();
  const AgpDeviceState& agp = deviceOf(file)->agp;
  if (!agp.acquired) return fail(keNoDevice);
  const AgpBridgeInfo& bridge = agp.bridge;
  DrmAgpInfoRecord info;
  __ke_memset(&info, 0, sizeof(info));  // padding is copied to the caller too
  info.versionMajor = bridge.versionMajor;
  info.versionMinor = bridge.versionMinor;
  info.mode = bridge.mode;
  info.apertureBase = bridge.apertureBase;
  info.apertureSize = bridge.apertureSize << 20;
  info.memoryAllowed = Word{bridge.memoryAllowed} * 4096;
  info.memoryUsed = Word{bridge.memoryUsed} * 4096;
  info.vendorId = bridge.vendorId;
  info.deviceId = bridge.deviceId;
  return store(info, argument) ? 0 : fail(keBadAddress);
}

int drm_agp_alloc(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  KE_ENTER();
  KernelDevice* device = deviceOf(file);
  if (!device->agp.acquired) return fail(keNoDevice);
  DrmAgpBufferRecord buffer;
  if (!fetch(buffer, argument)) return fail(keBadAddress);
  int error;
  AgpMemoryEntry* entry = tarnex_agpsup_alloc(device, buffer.size, static_cast<std::uint32_t>(buffer.type), &error, 0);
  if (!entry) {
    KE_DEBUG("tarnex_agpsup_alloc() failed (%d)\n", error);
    return error;
  }
  entry->requested = 1;
  buffer.handle = entry->handle;
  buffer.physical = 0;
  if (store(buffer, argument)) return 0;
  tarnex_agpsup_free(device, entry, 0);
  return fail(keBadAddress);
}

int drm_agp_free(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  KE_ENTER();
  KernelDevice* device = deviceOf(file);
  if (!device->agp.acquired) return fail(keNoDevice);
  DrmAgpBufferRecord buffer;
  if (!fetch(buffer, argument)) return fail(keBadAddress);
  PoolsLock lock(device);
  AgpMemoryEntry* entry = drm_agp_lookup_entry(device, buffer.handle);
  if (!entry) return fail(keInvalidArgument);
  tarnex_agpsup_free(device, entry, 1);
  return 0;
}

int drm_agp_bind(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  KE_ENTER();
  KernelDevice* device = deviceOf(file);
  if (!device->agp.acquired) return fail(keNoDevice);
  DrmAgpBindingRecord binding;
  if (!fetch(binding, argument)) return fail(keBadAddress);
  KE_DEBUG("bind agp memory handle 0x%08lx at offset 0x%08lx\n", binding.handle, binding.offset);
  PoolsLock lock(device);
  AgpMemoryEntry* entry = drm_agp_lookup_entry(device, binding.handle);
  if (!entry) {
    KE_DEBUG("ERROR: entry with handle 0x%08lx not found!\n", binding.handle);
    return fail(keInvalidArgument);
  }
  if (entry->slot) {
    KE_DEBUG("already bound!\n");
    return fail(keInvalidArgument);
  }
  if (binding.offset % 4096) {
    KE_ERROR("offset is not page aligned!\n");
    return fail(keInvalidArgument);
  }
  entry->slot = tarnex_bind_agp(device, entry->memory, binding.offset, 0);
  if (!entry->slot) {
    KE_DEBUG("tarnex_bind_agp failed\n");
    return fail(keOutOfMemory);
  }
  KE_DEBUG("bound at slot 0x%08lx (page_index %d)\n", shown(entry->slot), entry->slot->first);
  return 0;
}

int drm_agp_unbind(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  KE_ENTER();
  KernelDevice* device = deviceOf(file);
  if (!device->agp.acquired) return fail(keNoDevice);
  DrmAgpBindingRecord binding;
  if (!fetch(binding, argument)) return fail(keBadAddress);
  KE_DEBUG("unbind 0x%08lx\n", binding.handle);
  PoolsLock lock(device);
  AgpMemoryEntry* entry = drm_agp_lookup_entry(device, binding.handle);
  if (!entry) return fail(keInvalidArgument);
  if (!entry->slot) {
    KE_DEBUG("entry was not bound!\n");
    return fail(keInvalidArgument);
  }
  KE_DEBUG("entry 0x%08lx was bound to aperture slot 0x%08lx (page_index %d)\n", shown(entry), shown(entry->slot),
           entry->slot->first);
  if (const int error = tarnex_unbind_agp(device, entry->slot)) {
    KE_DEBUG("tarnex_unbind_agp failed (%d)\n", error);
    return error;
  }
  entry->slot = nullptr;
  KE_DEBUG("OK!\n");
  return 0;
}

int tarnex_agpsup_getcaps(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  KE_ENTER();
  const KernelDevice* device = deviceOf(file);
  if (!device->agp.acquired || !device->agp.enabled) return fail(keNoDevice);
  return store(device->agpCaps, argument) ? 0 : fail(keBadAddress);
}

// Only the chip's own page table can map pages of a process, and AGP cards have none.
int tarnex_agp_lock_pages(KeInode* inode, KeFile* file, std::uint32_t command, Word argument) {
  if (!deviceOf(file)->pcie) return fail(keOutOfMemory);
  if (tarnex_pcie_lock_pages(inode, file, command, argument) >= 0) return 0;
  KE_DEBUG("locking pcie pages failed\n");
  return fail(keOutOfMemory);
}
