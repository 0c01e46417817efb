// Authentication: a client passes its magic number to the X server, which authenticates the client here.
#include <cstring>
#include <mutex>

#include "kernel/ioctl_handlers.h"
#include "platform/kernel/error_numbers.h"
#include "platform/kernel/files.h"
#include "platform/kernel/process.h"

using namespace machine;

namespace {

std::mutex lock;
std::uint32_t lastMagic;
bool switchedOff;

Bucket<MagicEntry>& bucketOf(KernelDevice* device, std::uint32_t magic) { return device->magics[magic % 16]; }

MagicEntry* findMagic(KernelDevice* device, std::uint32_t magic) {
  for (MagicEntry* entry = bucketOf(device, magic).head; entry; entry = entry->next)
    if (entry->magic == magic) return entry;
  return nullptr;
}

void updateRight(FileState& state) { state.authenticated = state.proven || switchedOff; }

}  // namespace

void machine::updateAuthentication(FileState& state) {
  std::lock_guard guard(lock);
  updateRight(state);
}

void machine::releaseMagic(KernelDevice* device, FileState& state) {
  std::lock_guard guard(lock);
  if (!state.magic) return;
  Bucket<MagicEntry>& bucket = bucketOf(device, state.magic);
  bucket.tail = nullptr;
  for (MagicEntry** link = &bucket.head; *link;) {
    MagicEntry* entry = *link;
    if (entry->file == &state) {
      *link = entry->next;
      drm_free(device, entry, sizeof *entry, keAreaMagic);
    } else {
      bucket.tail = entry;
      link = &entry->next;
    }
  }
}

extern "C" {

int drm_getmagic(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  FileState& state = stateOf(file);
  std::lock_guard guard(lock);
  if (!state.magic) {
    auto* entry = static_cast<MagicEntry*>(drm_alloc(state.device, sizeof(MagicEntry), keAreaMagic));
    if (!entry) return fail(keOutOfMemory);
    do {
      state.magic = ++lastMagic;
    } while (!state.magic || findMagic(state.device, state.magic));
    *entry = {state.magic, &state, nullptr};
    Bucket<MagicEntry>& bucket = bucketOf(state.device, state.magic);
    (bucket.tail ? bucket.tail->next : bucket.head) = entry;
    bucket.tail = entry;
  }
  return store(argument, state.magic) ? 0 : fail(keBadAddress);
}

int drm_authmagic(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  std::uint32_t magic;
  if (!fetch(magic, argument)) return fail(keBadAddress);
  std::lock_guard guard(lock);
  const MagicEntry* entry = findMagic(stateOf(file).device, magic);
  if (!entry) return fail(keInvalidArgument);
  FileState& client = static_cast<FileState&>(*entry->file);
  client.proven = true;
  updateRight(client);
  return 0;
}

int drm_checkmagic(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  std::uint32_t magic;
  if (!fetch(magic, argument)) return fail(keBadAddress);
  std::lock_guard guard(lock);
  return findMagic(stateOf(file).device, magic) ? 0 : fail(keInvalidArgument);
}

int tarnex_enable_auth(KeInode*, KeFile*, std::uint32_t, Word argument) {
  std::uint32_t on;
  if (!fetch(on, argument)) return fail(keBadAddress);
  {
    std::lock_guard guard(lock);
    switchedOff = on == 0;
  }
  forEachFile([](FileState& state) { updateAuthentication(state); });
  return 0;
}

// The device's name on the bus, as the X server announces it to its clients.
int drm_getunique(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  const KernelDevice* device = stateOf(file).device;
  DrmUniqueRecord record;
  if (!fetch(record, argument)) return fail(keBadAddress);
  std::lock_guard guard(lock);
  if (device->unique && record.length >= device->uniqueLength &&
      __ke_copy_to_user(record.text, device->unique, device->uniqueLength))
    return fail(keBadAddress);
  record.length = device->uniqueLength;
  return store(argument, record) ? 0 : fail(keBadAddress);
}

int drm_setunique(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  KernelDevice* device = stateOf(file).device;
  DrmUniqueRecord record;
  if (!fetch(record, argument)) return fail(keBadAddress);
  constexpr Word longest = 1024;
  if (record.length == 0 || record.length > longest) return fail(keInvalidArgument);
  auto* text = static_cast<char*>(drm_alloc(device, record.length + 1, keAreaStrings));
  if (!text) return fail(keOutOfMemory);
  int result = 0;
  if (__ke_copy_from_user(text, record.text, record.length)) result = fail(keBadAddress);
  text[record.length] = 0;
  std::lock_guard guard(lock);
  if (result == 0 && device->unique) {
    const bool same = device->uniqueLength == record.length && !std::memcmp(text, device->unique, record.length);
    if (!same) result = fail(keBusy);
  } else if (result == 0) {
    device->unique = text;
    device->uniqueLength = record.length;
    return 0;
  }
  drm_free(device, text, record.length + 1, keAreaStrings);
  return result;
}
}
