// The kernel module's private ioctls as functions. Both drivers use them, so nothing here depends on a GL context. The
// drivers do not call all of them.
// Results are 0 or a negated errno unless a comment says otherwise; a bad argument gives -EINVAL without an ioctl.
#pragma once

#include "abi/ioctl_numbers.h"
#include "abi/memory_kinds.h"

// The kernel's buffer functions return a handle, 0, or a negated errno in its place.
constexpr bool isBufferHandle(Word handle) { return handle != 0 && handle < static_cast<Word>(-4095); }

struct KernelInfo {
  char* release;  // null: the kernel reports none
  Word versionCode, timerRate, pageSize, moduleVersioning, smp, boardCode;
};

extern "C" {

// Allocates memory for the chip. `offset`: its chip address, or -1 if the allocation failed.
Word tarnex_AllocMemBuffer(int fd, std::uint32_t kind, Word size, std::uint32_t alignment, std::uint32_t* offset);
Word tarnex_AllocMemBufferFromTop(int fd, std::uint32_t kind, Word size, std::uint32_t alignment,
                                  std::uint32_t* offset);
Word tarnex_AllocCache(int fd, std::uint32_t kind, Word blocks, std::uint32_t* offset);
int tarnex_FreeBuffer(int fd, Word handle);
int tarnex_ModifyBuffer(int fd, Word handle, std::uint32_t flags);
int tarnex_GetMemInfo(int fd, BufferMemInfo* info);

// Locks the caller's pages in memory.
int tarnex_LockPages(int fd, Word address, Word size, PageLockRecord** lock);
int tarnex_UnlockPages(int fd, PageLockRecord* lock);
int tarnex_AgpLockPages(int fd, GartPageLockRecord* record);
int tarnex_SetCapIpcLock(int fd, std::uint32_t* state);
int tarnex_RestoreCap(int fd, std::uint32_t state);

// Ids that the kernel allocates, and the hardware lock. The two lock calls end the process when the device is gone:
// nothing can be drawn without it.
int tarnex_AllocMutex(int fd, std::uint32_t* id);
int tarnex_FreeMutex(int fd, std::uint32_t id);
int tarnex_GetLockID(int fd, std::uint32_t* id);
int tarnex_LockHardware(int fd, std::uint32_t context);
int tarnex_UnlockHardware(int fd, std::uint32_t context);

// Registers users of the shared texture memory. A positive result of the first is the id of an owner that died.
int tarnex_RegisterTexture(int fd, std::uint32_t id);
int tarnex_UnregisterTexture(int fd, std::uint32_t id);

// Information about the kernel and the card.
int tarnex_QueryVersion(int* major, int* minor, int* patch);
int tarnex_QueryHwCaps(int fd, HwCapsRecord* caps);
int tarnex_GetKernelInfo(int fd, KernelInfo** info);
void tarnex_FreeKernelInfo(KernelInfo* info);
int tarnex_GetAGPCapPtr(int fd, std::uint32_t* value);
int tarnex_GetAGPStatus(int fd, std::uint32_t* value);
int tarnex_GetAGPCommand(int fd, std::uint32_t* value);

// Initialisation of the card, for the display driver.
int tarnex_InitCP(int fd, CommandProcessorRecord* record);
int tarnex_CPResume(int fd);
int tarnex_InitUMM(int fd, MemoryManagerRecord* record);
int tarnex_InitIrq(int fd, InterruptRecord* record);
int tarnex_AGPAcquire(int fd, std::uint32_t useInternal);
int tarnex_InitPCIe(int fd, PcieRecord* record);
int tarnex_FreePCIe(int fd, PcieRecord* record);
int tarnex_RmMap(int fd, Word handle);
int tarnex_SetBlockMode(int fd, std::uint32_t mode);
int tarnex_SyncDacs(int fd);
int tarnex_EnableStereo(int fd, std::uint32_t on);
int tarnex_EnableAuthentication(int fd, int on);
int tarnex_CheckMagic(int fd, std::uint32_t magic);
int tarnex_ModuleParm(int fd, const char* text);

int tarnex_FlushCache(int fd);  // called before each write to the ring's registers
int tarnex_VerifyArea(int fd, Word address, Word size, Word mode);
int tarnex_modify_ldt(int fd, int function, void* pointer, unsigned long byteCount);  // the call's own result, or -1
}
