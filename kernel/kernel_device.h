// Records that the kernel objects share with the rest of the module: the device, its open files and what they own.
#pragma once

#include "abi/drm_connection.h"
#include "abi/hw_caps.h"
#include "kernel/os_layer.h"

// The rest of the module passes this to tarnex_init, which fills in all fields except the tag.
struct KernelDriverInfo {
  std::uint64_t interfaceTag;
  KernelDevice* device;
  void* procList;
  const char* name;
  std::int32_t major, minor, patch;
  const char* date;
};
constexpr std::uint64_t kernelInterfaceTag = 0x10020000;

// An allocated range of an aperture, in elements.
struct ApertureSlot {
  std::uint32_t first;
  std::uint32_t count;
  Word address;  // bus address of bound memory
};

enum MapType : std::int32_t {
  mapNone = -1,
  _DRM_FRAME_BUFFER = 0,
  _DRM_REGISTERS = 1,
  _DRM_SHM = 2,
  _TARNEX_AGP = 3,
  _TARNEX_PCIE = 4,
  _TARNEX_CTX = 10,
  _TARNEX_PCIBUF = 11,
  _TARNEX_AGPBUF = 12,
  _TARNEX_LFBBUF = 13,
};

// `offset` is the one for mmap: a multiple of the page size below 2^32, unique on the device.
struct DeviceMap {
  std::uint64_t offset;
  std::uint64_t size;
  std::int32_t type;
  std::uint32_t flags;
  void* address;      // kernel address
  std::int32_t mtrr;  // negative: none
  KeAtomic mapCount;
  DeviceMap* next;
};

struct AgpBridgeInfo {
  std::uint16_t versionMajor, versionMinor, vendorId, deviceId;
  std::uint64_t mode;
  std::uint64_t apertureBase;
  std::uint64_t apertureSize;   // megabytes
  std::uint32_t memoryAllowed;  // in pages, like memoryUsed
  std::uint32_t memoryUsed;
};

struct AgpMemoryEntry {
  Word handle;
  void* memory;
  ApertureSlot* slot;  // null while unbound
  std::int32_t pages;
  std::uint32_t requested;  // 1: allocated by an AGP ioctl and known by its handle; 0: memory of a buffer
  AgpMemoryEntry *previous, *next;
};

struct AgpDeviceState {
  std::uint32_t acquired;
  AgpBridgeInfo bridge;
  AgpMemoryEntry* memory;
  std::uint32_t enabled;
  std::int32_t agp_mtrr;      // -1: none
  ApertureManager* aperture;  // one element per page
  ApertureSlot* reservedSlot;
  ApertureSlot* blitSlot;
};

struct PcieGartState {
  ApertureManager* aperture;
  std::uint32_t device_base;  // chip address of the aperture's first page
};

struct PcieMemoryEntry {
  void* memory;
  std::int32_t pages;
  ApertureSlot* slot;
};

struct MaskRamSize {
  std::uint32_t sizeInBlocks;
  std::uint32_t blockAlignment;
};

enum BufferQueueKind : std::uint32_t { PCIE_MEM = 7 };  // other values: KernelMemoryKind

// A buffer that a file has allocated.
struct BufferQueue {
  std::uint32_t kind;
  std::uint32_t flags;  // modifyBufferTimmo
  union {
    void* pages;
    AgpMemoryEntry* agp;
    PcieMemoryEntry* pcie;
    ApertureSlot* slot;
  };
  std::uint32_t n_units;
  DeviceMap drmmap;
  std::uint32_t hw_offset;
  std::uint64_t busAddress;  // of the pages as allocated; drmmap and hw_offset are aligned
  Word handle;
  std::uint32_t mapped;
  BufferQueue* next;
};

struct MagicEntry {
  std::uint32_t magic;
  FilePrivate* file;
  MagicEntry* next;
};

struct MutexEntry {
  std::uint32_t id;
  FilePrivate* file;
  MutexEntry* next;
};

template <class Entry>
struct Bucket {
  Entry *head, *tail;
};

struct VmaEntry {
  std::int32_t pid;
  VmaEntry* next;
};

struct ContextSlot {
  std::int32_t usageCount;
  std::int32_t order;
  void* pages;  // null: the slot is free
};

// The kernel module's connection to the ring, filled in when the command processor is set up.
struct KernelRingConnection : DRMConnection {
  KernelDevice* device;
};

struct KernelDevice {
  KernelDriverInfo* os;
  KePciDevice* pciDevice;
  HwCapsRecord caps;
  std::uint32_t maskram_type;

  char* unique;
  std::uint64_t uniqueLength;
  char* deviceName;

  std::uint32_t busy;  // set by the rest of the module: the device must not be taken down
  std::int32_t openCount;
  KeAtomic ioctlsInFlight;
  KeAtomic counter1;
  KeAtomic opens, closes, ioctls;
  KeAtomic counters[3];

  volatile std::uint32_t* hardwareLock;
  Word lockHolder[2];
  KeWaitQueue* lockQueue;

  Bucket<MutexEntry> mutexes[16];
  std::uint64_t afterMutexes;
  KeAtomic ready;
  Bucket<MagicEntry> magics[16];

  DeviceMap* maps;
  std::int32_t mapCount;
  VmaEntry* vmas;

  KeAtomic contextCounter;  // slots of `contexts` up to the last one in use
  std::int32_t contextTableSize;
  ContextSlot* contexts;

  volatile std::uint32_t* registers;  // null until the register map is added

  AgpDeviceState agp;
  AgpCapsRecord agpCaps;

  BufferQueue* deadQueues;  // freed by their file, but still mapped by a process
  std::uint64_t deadCount, takedownFreedCount, allocationCount, removalCount;

  std::uint32_t cpInitialised;
  KernelRingConnection ring;

  std::uint32_t ummInitialised;
  ApertureManager* ummAperture;
  ApertureManager* invisibleAperture;
  std::uint64_t visibleBase;  // map offset of the aperture's first page
  std::uint64_t invisibleBase;
  MaskRamSize zMaskSize;
  ApertureManager* zMaskAperture;
  MaskRamSize hiZSize;
  ApertureManager* hiZAperture;
  MaskRamSize cMaskSize;
  ApertureManager* cMaskAperture;
  std::uint64_t fbChipBase;
  std::uint64_t fbBusBase;

  std::uint32_t blockMode;
  void* irqInstalled;
  KeWaitQueue* irqQueue;
  KeAtomic timmoTotal;  // bytes
  std::int64_t stereoCount;
  PcieGartState* pcie;  // null on AGP devices
};

// One open file. The rest of the module allocates it and may append fields of its own.
struct FilePrivate {
  std::uint32_t authenticated;
  std::uint32_t mutexId;
  std::uint64_t ioctlCount;
  KernelDevice* device;
  KeSemaphore* semaphore;  // guards the members below
  BufferQueue* queues;
  std::uint32_t stereo;
};
