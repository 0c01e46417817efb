// Open device files. However a program ends, its file is closed here, and everything that it held is released.
#include "platform/kernel/files.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <new>
#include <utility>

#include "abi/memory_kinds.h"
#include "abi/sarea.h"
#include "kernel/module.h"
#include "platform/kernel/bus.h"
#include "platform/kernel/command_ring.h"
#include "platform/kernel/error_numbers.h"
#include "platform/kernel/hardware_lock.h"
#include "platform/kernel/ids.h"
#include "platform/kernel/maps.h"
#include "platform/kernel/page_locks.h"
#include "platform/kernel/process.h"
#include "platform/kernel/semaphore.h"
#include "platform/kernel/texture_clients.h"

using namespace machine;

namespace {

std::mutex lock;
std::vector<FileState*> files;

std::atomic_ref<std::uint32_t> drawableLock(KernelDevice* device) {
  return std::atomic_ref<std::uint32_t>(
      reinterpret_cast<Sarea*>(const_cast<std::uint32_t*>(device->hardwareLock))->drawableLock);
}

void releaseDrawableLock(KernelDevice* device, std::uint32_t client) {
  if (device->hardwareLock) drawableLock(device).compare_exchange_strong(client, 0);
}

// Clears the video memory of a client that closes its file: the next program could read its images and data there.
// System pages are cleared on allocation. Video memory that a running program frees and allocates again is not cleared,
// which would take too long.
void clearVideoMemoryOf(const FileState& state) {
  for (const BufferQueue* queue = state.queues; queue; queue = queue->next)
    if (queue->kind == kernelVisibleVideo || queue->kind == kernelHiddenVideo)
      std::memset(busMemory(static_cast<std::uint32_t>(queue->drmmap.offset)), 0, queue->drmmap.size);
}

}  // namespace

void machine::forEachFile(void (*visit)(FileState&)) {
  std::lock_guard guard(lock);
  for (FileState* file : files) visit(*file);
}

void machine::watchDrawableLock() {
  static std::uint32_t lastHolder;
  std::lock_guard guard(lock);
  KernelDevice* device = files.empty() ? nullptr : files[0]->device;
  const std::uint32_t holder = device && device->hardwareLock ? drawableLock(device).load() : 0;
  if (std::exchange(lastHolder, holder) != holder) return;
  for (const FileState* file : files)
    if (holder && file->mutexId == holder && stateOfProcess(file->process) != ProcessState::runs)
      releaseDrawableLock(device, holder);
}

extern "C" {

FilePrivate* __ke_get_file_priv(KeFile* file) { return file->state; }

int tarnex_open_helper(KeInode*, KeFile* file, KernelDevice* device) {
  auto* state = new (std::nothrow) FileState{};
  if (!state) return fail(keOutOfMemory);
  state->device = device;
  state->process = callingProcess.process;
  state->semaphore = newSemaphore();
  file->state = state;
  updateAuthentication(*state);
  std::lock_guard guard(lock);
  files.push_back(state);
  return 0;
}

int tarnex_release_helper(KeInode*, KeFile* file) {
  FileState& state = stateOf(file);
  KernelDevice* device = state.device;
  // The order matters: no memory that the chip still reads or writes may go to another client.
  releaseLockOfFile(device, file);
  waitForSubmissions(device);
  releaseDrawableLock(device, state.mutexId);
  releaseIndirectBuffers(device, state.mutexId);
  closeMappings(file);
  clearVideoMemoryOf(state);
  tarnex_free_file_queues(device, &state);
  releaseLockedPages(device, state);
  releaseCommandProcessor(device, file);
  if (state.stereo) tarnex_enable_stereo_on_device(device, 0);
  releaseContexts(device, file);
  releaseTextureClients(file);
  releaseMutexes(device, state);
  releaseMagic(device, state);
  {
    std::lock_guard guard(lock);
    files.erase(std::find(files.begin(), files.end(), &state));
  }
  deleteSemaphore(state.semaphore);
  file->state = nullptr;
  delete &state;
  return 0;
}
}
