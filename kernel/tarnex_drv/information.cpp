// Queries about the module, the kernel and the card, and two services of the kernel for the caller: address check and
// LDT.
#include "kernel/ioctl_handlers.h"
#include "kernel/kernel_device.h"
#include "kernel/messages.h"
#include "kernel/user_record.h"

namespace {

// `length`: size of `buffer` on entry, full length of the text on return. The copy has no terminating zero.
bool copyString(const char* text, Word& length, char* buffer) {
  const Word whole = __ke_strlen(text), part = length < whole ? length : whole;
  length = whole;
  return !part || !buffer || !__ke_copy_to_user(buffer, text, part);
}

}  // namespace

int tarnex_version(KeInode*, KeFile*, std::uint32_t, Word argument) {
  KE_ENTER();
  DrmVersionRecord version;
  if (!fetch(version, argument)) return fail(keBadAddress);
  version.major = 8;
  version.minor = 13;
  version.patch = 4;
  const bool done = copyString("mirvo", version.nameLength, version.name) &&
                    copyString("Jun 21 2005", version.dateLength, version.date) &&
                    copyString("Zox Tarnex DRM kernel module", version.descriptionLength, version.description);
  return done && store(version, argument) ? 0 : fail(keBadAddress);
}

int tarnex_kernel_info(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  KE_ENTER();
  KernelInfoRecord info;
  if (!fetch(info, argument) || !copyString(__ke_UTS_RELEASE, info.releaseLength, info.release))
    return fail(keBadAddress);
  info.versionCode = __ke_LINUX_VERSION_CODE;
  info.timerRate = __ke_HZ;
  info.pageSize = 4096;
  info.moduleVersioning = __ke_MODVERSIONS_State;
  info.smp = __ke_SMP_State;
  info.boardCode = __ke_get_file_priv(file)->device->caps.dwTarnex_ID;
  return store(info, argument) ? 0 : fail(keBadAddress);
}

int tarnex_verify_area(KeInode*, KeFile*, std::uint32_t, Word argument) {
  KE_ENTER();
  VerifyAreaRequest request;
  if (!fetch(request, argument) || request.mode > 1) return fail(keBadAddress);
  void* address = reinterpret_cast<void*>(request.address);
  return request.mode ? __ke_verify_write_access(address, request.size)
                      : __ke_verify_read_access(address, request.size);
}

int tarnex_query_hw_caps(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  KE_ENTER();
  const KernelDevice* device = __ke_get_file_priv(file)->device;
  if (!device->pciDevice || !device->registers) return fail(keNoDevice);
  return store(device->caps, argument) ? 0 : fail(keBadAddress);
}

int tarnex_modify_ldt(KeInode*, KeFile*, std::uint32_t, Word argument) {
  KE_ENTER();
  ModifyLdtRequest request;
  if (!fetch(request, argument)) return fail(keBadAddress);
  request.ret = __ke_sys_modify_ldt(request.function, request.pointer, request.byteCount);
  KE_DEBUG(" ModLdt.ret = %i\n", request.ret);
  return store(request, argument) ? 0 : fail(keBadAddress);
}
