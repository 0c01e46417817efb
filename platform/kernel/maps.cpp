#include "platform/kernel/maps.h"

#include <algorithm>
#include <cerrno>
#include <mutex>

#include "kernel/ioctl_handlers.h"
#include "platform/kernel/error_numbers.h"
#include "platform/kernel/hardware_lock.h"
#include "platform/kernel/process.h"

using namespace machine;

namespace {

enum MapFlags : std::uint32_t { mapRestricted = 1, mapReadOnly = 2, mapContainsLock = 0x20 };

std::mutex mapsLock;

DeviceMap* findMap(KernelDevice* device, std::uint64_t offset) {
  for (DeviceMap* map = device->maps; map; map = map->next)
    if (map->offset == offset) return map;
  return nullptr;
}

std::uint64_t wholePages(std::uint64_t size) { return (size + pageSize - 1) & ~std::uint64_t{pageSize - 1}; }

// The offset of pages that the kernel has allocated is only a handle. For all other maps it is the bus address.
std::uint32_t addressOnBus(const DeviceMap& map) {
  return map.type == _DRM_SHM || map.type == _TARNEX_PCIBUF ? busAddress(map.address)
                                                            : static_cast<std::uint32_t>(map.offset);
}

void unlinkMap(KernelDevice* device, DeviceMap* map) {
  for (DeviceMap** link = &device->maps; *link; link = &(*link)->next)
    if (*link == map) {
      *link = map->next;
      device->mapCount--;
      return;
    }
}

}  // namespace

int machine::openMapping(KeFile* file, std::uint64_t offset, std::uint64_t length, bool writable) {
  FileState& state = stateOf(file);
  const bool administrator = __ke_capable(0);
  if (!administrator && !state.authenticated) return -EACCES;
  std::lock_guard guard(mapsLock);
  DeviceMap* map = findMap(state.device, offset);
  if (!map || length == 0 || length > wholePages(map->size)) return -EINVAL;
  if (!administrator && ((map->flags & mapRestricted) || (writable && (map->flags & mapReadOnly)))) return -EPERM;
  state.mappings.push_back(map);
  __ke_atomic_inc(&map->mapCount);
  return 0;
}

void machine::closeMapping(KeFile* file, std::uint64_t offset) {
  std::lock_guard guard(mapsLock);
  auto& mappings = stateOf(file).mappings;
  const auto mapping = std::find_if(mappings.begin(), mappings.end(), [&](auto* map) { return map->offset == offset; });
  if (mapping == mappings.end()) return;
  __ke_atomic_dec(&(*mapping)->mapCount);
  mappings.erase(mapping);
}

void machine::closeMappings(KeFile* file) {
  std::lock_guard guard(mapsLock);
  for (DeviceMap* map : stateOf(file).mappings) __ke_atomic_dec(&map->mapCount);
  stateOf(file).mappings.clear();
}

BusPiece machine::mapPiece(KeFile* file, std::uint64_t offset, std::uint64_t at, std::uint64_t length) {
  std::lock_guard guard(mapsLock);
  const auto& mappings = stateOf(file).mappings;
  const auto mapping = std::find_if(mappings.begin(), mappings.end(), [&](auto* map) { return map->offset == offset; });
  if (mapping == mappings.end() || at >= wholePages((*mapping)->size)) return {};
  return busPiece(addressOnBus(**mapping) + static_cast<std::uint32_t>(at),
                  std::min(length, wholePages((*mapping)->size) - at));
}

std::uint8_t* machine::mapMemory(KernelDevice* device, std::uint64_t offset, std::uint64_t size) {
  std::lock_guard guard(mapsLock);
  const DeviceMap* map = findMap(device, offset);
  return map && size <= wholePages(map->size) ? busMemory(addressOnBus(*map)) : nullptr;
}

