// Aperture managers: allocation of the elements of a pool.
#include <mutex>

#include "kernel/kernel_device.h"
#include "platform/kernel/runs.h"

struct ApertureManager {
  explicit ApertureManager(std::uint32_t size) : slots(size) {}
  std::mutex lock;
  machine::Runs<ApertureSlot> slots;
};

extern "C" {

ApertureManager* tarnex_init_aperture(KernelDevice*, std::uint32_t elements) { return new ApertureManager(elements); }
void tarnex_term_aperture(KernelDevice*, ApertureManager* aperture) { delete aperture; }

ApertureSlot* tarnex_aperture_alloc(KernelDevice*, ApertureManager* aperture, std::uint32_t count, int fromTop) {
  std::lock_guard guard(aperture->lock);
  return aperture->slots.take(count, fromTop != 0);
}

ApertureSlot* tarnex_aperture_alloc_offset(KernelDevice*, ApertureManager* aperture, std::uint32_t count,
                                           std::uint32_t offset) {
  std::lock_guard guard(aperture->lock);
  return aperture->slots.takeAt(offset, count);
}

ApertureSlot* tarnex_aperture_alloc_from_end(KernelDevice* device, ApertureManager* aperture, std::uint32_t count) {
  const std::uint32_t size = aperture->slots.size();
  return count > size ? nullptr : tarnex_aperture_alloc_offset(device, aperture, count, size - count);
}

void tarnex_aperture_free(KernelDevice*, ApertureManager* aperture, ApertureSlot* slot) {
  std::lock_guard guard(aperture->lock);
  aperture->slots.give(slot->first);
}

std::uint32_t tarnex_aperture_size(KernelDevice*, ApertureManager* aperture) { return aperture->slots.size(); }
std::uint32_t tarnex_aperture_free_size(KernelDevice*, ApertureManager* aperture) {
  std::lock_guard guard(aperture->lock);
  return aperture->slots.free();
}
std::uint32_t tarnex_aperture_maxfree_size(KernelDevice*, ApertureManager* aperture) {
  std::lock_guard guard(aperture->lock);
  return aperture->slots.largestFree();
}
}
