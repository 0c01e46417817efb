// Buffer ioctls. A buffer belongs to the file that allocated it, and its handle is only valid there.
#include "kernel/device_life.h"
#include "kernel/ioctl_handlers.h"
#include "kernel/messages.h"
#include "kernel/module.h"
#include "kernel/tarnex_bufs/buffer_queue.h"
#include "kernel/user_record.h"

namespace {

// If out of memory, frees buffers on the dead list that are no longer mapped, and tries again.
template <class Make>
int makeWithRetry(KernelDevice* device, Make make) {
  const int error = make();
  // Other errors return at once, and so does a shortage of memory if no dead buffer could be
  // freed. The second result is final, so make must be fit to run twice.
  return error == fail(keOutOfMemory) && tarnex_free_dead_queues(device) ? make() : error;
}

// Returns the link that points to the buffer rather than the buffer, so that removal needs no
// special case for the head of the list. For an unknown handle, the link returned holds null. Both
// callers hold the file's semaphore, which keeps the link valid.
BufferQueue** findQueue(FilePrivate* caller, Word handle) {
  BufferQueue** link = &caller->queues;
  while (*link && (*link)->handle != handle) link = &(*link)->next;
  return link;
}

void add_buffer_queue(FilePrivate* caller, BufferQueue* queue) {
  KE_DEBUG("bufs 0x%08lx\n", shown(queue));
  __ke_down(caller->semaphore);
  queue->next = caller->queues;
  caller->queues = queue;
  caller->device->allocationCount++;
  __ke_up(caller->semaphore);
  KE_DEBUG("-> handle 0x%08lx (== device offset for mapping\n", queue->handle);
}

// Once the buffer is unlinked under the semaphore, no other call can find it by its handle, so the
// caller can free it without the lock. A second removal of the same handle returns null.
BufferQueue* remove_buffer_queue(FilePrivate* caller, Word handle) {
  KE_DEBUG("file 0x%08lx - buffer handle 0x%08lx\n", shown(caller), handle);
  __ke_down(caller->semaphore);
  BufferQueue** link = findQueue(caller, handle);
  BufferQueue* queue = *link;
  if (queue) {
    *link = queue->next;
    caller->device->removalCount++;
  }
  __ke_up(caller->semaphore);
  return queue;
}

void modify_buffer(KernelDevice* device, BufferQueue* queue, std::uint32_t flags) {
  KE_DEBUG("pBufs 0x%08lx flags 0x%08lx\n", shown(queue), static_cast<unsigned long>(flags));
  // The flag is only ever set, and a buffer that has it is not added to the total again. Other
  // bits of flags have no effect.
  if (!(flags & modifyBufferTimmo) || queue->flags & modifyBufferTimmo) return;
  const std::uint32_t size = queue->n_units * pageSize;
  __ke_atomic_add(static_cast<int>(size), &device->timmoTotal);
  KE_DEBUG("register as TIMMO buffer -> timmo buffer total size += %ld -> %d\n", static_cast<long>(size),
           __ke_atomic_read(&device->timmoTotal));
  queue->flags |= modifyBufferTimmo;
}

// Frees a buffer, or moves it to the device's dead list if a process still maps it.
int freeOrDefer(KernelDevice* device, BufferQueue* queue) {
  // An error means that the buffer still exists. It must already be off its file's list, because
  // the dead list reuses its next field.
  const int error = tarnex_free_buffer_queue(device, queue);
  if (!error) return 0;
  KE_DEBUG("adding buffer 0x%08lx to device's dead buffer queue list\n", shown(queue));
  __ke_down_struct_sem(device->os, keDeadQueues);
  queue->next = device->deadQueues;
  device->deadQueues = queue;
  device->deadCount++;
  __ke_up_struct_sem(device->os, keDeadQueues);
  return error;
}

// Allocates memory of kinds 0 to 3. `size` is the absolute value of request.size.
int allocMemory(FilePrivate* caller, const BufferRequest& request, std::uint64_t size, BufferQueue** out) {
  KernelDevice* device = caller->device;
  std::uint32_t kind = request.kind;
  // Only the local kind changes; the record returned to the process keeps the kind that it asked
  // for.
  if (kind == kernelGart && !device->agp.acquired) {
    KE_DEBUG("PCIE_MEM\n");
    kind = PCIE_MEM;
  }
  const std::uint32_t alignment = request.alignment ? request.alignment : pageSize;
  // A power of two shares no bit with the number below it: 0x4000 & 0x3FFF is 0, but 0x3000 &
  // 0x2FFF is 0x2000 and is refused. Zero has already been replaced by the page size.
  if (alignment & (alignment - 1)) {
    KE_DEBUG("invalid alignment override %d\n", alignment);
    return fail(keInvalidArgument);
  }
  const std::uint32_t pageAlignment = alignment > pageSize ? alignment / pageSize : 1;
  KE_DEBUG("page_alignment override %d\n", pageAlignment);

  // Captures kind by reference, so the second call below uses the pool chosen in between. The size
  // is rounded up to whole pages: one byte takes one page, and pageSize + 1 bytes take two.
  const auto create = [&] {
    return makeWithRetry(device, [&] {
      return create_buffer_queue(caller, (size + pageSize - 1) / pageSize, pageAlignment, kind, request.size < 0, out);
    });
  };
  int error = create();
  // Any error leads to the visible pool, not just a lack of memory. Each pool gets its own retry
  // after the dead list is cleared, so up to four attempts are possible.
  if (error && kind == kernelHiddenVideo) {
    KE_DEBUG("retry using LFB pool...\n");
    kind = kernelVisibleVideo;
    error = create();
  }
  if (error) {
    KE_ERROR("Failed to create buffer queue (%d)\n", error);
    return error;
  }

  BufferQueue* queue = *out;
  DeviceMap& map = queue->drmmap;
  if (map.type != mapNone) {
    map.flags = request.flags;
    KE_DEBUG("add map...\n");
    error = tarnex_addmap(device, &map);
    if (error) {
      KE_ERROR("Unable to add buffer mapping, buffer type: %d\n", queue->kind);
      // The buffer is on no list yet, so it is freed directly. The caller's pointer still holds
      // its old address and must not be used after an error.
      tarnex_free_buffer_queue(device, queue);
      return error;
    }
    queue->mapped = 1;
  }
  KE_DEBUG("buffer mapping: type %d offset 0x%08lx handle 0x%08lx\n", map.type, map.offset, shown(map.address));
  return 0;
}

}  // namespace

