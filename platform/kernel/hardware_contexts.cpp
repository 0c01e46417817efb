// Hardware contexts and drawables, which the X server creates for its clients. Here they are little more than their
// IDs.
#include <algorithm>
#include <map>
#include <mutex>

#include "kernel/ioctl_handlers.h"
#include "platform/kernel/bus.h"
#include "platform/kernel/error_numbers.h"
#include "platform/kernel/ids.h"
#include "platform/kernel/process.h"

using namespace machine;

namespace {

// The content of a context slot's page.
struct Context {
  std::uint32_t id, flags;
  KeFile* file;
};

class ContextLock {
 public:
  explicit ContextLock(KernelDevice* device) : os(device->os) { __ke_spin_lock(os, keLockContexts); }
  ~ContextLock() { __ke_spin_unlock(os, keLockContexts); }
  ContextLock(const ContextLock&) = delete;

 private:
  KernelDriverInfo* os;
};

Context* contextIn(const ContextSlot& slot) { return static_cast<Context*>(slot.pages); }

ContextSlot* findSlot(KernelDevice* device, std::uint32_t id) {
  const int used = __ke_atomic_read(&device->contextCounter);
  for (int i = 0; i < used; i++)
    if (device->contexts[i].pages && contextIn(device->contexts[i])->id == id) return &device->contexts[i];
  return nullptr;
}

// Returns a slot without a context, and enlarges the table if necessary.
ContextSlot* freeSlot(KernelDevice* device) {
  const int used = __ke_atomic_read(&device->contextCounter);
  for (int i = 0; i < used; i++)
    if (!device->contexts[i].pages) return &device->contexts[i];
  if (used == device->contextTableSize) {
    const int size = used ? used * 2 : 64;
    auto* table = static_cast<ContextSlot*>(drm_alloc(device, size * sizeof(ContextSlot), keAreaContextTable));
    if (!table) return nullptr;
    std::fill_n(table, size, ContextSlot{});
    std::copy_n(device->contexts, used, table);
    drm_free(device, device->contexts, used * sizeof(ContextSlot), keAreaContextTable);
    device->contexts = table;
    device->contextTableSize = size;
  }
  __ke_atomic_inc(&device->contextCounter);
  return &device->contexts[used];
}

void freeContext(KernelDevice* device, ContextSlot& slot) {
  freeId(contextIn(slot)->id);
  drm_free_pages(device, slot.pages, slot.order, keAreaContexts);
  slot = {};
}

std::mutex drawablesLock;
std::map<std::uint32_t, KeFile*> drawables;

}  // namespace

void machine::releaseContexts(KernelDevice* device, KeFile* file) {
  {
    ContextLock guard(device);
    const int used = __ke_atomic_read(&device->contextCounter);
    for (int i = 0; i < used; i++)
      if (device->contexts[i].pages && contextIn(device->contexts[i])->file == file)
        freeContext(device, device->contexts[i]);
  }
  std::lock_guard guard(drawablesLock);
  std::erase_if(drawables, [&](const auto& drawable) {
    if (drawable.second != file) return false;
    freeId(drawable.first);
    return true;
  });
}

extern "C" {

int tarnex_addctx(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  KernelDevice* device = stateOf(file).device;
  DrmContextRecord record;
  if (!fetch(record, argument)) return fail(keBadAddress);
  ContextLock guard(device);
  const std::uint32_t page = allocatePages(1);
  ContextSlot* slot = page ? freeSlot(device) : nullptr;
  if (!slot) {
    if (page) freePages(page, 1);
    return fail(keOutOfMemory);
  }
  record.handle = newId();
  *slot = {1, 0, busMemory(page)};
  *contextIn(*slot) = {record.handle, record.flags, file};
  if (store(argument, record)) return 0;
  freeContext(device, *slot);
  return fail(keBadAddress);
}

int tarnex_rmctx(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  KernelDevice* device = stateOf(file).device;
  DrmContextRecord record;
  if (!fetch(record, argument)) return fail(keBadAddress);
  ContextLock guard(device);
  ContextSlot* slot = findSlot(device, record.handle);
  if (!slot) return fail(keInvalidArgument);
  freeContext(device, *slot);
  return 0;
}

int tarnex_modctx(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  KernelDevice* device = stateOf(file).device;
  DrmContextRecord record;
  if (!fetch(record, argument)) return fail(keBadAddress);
  ContextLock guard(device);
  const ContextSlot* slot = findSlot(device, record.handle);
  if (!slot) return fail(keInvalidArgument);
  contextIn(*slot)->flags = record.flags;
  return 0;
}

int tarnex_getctx(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  KernelDevice* device = stateOf(file).device;
  DrmContextRecord record;
  if (!fetch(record, argument)) return fail(keBadAddress);
  ContextLock guard(device);
  const ContextSlot* slot = findSlot(device, record.handle);
  if (!slot) return fail(keInvalidArgument);
  record.flags = contextIn(*slot)->flags;
  return store(argument, record) ? 0 : fail(keBadAddress);
}

// There is nothing to switch: the chip keeps no state of a context, as each submission sets its own.
int tarnex_switch_context(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  KernelDevice* device = stateOf(file).device;
  DrmContextRecord record;
  if (!fetch(record, argument)) return fail(keBadAddress);
  ContextLock guard(device);
  return findSlot(device, record.handle) ? 0 : fail(keInvalidArgument);
}

int tarnex_noop(KeInode*, KeFile*, std::uint32_t, Word) { return 0; }

// Lists the reserved contexts, which clients cannot create: only the kernel's own.
int tarnex_resctx(KeInode*, KeFile*, std::uint32_t, Word argument) {
  DrmContextListRecord record;
  if (!fetch(record, argument)) return fail(keBadAddress);
  const DrmContextRecord kernels = {0, 0};
  if (record.count >= 1 && !store(reinterpret_cast<Word>(record.contexts), kernels)) return fail(keBadAddress);
  record.count = 1;
  return store(argument, record) ? 0 : fail(keBadAddress);
}

int drm_adddraw(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  const std::uint32_t id = newId();
  if (!store(argument, id)) {
    freeId(id);
    return fail(keBadAddress);
  }
  std::lock_guard guard(drawablesLock);
  drawables[id] = file;
  return 0;
}

int drm_rmdraw(KeInode*, KeFile*, std::uint32_t, Word argument) {
  std::uint32_t id;
  if (!fetch(id, argument)) return fail(keBadAddress);
  std::lock_guard guard(drawablesLock);
  if (!drawables.erase(id)) return fail(keInvalidArgument);
  freeId(id);
  return 0;
}

void tarnex_remove_all_drawables(KernelDevice*) {
  std::lock_guard guard(drawablesLock);
  for (const auto& [id, file] : drawables) freeId(id);
  drawables.clear();
}
}
