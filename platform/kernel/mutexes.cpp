// Mutex ids. A file has one from the start, which is also the id of the client.
#include <mutex>

#include "kernel/ioctl_handlers.h"
#include "platform/kernel/error_numbers.h"
#include "platform/kernel/ids.h"
#include "platform/kernel/process.h"
#include "platform/kernel/texture_clients.h"

using namespace machine;

namespace {

std::mutex lock;

Bucket<MutexEntry>& bucketOf(KernelDevice* device, std::uint32_t id) { return device->mutexes[id % 16]; }

// Removes the entries that `matches` selects and returns their number. The caller frees the IDs.
template <class Matches>
int removeMutexes(KernelDevice* device, Bucket<MutexEntry>& bucket, Matches matches) {
  int removed = 0;
  bucket.tail = nullptr;
  for (MutexEntry** link = &bucket.head; *link;) {
    MutexEntry* entry = *link;
    if (matches(*entry)) {
      *link = entry->next;
      drm_free(device, entry, sizeof *entry, keAreaMutexes);
      removed++;
    } else {
      bucket.tail = entry;
      link = &entry->next;
    }
  }
  return removed;
}

}  // namespace

void machine::releaseMutexes(KernelDevice* device, FileState& state) {
  std::lock_guard guard(lock);
  for (auto& bucket : device->mutexes)
    removeMutexes(device, bucket, [&](const MutexEntry& entry) {
      if (entry.file != &state) return false;
      if (!isDeathUnreported(entry.id)) freeId(entry.id);
      return true;
    });
}

bool machine::ownsMutex(KernelDevice* device, const FilePrivate* file, std::uint32_t id) {
  std::lock_guard guard(lock);
  for (const MutexEntry* entry = bucketOf(device, id).head; entry; entry = entry->next)
    if (entry->id == id) return entry->file == file;
  return false;
}

extern "C" {

std::uint32_t tarnex_new_mutex(KeFile* file) {
  FileState& state = stateOf(file);
  auto* entry = static_cast<MutexEntry*>(drm_alloc(state.device, sizeof(MutexEntry), keAreaMutexes));
  if (!entry) return 0;
  *entry = {newId(), &state, nullptr};
  std::lock_guard guard(lock);
  Bucket<MutexEntry>& bucket = bucketOf(state.device, entry->id);
  (bucket.tail ? bucket.tail->next : bucket.head) = entry;
  bucket.tail = entry;
  return entry->id;
}

int tarnex_alloc_mutex(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  const std::uint32_t id = tarnex_new_mutex(file);
  if (id == 0) return fail(keOutOfMemory);
  return store(argument, id) ? 0 : fail(keBadAddress);
}

int tarnex_free_mutex(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  FileState& state = stateOf(file);
  std::uint32_t id;
  if (!fetch(id, argument)) return fail(keBadAddress);
  if (id == state.mutexId) return fail(keInvalidArgument);  // the client's own id stays until it closes
  std::lock_guard guard(lock);
  const int removed = removeMutexes(state.device, bucketOf(state.device, id),
                                    [&](const MutexEntry& entry) { return entry.id == id && entry.file == &state; });
  if (!removed) return fail(keInvalidArgument);
  freeId(id);
  return 0;
}

int tarnex_get_lockid(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  return store(argument, stateOf(file).mutexId) ? 0 : fail(keBadAddress);
}
}
