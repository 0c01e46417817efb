#include "client/entry/submission/kernel_interface.h"

#include <sys/ioctl.h>
#include <xf86drm.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "client/entry/submission/device_wait.h"

namespace {

int call(int fd, std::uint32_t number, void* record = nullptr) { return ioctl(fd, number, record) ? -errno : 0; }

template <class Value>
int send(int fd, std::uint32_t number, Value value) {
  return call(fd, number, &value);
}

constexpr Word largestBuffer = 0x7FFFFFFF;  // larger sizes would be negative, which means "from the top"

Word allocBuffer(int fd, std::uint32_t kind, std::int32_t size, std::uint32_t alignment, std::uint32_t* offset) {
  BufferRequest request{0, kind, size, 0, alignment};
  const int error = call(fd, ioctls::allocBuffer, &request);
  *offset = error ? ~0u : request.alignment;
  return error ? 0 : request.handle;
}

Word refuseBuffer(std::uint32_t* offset) {
  *offset = ~0u;
  return static_cast<Word>(-EINVAL);
}

bool isMemory(std::uint32_t kind, Word size) { return kind <= kernelHiddenVideo && size != 0 && size <= largestBuffer; }

int agpWord(int fd, std::uint32_t AgpCapsRecord::*word, std::uint32_t* value) {
  if (!value) return -EINVAL;
  AgpCapsRecord caps{};
  if (const int error = call(fd, ioctls::agpCaps, &caps)) return error;
  *value = caps.*word;
  return 0;
}

// False: the kernel has returned EINVAL, as it does not have this check.
bool kernelVerifiesAreas = true;

}  // namespace

Word tarnex_AllocMemBuffer(int fd, std::uint32_t kind, Word size, std::uint32_t alignment, std::uint32_t* offset) {
  if (!isMemory(kind, size)) return refuseBuffer(offset);
  return allocBuffer(fd, kind, static_cast<std::int32_t>(size), alignment, offset);
}

Word tarnex_AllocMemBufferFromTop(int fd, std::uint32_t kind, Word size, std::uint32_t alignment,
                                  std::uint32_t* offset) {
  if (!isMemory(kind, size)) return refuseBuffer(offset);
  return allocBuffer(fd, kind, -static_cast<std::int32_t>(size), alignment, offset);
}

Word tarnex_AllocCache(int fd, std::uint32_t kind, Word blocks, std::uint32_t* offset) {
  if (kind < kernelZMask || kind > kernelCMask || !blocks || blocks > largestBuffer) return refuseBuffer(offset);
  return allocBuffer(fd, kind, static_cast<std::int32_t>(blocks), 0, offset);
}

int tarnex_FreeBuffer(int fd, Word handle) { return send(fd, ioctls::freeBuffer, BufferRequest{handle}); }

int tarnex_ModifyBuffer(int fd, Word handle, std::uint32_t flags) {
  return send(fd, ioctls::modifyBuffer, ModifyBufferRequest{handle, flags});
}

int tarnex_GetMemInfo(int fd, BufferMemInfo* info) {
  *info = {};
  return call(fd, ioctls::memInfo, info);
}

int tarnex_LockPages(int fd, Word address, Word size, PageLockRecord** lock) {
  if (!address || !size) return -EINVAL;
  const Word pages = ((address & 0xFFF) + size) / 4096 + (((address & 0xFFF) + size) % 4096 != 0);
  if (size > ~Word{0} - 4096 || pages > largestBuffer / sizeof(std::uint32_t)) return -EINVAL;
  auto* record = static_cast<PageLockRecord*>(drmMalloc(sizeof(PageLockRecord)));
  void* array = drmMalloc(static_cast<int>(pages * sizeof(std::uint32_t)));
  int error = -ENOMEM;
  if (record && array) {
    *record = {0, address, size, static_cast<std::uint32_t>(pages), static_cast<std::uint32_t*>(array)};
    error = call(fd, ioctls::lockPages, record);
  }
  if (error) {
    drmFree(array);
    drmFree(record);
    return error;
  }
  *lock = record;
  return 0;
}

int tarnex_UnlockPages(int fd, PageLockRecord* lock) {
  if (const int error = send(fd, ioctls::unlockPages, PageLockRecord{lock->handle})) return error;
  drmFree(lock->pages);
  drmFree(lock);
  return 0;
}

int tarnex_AgpLockPages(int fd, GartPageLockRecord* record) { return call(fd, ioctls::lockGartPages, record); }

int tarnex_SetCapIpcLock(int fd, std::uint32_t* state) { return call(fd, ioctls::setCapIpcLock, state); }
int tarnex_RestoreCap(int fd, std::uint32_t state) { return send(fd, ioctls::restoreCap, state); }

int tarnex_AllocMutex(int fd, std::uint32_t* id) {
  *id = 0;
  return call(fd, ioctls::allocMutex, id);
}

int tarnex_FreeMutex(int fd, std::uint32_t id) { return send(fd, ioctls::freeMutex, id); }

int tarnex_GetLockID(int fd, std::uint32_t* id) {
  std::uint32_t given = 0;
  const int error = call(fd, ioctls::lockId, &given);
  if (!error) *id = given;
  return error;
}

int tarnex_LockHardware(int fd, std::uint32_t context) {
  const DrmLockRecord lock{static_cast<std::int32_t>(context), 0};
  while (const int error = send(fd, ioctls::lock, lock))
    if (!isWorthRepeating(error)) exit(error);
  return 0;
}