extern "C" {

int tarnex_addmap(KernelDevice* device, DeviceMap* map) {
  std::lock_guard guard(mapsLock);
  if (map->size == 0 || map->offset % pageSize || map->offset >> 32 || findMap(device, map->offset))
    return fail(keInvalidArgument);
  map->mapCount.value = 0;
  map->next = device->maps;
  device->maps = map;
  device->mapCount++;
  return 0;
}

int tarnex_rmmap(KernelDevice* device, std::uint64_t offset) {
  std::lock_guard guard(mapsLock);
  DeviceMap* map = findMap(device, offset);
  if (!map) return 1;
  if (__ke_atomic_read(&map->mapCount) > 0) return 0;
  unlinkMap(device, map);
  return 1;
}

// The X server's maps: video memory, the registers, and pages that it shares with all clients.
int drm_addmap(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  KernelDevice* device = stateOf(file).device;
  DrmMapRecord record;
  if (!fetch(record, argument)) return fail(keBadAddress);
  const std::uint64_t size = record.size;
  const auto within = [&](std::uint32_t start, std::uint32_t length) {
    return record.offset >= start && record.offset - start < length && size <= length - (record.offset - start);
  };
  if (size == 0 || size > ramSize) return fail(keInvalidArgument);
  const bool shared = record.type == _DRM_SHM;
  if (!shared && record.offset % pageSize) return fail(keInvalidArgument);
  if (!shared && !(record.type == _DRM_FRAME_BUFFER && within(videoStart, videoSize())) &&
      !(record.type == _DRM_REGISTERS && within(registersStart, registersSize)))
    return fail(keInvalidArgument);

  if (!shared) {
    std::lock_guard guard(mapsLock);
    const DeviceMap* known = findMap(device, record.offset);
    if (known && known->type == record.type && known->size == size) {
      record.handle = record.offset;
      record.mtrr = known->mtrr;
      return store(argument, record) ? 0 : fail(keBadAddress);
    }
  }

  auto* map = static_cast<DeviceMap*>(drm_alloc(device, sizeof(DeviceMap), keAreaMaps));
  if (!map) return fail(keOutOfMemory);
  *map = {record.offset, size, record.type, record.flags, nullptr, -1, {0}, nullptr};
  if (shared) {
    const std::uint32_t pages = allocatePages(static_cast<std::uint32_t>(wholePages(size) / pageSize));
    if (!pages) {
      drm_free(device, map, sizeof *map, keAreaMaps);
      return fail(keOutOfMemory);
    }
    map->offset = pages;
    map->address = busMemory(pages);
  }
  record.handle = map->offset;
  record.mtrr = -1;
  int result = tarnex_addmap(device, map);
  if (result == 0 && !store(argument, record)) {
    tarnex_rmmap(device, map->offset);
    result = fail(keBadAddress);
  }
  if (result != 0) {
    if (shared) drm_vfree(map->address, size, 1);
    drm_free(device, map, sizeof *map, keAreaMaps);
    return result;
  }
  if (record.type == _DRM_REGISTERS) device->registers = reinterpret_cast<std::uint32_t*>(busMemory(registersStart));
  if (shared && (record.flags & mapContainsLock)) device->hardwareLock = static_cast<std::uint32_t*>(map->address);
  return 0;
}

// Maps of buffers are removed with their buffer, not here.
int drm_rmmap(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  KernelDevice* device = stateOf(file).device;
  DrmMapRecord record;
  if (!fetch(record, argument)) return fail(keBadAddress);
  DeviceMap* map;
  {
    std::lock_guard guard(mapsLock);
    map = findMap(device, record.handle);
    if (!map || map->type < _DRM_FRAME_BUFFER || map->type > _DRM_SHM) return fail(keInvalidArgument);
    if (__ke_atomic_read(&map->mapCount) > 0) return fail(keBusy);
    unlinkMap(device, map);
  }
  if (map->type == _DRM_REGISTERS) device->registers = nullptr;
  if (map->type == _DRM_SHM) {
    if (device->hardwareLock == map->address) forgetHardwareLock(device);
    drm_vfree(map->address, map->size, 1);
  }
  drm_free(device, map, sizeof *map, keAreaMaps);
  return 0;
}
}
