#include "display/on_host/kernel_double.h"

#include <xf86drm.h>

#include <cerrno>
#include <cstdlib>

#include "abi/ring.h"
#include "client/entry/submission/drm_ring.h"
#include "client/entry/submission/kernel_interface.h"

KernelDouble* KernelDouble::current = nullptr;

KernelDouble::KernelDouble(Machine& machine) : machine(machine), agpMemory(32 << 20) {
  current = this;
  machine.chip->attachMemory(agpBase, agpMemory);
}
KernelDouble::~KernelDouble() {
  machine.chip->detachMemory(agpBase);
  current = nullptr;
}

Word KernelDouble::allocate(std::uint32_t kind, Word size, std::uint32_t* offset) {
  const std::uint32_t bytes = (static_cast<std::uint32_t>(size) + 4095) & ~4095u;
  const bool video = kind >= kernelVisibleVideo;
  std::uint32_t& used = video ? videoUsed : agpUsed;
  if (used + bytes > (video ? memory.visibleSize : agpMemory.size())) return 0;
  *offset = (video ? memory.start : agpBase) + used;
  used += bytes;
  buffers[++lastHandle * 4096] = {kind, *offset, bytes};
  return lastHandle * 4096;
}

void* KernelDouble::map(Word handle) {
  if (const auto found = shared.find(handle); found != shared.end()) return found->second.data();
  const auto found = buffers.find(handle);
  if (found == buffers.end()) return nullptr;
  const std::uint32_t offset = found->second.offset;
  return found->second.kind >= kernelVisibleVideo ? &machine.chipMemory[offset - 0xE0000000]
                                                  : &agpMemory[offset - agpBase];
}

namespace {

KernelDouble* kernel() { return KernelDouble::current; }
int whenOpen() { return kernel() && kernel()->open ? 0 : -ENODEV; }

struct RingHost {
  DRMConnection& connection;
  int rounds = 0;
  void flush() {}
  std::uint32_t read(std::uint32_t reg) { return Machine::now().read(reg); }
  void write(std::uint32_t reg, std::uint32_t value) { Machine::now().write(reg, value); }
  bool skipsIdle() { return connection.skipIdle; }
  bool wait() { return ++rounds < 4; }  // the chip model runs during register writes
};

template <class Result>
Result* newRecord() {
  return static_cast<Result*>(std::calloc(1, sizeof(Result)));
}

}  // namespace

extern "C" {

int drmOpen(const char*, const char*) {
  if (!kernel()) return -1;
  kernel()->open = true;
  return 1000;
}
int drmClose(int) {
  kernel()->open = false;
  return 0;
}
int drmSetBusid(int, const char*) { return 0; }
int drmCreateContext(int, drm_context_t* context) {
  *context = ++kernel()->contexts;
  return 0;
}
int drmAddMap(int, drm_handle_t, drmSize size, drmMapType type, drmMapFlags, drm_handle_t* handle) {
  *handle = static_cast<drm_handle_t>(++kernel()->lastHandle * 4096);
  if (type == DRM_SHM) kernel()->shared[*handle].resize(size / 8, ~0ull);
  return 0;
}
int drmMap(int, drm_handle_t handle, drmSize, drmAddressPtr address) {
  *address = kernel()->map(handle);
  return *address ? 0 : -EINVAL;
}
int drmUnmap(drmAddress, drmSize) { return 0; }
drmVersionPtr drmGetVersion(int) {
  auto* version = newRecord<drmVersion>();
  version->version_major = 8, version->version_minor = 13, version->version_patchlevel = kernel()->patch;
  version->name = kernel()->name.data();
  return version;
}
void drmFreeVersion(drmVersionPtr version) { std::free(version); }
unsigned long drmAgpGetMode(int) { return 0x207; }
unsigned int drmAgpVendorId(int) { return 0x8086; }
unsigned int drmAgpDeviceId(int) { return 0x2560; }
int drmAgpEnable(int, unsigned long) { return 0; }
int drmAgpRelease(int) { return 0; }
unsigned long drmAgpSize(int) { return kernel()->agpMemory.size(); }
unsigned long drmAgpBase(int) { return KernelDouble::agpBase; }

int tarnex_GetKernelInfo(int, KernelInfo** info) {
  *info = newRecord<KernelInfo>();
  (*info)->pageSize = kernel()->pageSize;
  (*info)->boardCode = kernel()->boardCode;
  return 0;
}
void tarnex_FreeKernelInfo(KernelInfo* info) { std::free(info); }
int tarnex_ModuleParm(int, const char*) { return 0; }
int tarnex_QueryHwCaps(int, HwCapsRecord* caps) {
  *caps = kernel()->caps;
  return 0;
}
int tarnex_GetLockID(int, std::uint32_t* id) {
  *id = 5;
  return 0;
}
int tarnex_LockHardware(int, std::uint32_t) { return 0; }
int tarnex_UnlockHardware(int, std::uint32_t) { return 0; }
int tarnex_InitUMM(int, MemoryManagerRecord* record) {
  kernel()->memory = *record;
  return 0;
}
int tarnex_AGPAcquire(int, std::uint32_t) { return whenOpen(); }
int tarnex_GetMemInfo(int, BufferMemInfo*) { return 0; }
int tarnex_SetBlockMode(int, std::uint32_t) { return 0; }
int tarnex_InitCP(int, CommandProcessorRecord*) { return whenOpen(); }
int tarnex_FreePCIe(int, PcieRecord*) { return 0; }
int tarnex_FlushCache(int) { return 0; }

Word tarnex_AllocMemBuffer(int, std::uint32_t kind, Word size, std::uint32_t, std::uint32_t* offset) {
  return kernel()->allocate(kind, size, offset);
}
Word tarnex_AllocMemBufferFromTop(int, std::uint32_t kind, Word size, std::uint32_t, std::uint32_t* offset) {
  return kernel()->allocate(kind, size, offset);
}
Word tarnex_AllocCache(int, std::uint32_t, Word, std::uint32_t*) { return 0; }
int tarnex_FreeBuffer(int, Word handle) { return kernel()->buffers.erase(handle) ? 0 : -EINVAL; }

int tarnex_InitDRM(const DRMConnectionParams* params, DRMConnection** out) {
  DRMConnection* connection = *out = newRecord<DRMConnection>();
  connection->fd = params->fd;
  connection->control = static_cast<RingControlBlock*>(kernel()->map(params->controlHandle));
  connection->state = &connection->control->ring;
  connection->ring = static_cast<std::uint32_t*>(kernel()->map(params->ringHandle));
  connection->ringSize = connection->state->size;
  connection->alignmentMask = connection->state->alignmentMask;
  return 0;
}
int tarnex_TermDRM(DRMConnection* connection) {
  std::free(connection);
  return 0;
}
std::uint32_t* tarnex_PM4Alloc(DRMConnection* connection, std::uint32_t dwords) {
  RingHost host{*connection};
  return ringAlloc(host, dwords);
}
int __tnxDRMPM4Queue(DRMConnection* connection, std::uint32_t* end) {
  RingHost host{*connection};
  return ringCommit(host, end);
}
int tarnex_PM4WaitForIdle(DRMConnection* connection) {
  RingHost host{*connection};
  return ringWaitIdle(host) ? 0 : -ENODEV;
}
}
