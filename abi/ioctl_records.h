// Records of the kernel module's ioctls.
#pragma once

#include "abi/word.h"

struct BufferRequest {
  Word handle;  // also the offset at which the buffer can be mapped
  std::uint32_t kind;
  std::int32_t size;  // negative: from the top of the pool
  std::uint32_t flags;
  std::uint32_t alignment;  // out: the chip's address of the buffer
};

struct BufferMemInfo {
  Word maxAvailableBlock_PCI;
  Word maxAvailableBlock_AGP;
  Word maxAvailableBlock_LFB;
  Word maxAvailableBlock_invisibleFB;
  Word totalSize_FB;
  Word totalSize_invisibleFB;
  Word totalPages_AGP;  // the only one in pages
  Word totalTIMMOBufferSize;
};

constexpr std::uint32_t modifyBufferTimmo = 1;
struct ModifyBufferRequest {
  Word handle;
  std::uint32_t flags;
};

// Locks pages of the caller for the chip on PCI Express devices.
enum PageLockCommand : std::uint32_t { pageLock = 5, pageUnlock = 6 };
struct GartPageLockRecord {
  Word address;
  std::uint32_t size;
  std::uint32_t command;
  Word handle;
  std::uint32_t chipAddress;
  std::uint32_t reserved[22];
};

struct TextureRegistration {
  std::uint32_t id;
  std::int32_t answer;  // positive: a client that has died; its shared objects must be deleted
};

struct PageLockRecord {
  Word handle;
  Word address;
  Word size;
  std::uint32_t pageCount;
  std::uint32_t* pages;
};

struct KernelInfoRecord {
  Word releaseLength;  // in: size of the buffer; out: length of the whole text
  char* release;
  Word versionCode;
  Word timerRate;
  Word pageSize;
  Word moduleVersioning;
  Word smp;
  Word boardCode;
};

struct VerifyAreaRequest {
  Word address;
  Word size;
  Word mode;  // 0 read, 1 write
};

struct AgpCapsRecord {
  std::uint32_t agp_capptr;
  std::uint32_t agp_status;
  std::uint32_t agp_command;
};

// Hands the ring to the kernel module.
struct CommandProcessorRecord {
  Word controlHandle;
  Word ringHandle;
  Word buffersHandle;
  std::uint32_t bufferCount;
  std::uint32_t bufferSize;
};

struct ModifyLdtRequest {
  std::int32_t function;
  void* pointer;
  Word byteCount;
  std::int32_t ret;
};

// Video memory that the X screen does not use. The visible part starts at `start`.
struct MemoryManagerRecord {
  std::uint32_t frameBufferHandle;
  std::uint32_t start;     // in the chip's address space
  std::uint32_t busStart;  // on the bus
  std::uint32_t visibleSize;
  std::uint32_t invisibleSize;
};

struct InterruptRecord {
  std::uint32_t words[2];
};

struct PcieRecord {
  Word apertureSize;
  Word handle;  // out
  Word reserved;
  Word ringBytes;
  Word tableHandle;
};

struct ModuleParameterRecord {
  char text[256];
};
