// Pools of the chip's memory: the video memory that the X screen does not use, and the on-chip memory for depth and
// colour tile flags.
#include "kernel/ioctl_handlers.h"
#include "kernel/module.h"
#include "platform/kernel/bus.h"
#include "platform/kernel/error_numbers.h"
#include "platform/kernel/file.h"
#include "platform/kernel/process.h"

using namespace machine;

extern "C" {

int tarnex_umm_init(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  KernelDevice* device = stateOf(file).device;
  MemoryManagerRecord record;
  if (!fetch(record, argument)) return fail(keBadAddress);
  const std::uint64_t size = std::uint64_t{record.visibleSize} + record.invisibleSize;
  if (!record.visibleSize || record.busStart % pageSize || record.start % pageSize || record.busStart < videoStart ||
      record.busStart - videoStart + size > videoSize())
    return fail(keInvalidArgument);

  __ke_down_struct_sem(device->os, kePools);
  int result = 0;
  const std::uint32_t visiblePages = record.visibleSize / pageSize, hiddenPages = record.invisibleSize / pageSize;
  if (device->ummInitialised) {
    // If an X server restarts while clients still hold memory, it gets the existing pools, which must have the same
    // layout.
    const bool same = device->visibleBase == record.busStart && device->fbChipBase == record.start &&
                      tarnex_aperture_size(device, device->ummAperture) == visiblePages;
    if (!same) result = fail(keBusy);
  } else {
    const auto pool = [&](std::uint32_t elements) {
      return elements ? tarnex_init_aperture(device, elements) : nullptr;
    };
    device->ummAperture = pool(visiblePages);
    device->invisibleAperture = pool(hiddenPages);
    device->fbChipBase = record.start;
    device->fbBusBase = device->visibleBase = record.busStart;
    device->invisibleBase = device->visibleBase + record.visibleSize;
    _lumox_InitMaskRamSize(device, &device->zMaskSize, &device->hiZSize, &device->cMaskSize);
    device->zMaskAperture = pool(device->zMaskSize.sizeInBlocks);
    device->hiZAperture = pool(device->hiZSize.sizeInBlocks);
    device->cMaskAperture = pool(device->cMaskSize.sizeInBlocks);
    device->ummInitialised = 1;
  }
  __ke_up_struct_sem(device->os, kePools);
  return result;
}
}
