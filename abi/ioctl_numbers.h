// Ioctls of the kernel module. A number contains the direction, the size of the record, the type 'd' and the slot in
// the module's table, which only uses the slot. Some with the direction "write" also return data in their record.
#pragma once

#include "abi/drm_core_records.h"
#include "abi/hw_caps.h"
#include "abi/ioctl_records.h"

namespace ioctls {

constexpr std::uint32_t number(std::uint32_t direction, std::uint32_t slot, std::size_t size) {
  return direction << 30 | static_cast<std::uint32_t>(size) << 16 | 'd' << 8 | slot;
}
constexpr std::uint32_t bare(std::uint32_t slot) { return number(0, slot, 0); }
template <class Record>
constexpr std::uint32_t in(std::uint32_t slot) {
  return number(1, slot, sizeof(Record));
}
template <class Record>
constexpr std::uint32_t out(std::uint32_t slot) {
  return number(2, slot, sizeof(Record));
}
template <class Record>
constexpr std::uint32_t inOut(std::uint32_t slot) {
  return number(3, slot, sizeof(Record));
}

constexpr std::uint32_t lock = in<DrmLockRecord>(0x2A);
constexpr std::uint32_t unlock = in<DrmLockRecord>(0x2B);
constexpr std::uint32_t allocBuffer = inOut<BufferRequest>(0x40);
constexpr std::uint32_t freeBuffer = in<BufferRequest>(0x41);
constexpr std::uint32_t lockGartPages = in<GartPageLockRecord>(0x45);
constexpr std::uint32_t allocMutex = out<std::uint32_t>(0x46);
constexpr std::uint32_t freeMutex = in<std::uint32_t>(0x47);
constexpr std::uint32_t registerTexture = in<TextureRegistration>(0x48);
constexpr std::uint32_t unregisterTexture = in<std::uint32_t>(0x49);
constexpr std::uint32_t enableAuthentication = in<std::uint32_t>(0x4A);
constexpr std::uint32_t lockPages = inOut<PageLockRecord>(0x4B);
constexpr std::uint32_t unlockPages = in<PageLockRecord>(0x4C);
constexpr std::uint32_t flushCache = bare(0x4D);
constexpr std::uint32_t moduleParameter = in<ModuleParameterRecord>(0x4E);
constexpr std::uint32_t removeMap = in<DrmMapRecord>(0x4F);
constexpr std::uint32_t kernelInfo = inOut<KernelInfoRecord>(0x50);
constexpr std::uint32_t verifyArea = in<VerifyAreaRequest>(0x51);
constexpr std::uint32_t agpCaps = out<AgpCapsRecord>(0x52);
constexpr std::uint32_t initCommandProcessor = in<CommandProcessorRecord>(0x53);
constexpr std::uint32_t queryHwCaps = out<HwCapsRecord>(0x54);
constexpr std::uint32_t modifyLdt = inOut<ModifyLdtRequest>(0x55);
constexpr std::uint32_t memInfo = inOut<BufferMemInfo>(0x56);
constexpr std::uint32_t lockId = out<std::uint32_t>(0x57);
constexpr std::uint32_t setCapIpcLock = out<std::uint32_t>(0x58);
constexpr std::uint32_t restoreCap = in<std::uint32_t>(0x59);
constexpr std::uint32_t setBlockMode = in<std::uint32_t>(0x5A);
constexpr std::uint32_t initMemoryManager = in<MemoryManagerRecord>(0x5B);
constexpr std::uint32_t initInterrupt = inOut<InterruptRecord>(0x5D);
constexpr std::uint32_t modifyBuffer = in<ModifyBufferRequest>(0x60);
constexpr std::uint32_t syncDacs = bare(0x61);
constexpr std::uint32_t enableStereo = in<std::uint32_t>(0x62);
constexpr std::uint32_t acquireAgp = in<std::uint32_t>(0x63);
constexpr std::uint32_t resumeCommandProcessor = bare(0x64);
constexpr std::uint32_t checkMagic = in<std::uint32_t>(0x65);
constexpr std::uint32_t initPcie = inOut<PcieRecord>(0x66);
constexpr std::uint32_t freePcie = inOut<PcieRecord>(0x67);

}  // namespace ioctls
