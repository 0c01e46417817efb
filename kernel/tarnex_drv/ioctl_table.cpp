#include "kernel/ioctl_handlers.h"
#include "kernel/kernel_device.h"
#include "kernel/messages.h"
#include "kernel/module.h"
#include "kernel/user_record.h"

namespace {

struct IoctlDescriptor {
  IoctlHandler* handler;  // null: the slot is empty
  std::uint32_t auth_needed;
  std::uint32_t root_only;
};

struct IoctlTable {
  IoctlDescriptor slots[TARNEX_IOCTL_COUNT];
};

constexpr IoctlTable tarnex_ioctls = [] {
  IoctlTable table{};
#define FILL_SLOT(slot, handler, auth, root) table.slots[slot] = {handler, auth, root};
  TARNEX_IOCTLS(FILL_SLOT)
#undef FILL_SLOT
  return table;
}();

}  // namespace

int tarnex_ioctl(KeInode* inode, KeFile* file, std::uint32_t command, Word argument) {
  const std::uint32_t slot = command & 0xFF;
  FilePrivate* caller = __ke_get_file_priv(file);
  KernelDevice* device = caller->device;
  __ke_atomic_inc(&device->ioctlsInFlight);
  __ke_atomic_inc(&device->ioctls);
  caller->ioctlCount++;
  if (debugAbove(2))
    KE_DEBUG("pid = %d, cmd = 0x%02x, nr = 0x%02x, dev 0x%x, auth = %d\n", __ke_getpid(), command, slot,
             __ke_getdevice(device->os), caller->authenticated);

  int result;
  const IoctlDescriptor ioctl = slot < TARNEX_IOCTL_COUNT ? tarnex_ioctls.slots[slot] : IoctlDescriptor{};
  if (slot >= TARNEX_IOCTL_COUNT) {
    KE_DEBUG("ioctl out of range! TARNEX_IOCTL_COUNT=%i\n", TARNEX_IOCTL_COUNT);
    result = fail(keInvalidArgument);
  } else if (!ioctl.handler) {
    KE_DEBUG("no function\n");
    result = fail(keInvalidArgument);
  } else if (!__ke_capable(0) && (ioctl.root_only || (ioctl.auth_needed && !caller->authenticated))) {
    KE_DEBUG("unauthenticated access denied!\n");
    result = fail(keAccessDenied);
  } else {
    result = ioctl.handler(inode, file, command, argument);
  }

  if (debugAbove(2)) KE_DEBUG("ioctl finished, retcode = %i\n", result);
  __ke_atomic_dec(&device->ioctlsInFlight);
  return result;
}