int tarnex_alloc_bufs(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  KE_ENTER();
  FilePrivate* caller = __ke_get_file_priv(file);
  KernelDevice* device = caller->device;
  BufferRequest request;
  if (!fetch(request, argument)) return fail(keBadAddress);
  // Only the X server may allocate from the top of a pool (negative size) or set the flags of the map.
  if (!request.size || ((request.size < 0 || request.flags) && !__ke_capable(0))) return fail(keInvalidArgument);
  // The kinds are ordered: those below kernelZMask are memory counted in bytes, and those from
  // there to kernelCMask are mask memories counted in blocks.
  if (request.kind > kernelCMask) {
    KE_ERROR("Invalid buffer type!\n");
    return fail(keInvalidArgument);
  }
  // Widened before the negation, as the positive value of -2147483648 does not fit in 32 bits.
  const std::int64_t size = request.size < 0 ? -std::int64_t{request.size} : request.size;

  BufferQueue* queue = nullptr;
  int error;
  if (request.kind >= kernelZMask) {
    KE_DEBUG("allocate on chip cache ram of type %d - %d blocks\n", request.kind, static_cast<int>(size));
    error =
        makeWithRetry(device, [&] { return alloc_cache_ram(caller, size, request.kind, request.size < 0, &queue); });
    if (error) KE_DEBUG("Failed to allocate mask ram (%d)\n", error);
  } else {
    error = allocMemory(caller, request, size, &queue);
  }
  if (error) return error;

  KE_DEBUG("new buffer queue 0x%08lx\n", shown(queue));
  // The request record doubles as the reply: the alignment field now carries the buffer's offset
  // for the chip.
  request.alignment = queue->hw_offset;
  request.handle = queue->handle;
  request.size = static_cast<std::int32_t>(request.kind >= kernelZMask ? queue->n_units : queue->drmmap.size);
  // Comes before the buffer joins the file's list, so a bad address can be undone by freeing the
  // buffer, with nothing to unlink.
  if (!store(request, argument)) {
    tarnex_free_buffer_queue(device, queue);
    return fail(keBadAddress);
  }
  add_buffer_queue(caller, queue);
  return 0;
}

int tarnex_free_bufs(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  KE_ENTER();
  FilePrivate* caller = __ke_get_file_priv(file);
  BufferRequest request;
  if (!fetch(request, argument)) return fail(keBadAddress);
  BufferQueue* queue = remove_buffer_queue(caller, request.handle);
  if (queue) return freeOrDefer(caller->device, queue);
  KE_ERROR("unknown memory buffer handle 0x%08lx\n", request.handle);
  return fail(keInvalidArgument);
}

int tarnex_modify_buf(KeInode*, KeFile* file, std::uint32_t, Word argument) {
  FilePrivate* caller = __ke_get_file_priv(file);
  ModifyBufferRequest request;
  if (!fetch(request, argument)) return fail(keBadAddress);
  KE_DEBUG("handle 0x%08lx flags 0x%08x\n", request.handle, request.flags);
  // Held over both the search and the change, so that a free on the same file cannot remove the
  // buffer in between. After the release, the pointer is only compared with null.
  __ke_down(caller->semaphore);
  BufferQueue* queue = *findQueue(caller, request.handle);
  if (queue) {
    KE_DEBUG("found buffer pBuf=0x%08lx\n", shown(queue));
    modify_buffer(caller->device, queue, request.flags);
  }
  __ke_up(caller->semaphore);
  if (queue) return 0;
  KE_ERROR("invalid buffer handle 0x%08lx\n", request.handle);
  return fail(keInvalidArgument);
}

void tarnex_free_file_queues(KernelDevice* device, FilePrivate* file) {
  // Takes the whole list in one step, then frees without the semaphore.
  __ke_down(file->semaphore);
  BufferQueue* queues = file->queues;
  file->queues = nullptr;
  __ke_up(file->semaphore);
  for (BufferQueue* next; queues; queues = next) {
    // Read first, because freeOrDefer either frees the buffer or links it into the dead list,
    // which overwrites next.
    next = queues->next;
    freeOrDefer(device, queues);
  }
}
