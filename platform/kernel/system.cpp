// Services of the operating system for the module: log, version, memory, PCI and AGP.
#include "platform/kernel/system.h"

#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "kernel/kernel_device.h"
#include "platform/kernel/bus.h"
#include "platform/kernel/machine_card.h"

using namespace machine;

namespace machine {
Card card;
}

struct KePciDevice {};

namespace {

KePciDevice pciDevice;
std::uint32_t agpCommand;  // of the card

constexpr std::uint32_t agpEnabled = 1 << 8;
constexpr std::uint32_t agpRates = 7;  // AGP 2: 1x, 2x and 4x
constexpr std::uint32_t agpSidebandAndQueue = 0x1F000200;

std::atomic<std::int64_t> allocated;

}  // namespace

long machine::kernelMemoryInUse() { return allocated; }

extern "C" {

const unsigned long __ke_PAGE_SIZE = pageSize;
const char* const __ke_UTS_RELEASE = "2.6.11";
const unsigned long __ke_LINUX_VERSION_CODE = 0x2060B;
const unsigned long __ke_SMP_State = 1, __ke_HZ = 1000, __ke_MODVERSIONS_State = 0;
const int __ke_config_iommu = 0, __ke_no_iommu = 0, __ke_config_mtrr = 0;

void __ke_printk(const char* format, ...) {
  char line[512];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(line, sizeof line, format, arguments);
  va_end(arguments);
  // A program that keeps making invalid calls must not fill the disk.
  static std::atomic<std::int64_t> room{4 << 20};
  const auto length = static_cast<std::int64_t>(std::strlen(line));
  const std::int64_t left = room.fetch_sub(length);
  if (left > 0) std::fputs(left > length ? line : "The log is full.\n", stderr);
}

int __ke_error_code(int error) {
  switch (error) {
    case keBusy:
      return EBUSY;
    case keInvalidArgument:
      return EINVAL;
    case keAccessDenied:
      return EACCES;
    case keBadAddress:
      return EFAULT;
    case keOutOfMemory:
      return ENOMEM;
    case keNoDevice:
      return ENODEV;
    case kePageSizeMismatch:
      return EINVAL;
    default:
      return EIO;
  }
}

int __ke_getdevice(KernelDriverInfo*) { return 226 << 8; }
void __ke_mod_inc_use_count() {}
void __ke_mod_dec_use_count() {}

void* __ke_memset(void* to, int value, std::size_t size) { return std::memset(to, value, size); }
std::size_t __ke_strlen(const char* text) { return std::strlen(text); }
void __ke_flush_cache() { std::atomic_thread_fence(std::memory_order_seq_cst); }

KePciDevice* __ke_pci_find_device(std::uint32_t vendor, std::uint32_t device, KePciDevice* from) {
  return vendor == 0x1002 && device == card.deviceId && !from ? &pciDevice : nullptr;
}

int __ke_pci_read_config_word(KePciDevice*, int offset, std::uint16_t* out) {
  switch (offset) {
    case 0:
    case 0x2C:
      *out = 0x1002;
      break;
    case 2:
      *out = card.deviceId;
      break;
    default:
      *out = 0;
  }
  return 0;
}
int __ke_pci_enable_device(KePciDevice*) { return 0; }

int __ke_read_agp_caps_registers(KePciDevice*, AgpCapsRecord* out) {
  if (card.pciExpress) return 1;
  *out = {0x00200002, agpSidebandAndQueue | agpRates, agpCommand};
  return 0;
}

int __ke_agp_available(int) { return !card.pciExpress; }
void __ke_agp_copy_info(AgpBridgeInfo* out) {
  *out = {};
  out->versionMajor = 2;
  out->vendorId = 0x1234;
  out->deviceId = 1;
  out->mode = agpSidebandAndQueue | agpRates;
  out->apertureBase = agpBase;
  out->apertureSize = agpMegabytes;
  out->memoryAllowed = agpMegabytes * 256;
}
int __ke_agp_acquire() { return 0; }
void __ke_agp_release() {}
void __ke_agp_uninit() { agpCommand = 0; }
void __ke_agp_enable(unsigned long mode) { agpCommand = static_cast<std::uint32_t>(mode) | agpEnabled; }

int __ke_mtrr_add_wc(unsigned long, unsigned long) { return -ENODEV; }
int __ke_mtrr_del(int, unsigned long, unsigned long) { return -ENODEV; }

void drm_mem_init(KernelDevice*) { allocated = 0; }
void* drm_alloc(KernelDevice*, std::size_t size, int) {
  void* memory = std::malloc(size);
  if (memory) allocated += static_cast<std::int64_t>(size);
  return memory;
}
void drm_free(KernelDevice*, void* memory, std::size_t size, int) {
  if (!memory) return;
  allocated -= static_cast<std::int64_t>(size);
  std::free(memory);
}

int drm_order(std::size_t bytes) {
  int order = 0;
  while ((std::size_t{pageSize} << order) < bytes) order++;
  return order;
}

void* drm_alloc_pages_consistent(KernelDevice*, int order, int, std::uint64_t* bus) {
  const std::uint32_t address = allocatePages(1u << order);
  if (!address) return nullptr;
  *bus = address;
  return busMemory(address);
}
void drm_free_pages_consistent(KernelDevice*, void*, int order, int, std::uint64_t bus) {
  freePages(static_cast<std::uint32_t>(bus), 1u << order);
}
void drm_free_pages(KernelDevice*, void* pages, int order, int) { freePages(busAddress(pages), 1u << order); }
void drm_ioremapfree(KernelDevice*, void*, std::uint64_t) {}
void drm_vfree(void* address, std::uint64_t size, int) {
  freePages(busAddress(address), static_cast<std::uint32_t>((size + pageSize - 1) / pageSize));
}
}
