// PCI Express cards have a page table of their own at the end of video memory, with the bus address of each page, or 0.
// The CPU sees the same pages in the same order through the window.
#include "platform/kernel/pcie_memory.h"

#include <cstring>
#include <mutex>

#include "kernel/ioctl_handlers.h"
#include "platform/kernel/bus.h"
#include "platform/kernel/error_numbers.h"
#include "platform/kernel/machine_card.h"
#include "platform/kernel/maps.h"
#include "platform/kernel/process.h"

using namespace machine;

namespace {

std::mutex lock;
PcieGartState window;
volatile std::uint32_t* table;
bool chipKnows;  // the chip's registers point to `table`

std::uint32_t addressOf(const ApertureSlot& slot) { return gartStart + slot.first * pageSize; }

// Null: no room.
ApertureSlot* bindPages(KernelDevice* device, std::uint32_t address, std::uint32_t count, int fromTop) {
  std::lock_guard guard(lock);
  if (!device->pcie) return nullptr;
  ApertureSlot* slot = tarnex_aperture_alloc(device, window.aperture, count, fromTop);
  if (!slot) return nullptr;
  slot->address = addressOf(*slot);
  if (!mapInGart(addressOf(*slot), address, count)) {
    tarnex_aperture_free(device, window.aperture, slot);
    return nullptr;
  }
  for (std::uint32_t i = 0; i < count; i++) table[slot->first + i] = address + i * pageSize;
  if (!chipKnows) {
    // The chip's window begins at the first memory that is bound: that is the command ring.
    const std::uint32_t first = addressOf(*slot), size = tarnex_aperture_size(device, window.aperture) * pageSize;
    card.usePageTable(busAddress(const_cast<std::uint32_t*>(table)), first, first + size - 1);
    chipKnows = true;
  }
  return slot;
}

void unbindPages(const ApertureSlot& slot) {
  std::lock_guard guard(lock);
  for (std::uint32_t i = 0; i < slot.count; i++) table[slot.first + i] = 0;
  unmapFromGart(addressOf(slot), slot.count);
}

}  // namespace

std::uint32_t machine::bindPagesForChip(KernelDevice* device, std::uint32_t address, std::uint32_t count,
                                        ApertureSlot*& slot) {
  slot = bindPages(device, address, count, 0);
  return slot ? slot->first * pageSize + window.device_base : 0;
}

void machine::unbindPagesFromChip(KernelDevice* device, ApertureSlot* slot) {
  unbindPages(*slot);
  tarnex_aperture_free(device, window.aperture, slot);
}

extern "C" {

int tarnex_init_pcie(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  KernelDevice* device = stateOf(file).device;
  PcieRecord record;
  if (!fetch(record, argument)) return fail(keBadAddress);
  if (!card.pciExpress) return fail(keNoDevice);
  if (record.apertureSize == 0 || record.apertureSize % pageSize || record.apertureSize > gartLimit)
    return fail(keInvalidArgument);
  const auto pages = static_cast<std::uint32_t>(record.apertureSize / pageSize);
  std::uint8_t* entries = mapMemory(device, record.tableHandle, pages * sizeof(std::uint32_t));
  if (!entries) return fail(keInvalidArgument);
  {
    std::lock_guard guard(lock);
    // The second screen of a card calls this again with the same size.
    if (device->pcie && tarnex_aperture_size(device, window.aperture) != pages) return fail(keBusy);
    if (!device->pcie) {
      if (window.aperture) tarnex_term_aperture(device, window.aperture);
      window = {tarnex_init_aperture(device, pages), 0};
      table = reinterpret_cast<volatile std::uint32_t*>(entries);
      std::memset(entries, 0, pages * sizeof(std::uint32_t));
      device->pcie = &window;
      chipKnows = false;
    }
  }
  record.handle = gartStart;
  return store(argument, record) ? 0 : fail(keBadAddress);
}

// The X server frees the window when it ends, but clients can outlive it: the window stays while their buffers are in
// it.
int tarnex_free_pcie(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  KernelDevice* device = stateOf(file).device;
  PcieRecord record;
  if (!fetch(record, argument)) return fail(keBadAddress);
  std::lock_guard guard(lock);
  if (device->pcie &&
      tarnex_aperture_free_size(device, window.aperture) == tarnex_aperture_size(device, window.aperture))
    device->pcie = nullptr;
  return 0;
}

PcieMemoryEntry* tarnex_pcie_alloc(KernelDevice* device, std::size_t bytes, std::uint32_t, int* error, int) {
  const std::size_t pages = (bytes + pageSize - 1) / pageSize;
  const std::uint32_t address = pages <= ramSize / pageSize ? allocatePages(static_cast<std::uint32_t>(pages)) : 0;
  auto* entry =
      address ? static_cast<PcieMemoryEntry*>(drm_alloc(device, sizeof(PcieMemoryEntry), keAreaPcie)) : nullptr;
  if (!entry) {
    if (address) freePages(address, static_cast<std::uint32_t>(pages));
    *error = fail(keOutOfMemory);
    return nullptr;
  }
  *entry = {busMemory(address), static_cast<std::int32_t>(pages), nullptr};
  return entry;
}

ApertureSlot* tarnex_bind_pcie(KernelDevice* device, PcieMemoryEntry* memory, Word, int fromTop) {
  return bindPages(device, busAddress(memory->memory), static_cast<std::uint32_t>(memory->pages), fromTop);
}

void tarnex_pcie_free(KernelDevice*, PcieMemoryEntry* memory, int) {
  if (memory->slot) unbindPages(*memory->slot);
  freePages(busAddress(memory->memory), static_cast<std::uint32_t>(memory->pages));
}
}
