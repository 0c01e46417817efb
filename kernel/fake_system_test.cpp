/*
 * Implements the OS layer and the module's other handlers in ordinary process memory, so that unit
 * tests can run the kernel objects without a kernel. The functions act on the FakeSystem that
 * `fake` points to, so one must exist before the module is entered. Page, AGP and PCI Express
 * memory comes from one allocator with a budget that tests can lower, and is tracked until it is
 * released with the same size. Locks are flags that report a wrong order instead of blocking,
 * which assumes a single thread. Apertures are bitmaps from which the bind functions derive bus
 * addresses.
 */
#include "kernel/fake_system.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>

FakeSystem* fake;

// A flag is enough because nothing here can wait. The same type serves the spin locks, the kernel
// lock and the semaphores.
struct KeSemaphore {
  bool held = false;
};
struct KeWaitQueue {};
struct KePciDevice {};

struct ApertureManager {
  std::vector<bool> used;
};

namespace {

// Appends the semaphore to the shared record, whose `semaphore` pointer then refers to it.
// FilePrivate has no virtual destructor, so a record must be deleted as File.
struct File : FilePrivate {
  KeSemaphore lock;
};

// Spin locks use their number as the index and structure semaphores start at index 5. Spin lock
// numbers must therefore stay below 5 and semaphore numbers below 3, or two different locks would
// share a flag.
KeSemaphore deviceLocks[8], kernelLock;
KePciDevice card;
PcieGartState gart;

// Taking a held lock would hang a real kernel. Here the test fails and carries on, so the rest of
// the call can still be observed.
void take(KeSemaphore& lock) {
  if (lock.held) ADD_FAILURE() << "waits for itself";
  lock.held = true;
}
void give(KeSemaphore& lock) {
  if (!lock.held) ADD_FAILURE() << "was not held";
  lock.held = false;
}

// With `allocations` at 2, two calls succeed and the third returns null. The 0xA5 filling exposes
// code that expects zeroed memory. The size is rounded up to whole pages, as aligned_alloc wants a
// multiple of the alignment: 5000 bytes take 8192. `live` keeps the size that was asked for.
void* allocate(std::size_t size) {
  if (fake->allocations-- <= 0) return nullptr;
  void* memory = aligned_alloc(4096, (size + 4095) / 4096 * 4096);
  std::memset(memory, 0xA5, size);
  fake->live[memory] = size;
  return memory;
}
// An unknown pointer, null included, is reported and not passed to free, which keeps the test
// program alive. A wrong size is reported too, but the memory is still freed.
void release(void* memory, std::size_t size) {
  const auto found = fake->live.find(memory);
  if (found == fake->live.end()) {
    ADD_FAILURE() << "freed what was not allocated";
    return;
  }
  EXPECT_EQ(found->second, size);
  fake->live.erase(found);
  free(memory);
}

// The caller must have checked that the run is free. The budget is tested before any element is
// marked, so a refused allocation leaves the aperture as it was. The address stays 0 until a bind
// function sets it.
ApertureSlot* takeRun(ApertureManager* aperture, std::uint32_t first, std::uint32_t count) {
  if (fake->slots-- <= 0) return nullptr;
  for (std::uint32_t i = 0; i < count; i++) aperture->used[first + i] = true;
  return new ApertureSlot{first, count, 0};
}
bool isFree(ApertureManager* aperture, std::uint32_t first, std::uint32_t count) {
  if (first + count > aperture->used.size()) return false;
  for (std::uint32_t i = 0; i < count; i++)
    if (aperture->used[first + i]) return false;
  return true;
}

}  // namespace

// Resetting `gart` drops the pointer to an aperture that the previous FakeSystem's destructor has
// deleted.
FakeSystem::FakeSystem() {
  fake = this;
  gart = {};
}
FakeSystem::~FakeSystem() {
  delete gart.aperture;
  fake = nullptr;
}

// Matches within one logged message at a time, so text that is printed by two calls is not found
// as a whole.
bool FakeSystem::logged(const std::string& part) const {
  for (const std::string& line : log)
    if (line.find(part) != std::string::npos) return true;
  return false;
}