int tarnex_UnlockHardware(int fd, std::uint32_t context) {
  if (send(fd, ioctls::unlock, DrmLockRecord{static_cast<std::int32_t>(context), 0})) exit(-1);
  return 0;
}

int tarnex_RegisterTexture(int fd, std::uint32_t id) {
  TextureRegistration registration{id, 0};
  call(fd, ioctls::registerTexture, &registration);
  return registration.answer;
}

int tarnex_UnregisterTexture(int fd, std::uint32_t id) { return send(fd, ioctls::unregisterTexture, id); }

int tarnex_QueryVersion(int* major, int* minor, int* patch) {
  if (major) *major = 8;
  if (minor) *minor = 13;
  if (patch) *patch = 4;
  return 0;
}

int tarnex_QueryHwCaps(int fd, HwCapsRecord* caps) {
  *caps = {};
  return call(fd, ioctls::queryHwCaps, caps);
}

int tarnex_GetKernelInfo(int fd, KernelInfo** out) {
  if (!out) return -EINVAL;
  *out = nullptr;
  auto* info = static_cast<KernelInfo*>(drmMalloc(sizeof(KernelInfo)));
  if (!info) return -ENOMEM;
  KernelInfoRecord record{};
  int error = call(fd, ioctls::kernelInfo, &record);
  const Word length = record.releaseLength;
  if (!error && length) {
    info->release = length < largestBuffer ? static_cast<char*>(drmMalloc(static_cast<int>(length + 1))) : nullptr;
    record = {length, info->release};
    error = info->release ? call(fd, ioctls::kernelInfo, &record) : -ENOMEM;
    if (!error) info->release[record.releaseLength < length ? record.releaseLength : length] = 0;
  }
  if (error) {
    tarnex_FreeKernelInfo(info);
    return error;
  }
  *info = {info->release,           record.versionCode, record.timerRate, record.pageSize,
           record.moduleVersioning, record.smp,         record.boardCode};
  *out = info;
  return 0;
}

void tarnex_FreeKernelInfo(KernelInfo* info) {
  if (!info) return;
  drmFree(info->release);
  drmFree(info);
}

int tarnex_GetAGPCapPtr(int fd, std::uint32_t* value) { return agpWord(fd, &AgpCapsRecord::agp_capptr, value); }
int tarnex_GetAGPStatus(int fd, std::uint32_t* value) { return agpWord(fd, &AgpCapsRecord::agp_status, value); }
int tarnex_GetAGPCommand(int fd, std::uint32_t* value) { return agpWord(fd, &AgpCapsRecord::agp_command, value); }

int tarnex_InitCP(int fd, CommandProcessorRecord* record) { return call(fd, ioctls::initCommandProcessor, record); }
int tarnex_CPResume(int fd) { return call(fd, ioctls::resumeCommandProcessor); }
int tarnex_InitUMM(int fd, MemoryManagerRecord* record) { return call(fd, ioctls::initMemoryManager, record); }
int tarnex_InitIrq(int fd, InterruptRecord* record) { return call(fd, ioctls::initInterrupt, record); }
int tarnex_AGPAcquire(int fd, std::uint32_t useInternal) { return send(fd, ioctls::acquireAgp, useInternal); }
int tarnex_InitPCIe(int fd, PcieRecord* record) { return call(fd, ioctls::initPcie, record); }
int tarnex_FreePCIe(int fd, PcieRecord* record) { return call(fd, ioctls::freePcie, record); }

int tarnex_RmMap(int fd, Word handle) {
  DrmMapRecord map{};
  map.handle = handle;
  return call(fd, ioctls::removeMap, &map);
}

int tarnex_SetBlockMode(int fd, std::uint32_t mode) { return send(fd, ioctls::setBlockMode, mode); }
int tarnex_SyncDacs(int fd) { return call(fd, ioctls::syncDacs); }
int tarnex_EnableStereo(int fd, std::uint32_t on) { return send(fd, ioctls::enableStereo, on); }

int tarnex_EnableAuthentication(int fd, int on) {
  return send(fd, ioctls::enableAuthentication, std::uint32_t{on != 0});
}

int tarnex_CheckMagic(int fd, std::uint32_t magic) { return send(fd, ioctls::checkMagic, magic); }

int tarnex_ModuleParm(int fd, const char* text) {
  if (!text) return -EINVAL;
  ModuleParameterRecord record{};
  std::memcpy(record.text, text, strnlen(text, sizeof(record.text) - 1));
  return call(fd, ioctls::moduleParameter, &record);
}

int tarnex_FlushCache(int fd) { return call(fd, ioctls::flushCache); }

int tarnex_VerifyArea(int fd, Word address, Word size, Word mode) {
  if (!kernelVerifiesAreas) return 0;
  const int error = send(fd, ioctls::verifyArea, VerifyAreaRequest{address, size, mode});
  if (error != -EINVAL) return error;
  kernelVerifiesAreas = false;
  return 0;
}

int tarnex_modify_ldt(int fd, int function, void* pointer, unsigned long byteCount) {
  ModifyLdtRequest request{function, pointer, byteCount, -1};
  return call(fd, ioctls::modifyLdt, &request) ? -1 : request.ret;
}
