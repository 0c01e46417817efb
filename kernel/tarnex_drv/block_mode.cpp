#include "kernel/ioctl_handlers.h"
#include "kernel/messages.h"
#include "kernel/pool_report.h"
#include "kernel/user_record.h"

int tarnex_set_block_mode(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  KE_ENTER();
  KernelDevice* device = __ke_get_file_priv(file)->device;
  std::uint32_t mode;
  if (!fetch(mode, argument)) return fail(keBadAddress);
  device->blockMode = mode;
  KE_ENTER();

  BufferMemInfo info;
  FreeSizes free;
  __ke_down_struct_sem(device->os, kePools);
  _tarnex_bufmeminfo(device, &info, &free);
  const char* gart = device->pcie ? "PCIe" : "AGP";
  __ke_up_struct_sem(device->os, kePools);
  KE_INFO("free  %s = %ld\n", gart, static_cast<long>(free.gart));
  KE_INFO("max   %s = %ld\n", gart, static_cast<long>(info.maxAvailableBlock_AGP));
  KE_INFO("free  LFB = %ld\n", static_cast<long>(free.visible));
  KE_INFO("max   LFB = %ld\n", static_cast<long>(info.maxAvailableBlock_LFB));
  KE_INFO("free  Inv = %ld\n", static_cast<long>(free.invisible));
  KE_INFO("max   Inv = %ld\n", static_cast<long>(info.maxAvailableBlock_invisibleFB));
  KE_INFO("total Inv = %ld\n", static_cast<long>(info.totalSize_invisibleFB));
  KE_INFO("total TIM = %ld\n", static_cast<long>(info.totalTIMMOBufferSize));
  KE_INFO("total FB  = %ld\n", static_cast<long>(info.totalSize_FB));
  KE_INFO("total %s = %ld\n", gart, static_cast<long>(info.totalPages_AGP));
  return 0;
}