// Marks the file as authenticated at once, since the table demands that for nearly all ioctls.
// `caller` is touched only on success, because a failed open may not have set it.
int FakeSystem::open(KeFile& file) {
  const int result = tarnex_open(nullptr, &file);
  if (!result) file.caller->authenticated = 1;
  return result;
}

// The invisible pool directly follows the visible one: with 16 pages it starts at 0xD0010000. The
// sum has 32 bits, so `pages` must stay below 0x30000. The device points into this object's
// register array and must not use it after the object is gone.
void FakeSystem::makePools(std::uint32_t pages) {
  KernelDevice& device = tarnex_device;
  device.registers = registers.data();
  device.ummAperture = tarnex_init_aperture(&device, pages);
  device.invisibleAperture = tarnex_init_aperture(&device, pages);
  device.visibleBase = device.fbBusBase = 0xD0000000;
  device.invisibleBase = 0xD0000000 + pages * 4096;
  device.fbChipBase = 0x08000000;
  device.hiZSize = {1000, 32};
  device.hiZAperture = tarnex_init_aperture(&device, 1000);
  device.ummInitialised = 1;
}

// The aperture belongs to `gart`, and the destructor deletes only the one set last, so call this
// once per FakeSystem.
void FakeSystem::makePcie(std::uint32_t pages) {
  gart = {tarnex_init_aperture(&tarnex_device, pages), 0};
  tarnex_device.pcie = &gart;
}

