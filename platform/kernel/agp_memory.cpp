// AGP memory: system pages that the bridge maps into its aperture.
#include <new>

#include "kernel/kernel_device.h"
#include "platform/kernel/bus.h"
#include "platform/kernel/machine_card.h"

using namespace machine;

namespace {

struct AgpPages {
  std::uint32_t address, count;
};

}  // namespace

extern "C" {

void* drm_alloc_agp(KernelDevice*, int pages, std::uint32_t) {
  const std::uint32_t address = pages > 0 ? allocatePages(static_cast<std::uint32_t>(pages)) : 0;
  return address ? new AgpPages{address, static_cast<std::uint32_t>(pages)} : nullptr;
}

void drm_free_agp(KernelDevice*, void* memory, int) {
  auto* pages = static_cast<AgpPages*>(memory);
  freePages(pages->address, pages->count);
  delete pages;
}

Word __ke_agp_memory_handle(void* memory) { return static_cast<AgpPages*>(memory)->address; }

ApertureSlot* tarnex_bind_agp(KernelDevice* device, void* memory, Word offset, int fromTop) {
  const auto& pages = *static_cast<AgpPages*>(memory);
  ApertureManager* aperture = device->agp.aperture;
  if (offset != keAnywhere && offset / pageSize >= tarnex_aperture_size(device, aperture)) return nullptr;
  ApertureSlot* slot =
      offset == keAnywhere
          ? tarnex_aperture_alloc(device, aperture, pages.count, fromTop)
          : tarnex_aperture_alloc_offset(device, aperture, pages.count, static_cast<std::uint32_t>(offset / pageSize));
  if (!slot) return nullptr;
  slot->address = agpBase + slot->first * pageSize;
  if (mapInGart(static_cast<std::uint32_t>(slot->address), pages.address, pages.count)) return slot;
  tarnex_aperture_free(device, aperture, slot);
  return nullptr;
}

int tarnex_unbind_agp(KernelDevice* device, ApertureSlot* slot) {
  unmapFromGart(static_cast<std::uint32_t>(slot->address), slot->count);
  tarnex_aperture_free(device, device->agp.aperture, slot);
  return 0;
}
}
