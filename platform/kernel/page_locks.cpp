// Locks pages of a process for the chip. Until they are unlocked, they are replaced by shared pages with the same
// content, so that the chip and the process see the same memory.
#include "platform/kernel/page_locks.h"

#include <algorithm>
#include <cerrno>

#include "kernel/ioctl_handlers.h"
#include "platform/kernel/bus.h"
#include "platform/kernel/error_numbers.h"
#include "platform/kernel/pcie_memory.h"
#include "platform/kernel/process.h"

using namespace machine;

namespace {

constexpr std::uint64_t maxPages = 16384;  // as many as the chip's page table has

class FileLock {
 public:
  explicit FileLock(FileState& state) : semaphore(state.semaphore) { __ke_down(semaphore); }
  ~FileLock() { __ke_up(semaphore); }
  FileLock(const FileLock&) = delete;

 private:
  KeSemaphore* semaphore;
};

bool goodRange(std::uint64_t address, std::uint64_t size) {
  constexpr std::uint64_t userEnd = std::uint64_t{1} << 47;
  return size > 0 && size <= maxPages * pageSize && address >= pageSize && address < userEnd &&
         size < userEnd - address;
}

// Returns 0 or a negative error. The caller holds the file's semaphore.
int lockRange(FileState& state, std::uint64_t address, std::uint32_t pages, LockedRange& range) {
  const std::uint64_t size = std::uint64_t{pages} * pageSize;
  for (const LockedRange& other : state.lockedRanges)
    if (address < other.address + std::uint64_t{other.pages} * pageSize && other.address < address + size)
      return fail(keBusy);
  if (const int bad = __ke_verify_write_access(reinterpret_cast<void*>(address), size)) return bad;
  range = {address, pages, allocatePages(pages), nullptr};
  if (!range.memory) return fail(keOutOfMemory);
  const long covered = performInProcess({ProcessTask::sharePages, {address, size, range.memory - ramStart}});
  if (covered < 0) freePages(range.memory, pages);
  return static_cast<int>(std::min(covered, 0l));
}

void giveBack(KernelDevice* device, const LockedRange& range) {
  if (range.slot) unbindPagesFromChip(device, range.slot);
  freePages(range.memory, range.pages);
}

int unlockRange(FileState& state, Word handle) {
  const auto range = std::find_if(state.lockedRanges.begin(), state.lockedRanges.end(),
                                  [&](const LockedRange& other) { return other.memory == handle; });
  if (range == state.lockedRanges.end()) return fail(keInvalidArgument);
  const std::uint64_t size = std::uint64_t{range->pages} * pageSize;
  const long result = performInProcess({ProcessTask::unsharePages, {range->address, size, range->memory - ramStart}});
  if (result < 0) return static_cast<int>(result);
  giveBack(state.device, *range);
  state.lockedRanges.erase(range);
  return 0;
}

}  // namespace

void machine::releaseLockedPages(KernelDevice* device, FileState& state) {
  for (const LockedRange& range : state.lockedRanges) giveBack(device, range);
  state.lockedRanges.clear();
}

extern "C" {

// Returns the bus address of each page.
int tarnex_lock_memory(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  FileState& state = stateOf(file);
  PageLockRecord record;
  if (!fetch(record, argument)) return fail(keBadAddress);
  if (!goodRange(record.address, record.size)) return fail(keInvalidArgument);
  const std::uint64_t start = record.address & ~Word{pageSize - 1};
  const std::uint64_t pages = (record.address + record.size - start + pageSize - 1) / pageSize;
  if (pages != record.pageCount || pages > maxPages) return fail(keInvalidArgument);

  FileLock guard(state);
  LockedRange range;
  if (const int result = lockRange(state, start, record.pageCount, range)) return result;
  state.lockedRanges.push_back(range);
  std::vector<std::uint32_t> addresses(record.pageCount);
  for (std::uint32_t i = 0; i < record.pageCount; i++) addresses[i] = range.memory + i * pageSize;
  record.handle = range.memory;
  if (__ke_copy_to_user(record.pages, addresses.data(), addresses.size() * sizeof addresses[0]) ||
      !store(argument, record)) {
    unlockRange(state, range.memory);
    return fail(keBadAddress);
  }
  return 0;
}

int tarnex_unlock_memory(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  FileState& state = stateOf(file);
  PageLockRecord record;
  if (!fetch(record, argument)) return fail(keBadAddress);
  FileLock guard(state);
  return unlockRange(state, record.handle);
}

// The same with the page table of a PCI Express chip, so that the pages are contiguous for the chip.
int tarnex_pcie_lock_pages(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  FileState& state = stateOf(file);
  GartPageLockRecord record;
  if (!fetch(record, argument)) return fail(keBadAddress);
  FileLock guard(state);
  if (record.command == pageUnlock) return unlockRange(state, record.handle);
  if (record.command != pageLock || record.address % pageSize || !goodRange(record.address, record.size))
    return fail(keInvalidArgument);

  LockedRange range;
  const std::uint32_t pages = (record.size + pageSize - 1) / pageSize;
  if (const int result = lockRange(state, record.address, pages, range)) return result;
  record.chipAddress = bindPagesForChip(state.device, range.memory, pages, range.slot);
  record.handle = range.memory;
  state.lockedRanges.push_back(range);
  if (!range.slot || !store(argument, record)) {
    unlockRange(state, range.memory);
    return fail(range.slot ? keBadAddress : keOutOfMemory);
  }
  return 0;
}

int tarnex_set_cap_ipc_lock(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  FileState& state = stateOf(file);
  const std::uint32_t before = state.mayLockMemory;
  if (!store(argument, before)) return fail(keBadAddress);
  state.mayLockMemory = true;
  return 0;
}

// Revokes only what was granted above, whatever the argument says.
int tarnex_restore_cap(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  std::uint32_t word;
  if (!fetch(word, argument)) return fail(keBadAddress);
  stateOf(file).mayLockMemory = false;
  return 0;
}
}