extern "C" {

// Handlers outside the kernel objects return 1.
#define OUTSIDE(handler) \
  int handler(KeInode*, KeFile*, std::uint32_t, Word) { return 1; }
// 1 is neither success nor a negative error, so a test can tell from the result that one of these
// handlers was reached.
OUTSIDE(drm_getunique)
OUTSIDE(drm_getmagic)
OUTSIDE(drm_irq_busid)
OUTSIDE(drm_setunique)
OUTSIDE(drm_authmagic)
OUTSIDE(drm_addmap)
OUTSIDE(drm_rmmap)
OUTSIDE(tarnex_addctx)
OUTSIDE(tarnex_rmctx)
OUTSIDE(tarnex_modctx)
OUTSIDE(tarnex_getctx)
OUTSIDE(tarnex_switch_context)
OUTSIDE(tarnex_noop)
OUTSIDE(tarnex_resctx)
OUTSIDE(drm_adddraw)
OUTSIDE(drm_rmdraw)
OUTSIDE(tarnex_lock)
OUTSIDE(tarnex_unlock)
OUTSIDE(tarnex_alloc_mutex)
OUTSIDE(tarnex_free_mutex)
OUTSIDE(tarnex_register_texture)
OUTSIDE(tarnex_unregister_texture)
OUTSIDE(tarnex_enable_auth)
OUTSIDE(tarnex_lock_memory)
OUTSIDE(tarnex_unlock_memory)
OUTSIDE(tarnex_flush_cache)
OUTSIDE(tarnex_module_parm)
OUTSIDE(tarnex_cp_init)
OUTSIDE(tarnex_get_lockid)
OUTSIDE(tarnex_set_cap_ipc_lock)
OUTSIDE(tarnex_restore_cap)
OUTSIDE(tarnex_umm_init)
OUTSIDE(tarnex_wait_for_vertical_retrace)
OUTSIDE(tarnex_install_irq)
OUTSIDE(tarnex_vs_stereo_swap)
OUTSIDE(tarnex_vs_validate)
OUTSIDE(tarnex_sync_dacs)
OUTSIDE(tarnex_cp_resume)
OUTSIDE(drm_checkmagic)
OUTSIDE(tarnex_init_pcie)
OUTSIDE(tarnex_free_pcie)

std::uint32_t __ke_debuglevel = 1;
std::uint32_t tarnex_SuperFlags = 0;
void* tarnex_proc_list = nullptr;
// The page size must agree with the 4096 written out in the allocators and bind functions here.
const unsigned long __ke_PAGE_SIZE = 4096, __ke_LINUX_VERSION_CODE = 1, __ke_SMP_State = 2, __ke_HZ = 100,
                    __ke_MODVERSIONS_State = 0;
const char* const __ke_UTS_RELEASE = "2.6.9";
const int __ke_config_iommu = 0, __ke_no_iommu = 0, __ke_config_mtrr = 1;

// Cuts a message after 999 characters. Each call makes one entry, with its newline if it has one.
void __ke_printk(const char* format, ...) {
  char line[1000];
  va_list arguments;
  va_start(arguments, format);
  vsnprintf(line, sizeof line, format, arguments);
  va_end(arguments);
  fake->log.push_back(line);
}
// Maps the module's error numbers to positive errno values: 6 gives ENOMEM, 8 gives ENODEV.
// Numbers without a meaning here give 0, and those above 11 lie outside the array.
int __ke_error_code(int error) {
  constexpr int codes[] = {EBUSY, EINVAL, EACCES, EFAULT, 0, 0, ENOMEM, 0, ENODEV, 0, 0, EPROTO};
  return codes[error];
}
int __ke_getpid() { return 1; }
int __ke_getdevice(KernelDriverInfo*) { return 0; }
int __ke_capable(int) { return fake->administrator; }
FilePrivate* __ke_get_file_priv(KeFile* file) { return file->caller; }

// User addresses below 4096 count as invalid.
int __ke_copy_from_user(void* to, const void* from, std::size_t size) {
  // Failure is 1, not a negative error, and nothing is copied. FakeSystem::callBadly passes
  // address 16 to end up here.
  if (reinterpret_cast<Word>(from) < 4096) return 1;
  std::memcpy(to, from, size);
  return 0;
}
int __ke_copy_to_user(void* to, const void* from, std::size_t size) {
  if (reinterpret_cast<Word>(to) < 4096) return 1;
  std::memcpy(to, from, size);
  return 0;
}
// Unlike the copy functions, this returns a negative error. The size plays no part in the check.
int __ke_verify_read_access(const void* address, std::size_t) {
  return reinterpret_cast<Word>(address) < 4096 ? -EFAULT : 0;
}
int __ke_verify_write_access(void* address, std::size_t size) { return __ke_verify_read_access(address, size); }
// The sum lets a test see that both numbers were passed on: function 1 with count 16 returns 17.
int __ke_sys_modify_ldt(int function, void*, unsigned long count) { return function + static_cast<int>(count); }
void __ke_mod_inc_use_count() { fake->useCount++; }
void __ke_mod_dec_use_count() { fake->useCount--; }
char* __ke_module_parm() { return nullptr; }

void __ke_spin_lock(KernelDriverInfo*, int lock) { take(deviceLocks[lock]); }
void __ke_spin_unlock(KernelDriverInfo*, int lock) { give(deviceLocks[lock]); }
void __ke_lock_kernel() { take(kernelLock); }
void __ke_unlock_kernel() { give(kernelLock); }
void __ke_down(KeSemaphore* semaphore) { take(*semaphore); }
void __ke_up(KeSemaphore* semaphore) { give(*semaphore); }
void __ke_down_struct_sem(KernelDriverInfo*, int semaphore) { take(deviceLocks[5 + semaphore]); }
void __ke_up_struct_sem(KernelDriverInfo*, int semaphore) { give(deviceLocks[5 + semaphore]); }
// The atomic operations are plain reads and writes, which is another reason to use the fake from
// one thread only.
int __ke_atomic_read(KeAtomic* atomic) { return atomic->value; }
void __ke_atomic_set(KeAtomic* atomic, int value) { atomic->value = value; }
void __ke_atomic_inc(KeAtomic* atomic) { atomic->value = atomic->value + 1; }
void __ke_atomic_dec(KeAtomic* atomic) { atomic->value = atomic->value - 1; }
void __ke_atomic_add(int value, KeAtomic* atomic) { atomic->value = atomic->value + value; }
void __ke_atomic_sub(int value, KeAtomic* atomic) { atomic->value = atomic->value - value; }
// Takes a byte from the tracked allocator, so that a queue counts against the budget and shows in
// `live` if it is never freed.
KeWaitQueue* __ke_alloc_wait_queue_head_struct() { return static_cast<KeWaitQueue*>(allocate(1)); }
void __ke_free_wait_queue_head_struct(KeWaitQueue* queue) { release(queue, 1); }
void __ke_wake_up_interruptible(KeWaitQueue*) {}

void* __ke_memset(void* to, int value, std::size_t size) { return std::memset(to, value, size); }
std::size_t __ke_strlen(const char* text) { return std::strlen(text); }
void __ke_flush_cache() { fake->flushes++; }

// Ignores the vendor and the device to continue from, so a repeated search finds the same card
// again. Changing `chip` selects which id is present.
KePciDevice* __ke_pci_find_device(std::uint32_t, std::uint32_t device, KePciDevice*) {
  return device == fake->chip ? &card : nullptr;
}
// Offsets 0, 2 and 0x2C are the PCI vendor, device and subsystem vendor. All others return the
// subsystem id.
int __ke_pci_read_config_word(KePciDevice*, int offset, std::uint16_t* out) {
  *out = offset == 0      ? 0x1002
         : offset == 2    ? static_cast<std::uint16_t>(fake->chip)
         : offset == 0x2C ? fake->subsystemVendor
                          : fake->subsystem;
  return 0;
}
int __ke_pci_enable_device(KePciDevice*) { return 0; }
int __ke_read_agp_caps_registers(KePciDevice*, AgpCapsRecord* out) {
  *out = {0x58, 0x1F000217, 0x100};
  return 0;
}
int __ke_agp_available(int) { return 1; }
// The aperture base must equal the one that tarnex_bind_agp adds to its slots. The 64 megabytes
// correspond to 16384 pages.
void __ke_agp_copy_info(AgpBridgeInfo* out) { *out = {3, 0, 0x8086, 0x2570, 0x1F, 0xE0000000, 64, 0x100000, 0x80000}; }
// Always succeeds and counts, so that `bridge` returns to 0 only if acquires and releases balance.
int __ke_agp_acquire() {
  fake->bridge++;
  return 0;
}
void __ke_agp_release() { fake->bridge--; }
void __ke_agp_uninit() {}
void __ke_agp_enable(unsigned long) {}
// The address serves as the handle, which makes it unique among live allocations.
Word __ke_agp_memory_handle(void* memory) { return reinterpret_cast<Word>(memory); }
// Only a success is counted: with `mtrr` at -1 the caller gets -1 and `mtrrs` stays unchanged.
int __ke_mtrr_add_wc(unsigned long, unsigned long) {
  fake->mtrrs += fake->mtrr >= 0;
  return fake->mtrr;
}
int __ke_mtrr_del(int, unsigned long, unsigned long) {
  fake->mtrrs--;
  return 0;
}

void drm_mem_init(KernelDevice*) {}
void drm_parse_options(const char*) {}
void* drm_alloc(KernelDevice*, std::size_t size, int) { return allocate(size); }
void drm_free(KernelDevice*, void* memory, std::size_t size, int) { release(memory, size); }
// Finds the smallest order whose block of 4096 << order bytes holds the request: 4096 bytes give
// 0, 4097 give 1 and 12288 give 2.
int drm_order(std::size_t bytes) {
  int order = 0;
  while ((std::size_t{4096} << order) < bytes) order++;
  return order;
}
// The bus address is unrelated to the returned pointer. Its default, 0x10003000, is aligned to 4
// KB but not to 8 KB, so buffers with a larger alignment have to be moved within their pages.
void* drm_alloc_pages_consistent(KernelDevice*, int order, int, std::uint64_t* bus) {
  *bus = fake->pagesAt;
  return allocate(std::size_t{4096} << order);
}
// Expects the address as allocated. Passing a buffer's aligned address instead fails the test.
void drm_free_pages_consistent(KernelDevice*, void* pages, int order, int, std::uint64_t bus) {
  EXPECT_EQ(bus, fake->pagesAt);
  release(pages, std::size_t{4096} << order);
}
void drm_free_pages(KernelDevice*, void* pages, int order, int) { release(pages, std::size_t{4096} << order); }
// Eight bytes represent a page, so the recorded size also tells the page count: 10 pages become 80
// bytes, which tarnex_bind_agp turns back into 10.
void* drm_alloc_agp(KernelDevice*, int pages, std::uint32_t) { return allocate(static_cast<std::size_t>(pages) * 8); }
void drm_free_agp(KernelDevice*, void* memory, int pages) { release(memory, static_cast<std::size_t>(pages) * 8); }
void drm_ioremapfree(KernelDevice*, void*, std::uint64_t) {}
void drm_vfree(void*, std::uint64_t, int) {}

// Uses new instead of the tracked allocator, so apertures neither consume `allocations` nor appear
// in `live`.
ApertureManager* tarnex_init_aperture(KernelDevice*, std::uint32_t elements) {
  return new ApertureManager{std::vector<bool>(elements)};
}
void tarnex_term_aperture(KernelDevice*, ApertureManager* aperture) { delete aperture; }
// Takes the first run that fits, searching from the chosen end: for 3 of 10 elements it tries 7,
// 6, 5 and so on from the top. A count above the size skips the loop and gives null. An exhausted
// `slots` budget ends the search at the first fit.
ApertureSlot* tarnex_aperture_alloc(KernelDevice*, ApertureManager* aperture, std::uint32_t count, int fromTop) {
  const auto size = static_cast<std::uint32_t>(aperture->used.size());
  for (std::uint32_t i = 0; i + count <= size; i++) {
    const std::uint32_t first = fromTop ? size - count - i : i;
    if (isFree(aperture, first, count)) return takeRun(aperture, first, count);
  }
  return nullptr;
}
ApertureSlot* tarnex_aperture_alloc_offset(KernelDevice*, ApertureManager* aperture, std::uint32_t count,
                                           std::uint32_t offset) {
  return isFree(aperture, offset, count) ? takeRun(aperture, offset, count) : nullptr;
}
ApertureSlot* tarnex_aperture_alloc_from_end(KernelDevice* device, ApertureManager* aperture, std::uint32_t count) {
  return tarnex_aperture_alloc_offset(device, aperture, count,
                                      static_cast<std::uint32_t>(aperture->used.size()) - count);
}
// Expects each element to be still marked, which reveals slots that overlap or were freed twice.
void tarnex_aperture_free(KernelDevice*, ApertureManager* aperture, ApertureSlot* slot) {
  for (std::uint32_t i = 0; i < slot->count; i++) {
    EXPECT_TRUE(aperture->used[slot->first + i]);
    aperture->used[slot->first + i] = false;
  }
  delete slot;
}
std::uint32_t tarnex_aperture_size(KernelDevice*, ApertureManager* aperture) {
  return static_cast<std::uint32_t>(aperture->used.size());
}
std::uint32_t tarnex_aperture_free_size(KernelDevice*, ApertureManager* aperture) {
  return static_cast<std::uint32_t>(std::count(aperture->used.begin(), aperture->used.end(), false));
}
std::uint32_t tarnex_aperture_maxfree_size(KernelDevice*, ApertureManager* aperture) {
  std::uint32_t longest = 0, run = 0;
  // A used element resets the run. Two free, one used and three free elements give runs 1, 2, 0,
  // 1, 2, 3 and so a result of 3.
  for (bool used : aperture->used) longest = std::max(longest, run = used ? 0 : run + 1);
  return longest;
}

// Links the caller's record itself into the list, so it must stay in place until it is removed.
int tarnex_addmap(KernelDevice* device, DeviceMap* map) {
  map->next = device->maps;
  device->maps = map;
  return 0;
}
// Returns 1 once the map is unlinked and 0 if a process still maps it, in which case it stays
// listed. The record is not freed. Walking the links rather than the maps treats the head like the
// others.
int tarnex_rmmap(KernelDevice* device, std::uint64_t offset) {
  for (DeviceMap** link = &device->maps; *link; link = &(*link)->next)
    if ((*link)->offset == offset) {
      if ((*link)->mapCount.value) return 0;
      *link = (*link)->next;
      return 1;
    }
  ADD_FAILURE() << "no such map";
  return 1;
}

// Recovers the page count from the tracked size, so the memory must come from drm_alloc_agp. A
// given offset is in bytes: 8192 asks for element 2, which gets address 0xE0002000.
ApertureSlot* tarnex_bind_agp(KernelDevice* device, void* memory, Word offset, int fromTop) {
  const auto pages = static_cast<std::uint32_t>(fake->live.at(memory) / 8);
  ApertureManager* aperture = device->agp.aperture;
  ApertureSlot* slot = offset == keAnywhere ? tarnex_aperture_alloc(device, aperture, pages, fromTop)
                                            : tarnex_aperture_alloc_offset(device, aperture, pages,
                                                                           static_cast<std::uint32_t>(offset / 4096));
  if (slot) slot->address = 0xE0000000 + slot->first * 4096;
  return slot;
}
int tarnex_unbind_agp(KernelDevice* device, ApertureSlot* slot) {
  tarnex_aperture_free(device, device->agp.aperture, slot);
  return 0;
}
// Makes two allocations, so a budget of 1 exercises the path that gives the entry back. Dividing
// by 512 yields 8 bytes per page; `bytes` must be a multiple of 4096 to match the size that
// tarnex_pcie_free releases.
PcieMemoryEntry* tarnex_pcie_alloc(KernelDevice* device, std::size_t bytes, std::uint32_t, int* error, int) {
  *error = -ENOMEM;
  auto* entry = static_cast<PcieMemoryEntry*>(drm_alloc(device, sizeof(PcieMemoryEntry), keAreaPcie));
  if (!entry) return nullptr;
  *entry = {allocate(bytes / 512), static_cast<std::int32_t>(bytes / 4096), nullptr};
  if (entry->memory) return entry;
  drm_free(device, entry, sizeof(PcieMemoryEntry), keAreaPcie);
  return nullptr;
}
// Works on `gart` directly, so makePcie must have run. The requested offset is ignored.
ApertureSlot* tarnex_bind_pcie(KernelDevice* device, PcieMemoryEntry* memory, Word, int fromTop) {
  ApertureSlot* slot = tarnex_aperture_alloc(device, gart.aperture, static_cast<std::uint32_t>(memory->pages), fromTop);
  if (slot) slot->address = 0xC0000000 + slot->first * 4096;
  return slot;
}
// Releases the memory but not the entry, which remains with the caller.
void tarnex_pcie_free(KernelDevice*, PcieMemoryEntry* memory, int) {
  release(memory->memory, static_cast<std::size_t>(memory->pages) * 8);
}
int tarnex_pcie_lock_pages(KeInode*, KeFile*, std::uint32_t, Word) { return 0; }

// The braces zero the record, so a file starts without buffers and unauthenticated.
int tarnex_open_helper(KeInode*, KeFile* file, KernelDevice* device) {
  auto* state = new File{};
  state->device = device;
  state->semaphore = &state->lock;
  file->caller = state;
  return 0;
}
// The buffers have to go first, because freeing them needs the list in the record that is deleted
// next.
int tarnex_release_helper(KeInode*, KeFile* file) {
  tarnex_free_file_queues(file->caller->device, file->caller);
  delete static_cast<File*>(file->caller);
  file->caller = nullptr;
  return 0;
}
// 0 means that no mutex could be created.
std::uint32_t tarnex_new_mutex(KeFile*) { return fake->mutexes ? 7 : 0; }
void tarnex_remove_all_drawables(KernelDevice*) {}
void tarnex_unregister_all_textures(KernelDevice*) {}
void _lumox_close_irq(KernelDevice*) {}
}
