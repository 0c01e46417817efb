// External functions that the kernel objects call: the module's OS layer (__ke_*) and the rest of the module. Results
// are 0 or a negative OS error number unless a line says otherwise.
#pragma once

#include "abi/drm_core_records.h"
#include "abi/ioctl_records.h"
#include "abi/word.h"

struct AgpBridgeInfo;
struct ApertureManager;
struct ApertureSlot;
struct DeviceMap;
struct FilePrivate;
struct KernelDevice;
struct KernelDriverInfo;
struct PcieMemoryEntry;

// Opaque objects of the OS.
struct KeInode;
struct KeFile;
struct KePciDevice;
struct KeSemaphore;
struct KeWaitQueue;

struct KeAtomic {
  volatile std::int32_t value;
};

// Arguments of __ke_error_code, which returns the OS's error numbers.
enum KeError : int {
  keBusy = 0,
  keInvalidArgument = 1,
  keAccessDenied = 2,
  keBadAddress = 3,
  keOutOfMemory = 6,
  keNoDevice = 8,
  kePageSizeMismatch = 11,
};

// Spin locks of the device. Code may sleep while it holds the first one.
enum KeSpinLock : int { keLockOpenCount = 0, keLockContexts = 4 };
// Semaphores of the device.
enum KeDeviceSemaphore : int { kePools = 0, keDeadQueues = 1 };

// Purpose of an allocation.
enum KeArea : int {
  keAreaStrings = 2,
  keAreaMagic = 3,
  keAreaMaps = 4,
  keAreaVma = 5,
  keAreaBufferQueues = 6,
  keAreaContextTable = 8,
  keAreaContexts = 9,
  keAreaAgp = 12,
  keAreaPages = 16,
  keAreaMutexes = 18,
  keAreaPcie = 22,
};

constexpr std::uint32_t keFillNewPages = 1 << 16;  // bit of __ke_debuglevel; its low half is the message level
constexpr Word keAnywhere = ~Word{0};              // offset for tarnex_bind_agp and tarnex_bind_pcie

extern "C" {

// Messages, errors, the calling process.
extern std::uint32_t __ke_debuglevel;
void __ke_printk(const char* format, ...) __attribute__((format(printf, 1, 2)));
int __ke_error_code(int error);  // positive
int __ke_getpid();
int __ke_getdevice(KernelDriverInfo* os);
int __ke_capable(int capability);  // __ke_capable(0): non-zero for an administrator
int __ke_copy_from_user(void* to, const void* from, std::size_t size);  // non-zero: bad address
int __ke_copy_to_user(void* to, const void* from, std::size_t size);
int __ke_verify_read_access(const void* address, std::size_t size);
int __ke_verify_write_access(void* address, std::size_t size);
int __ke_sys_modify_ldt(int function, void* pointer, unsigned long byteCount);
FilePrivate* __ke_get_file_priv(KeFile* file);

// The module and the system that it runs on.
extern const unsigned long __ke_PAGE_SIZE;
extern const char* const __ke_UTS_RELEASE;
extern const unsigned long __ke_LINUX_VERSION_CODE, __ke_SMP_State, __ke_HZ, __ke_MODVERSIONS_State;
void __ke_mod_inc_use_count();
void __ke_mod_dec_use_count();
char* __ke_module_parm();

// Locks.
void __ke_spin_lock(KernelDriverInfo* os, int lock);
void __ke_spin_unlock(KernelDriverInfo* os, int lock);
void __ke_lock_kernel();
void __ke_unlock_kernel();
void __ke_down(KeSemaphore* semaphore);
void __ke_up(KeSemaphore* semaphore);
void __ke_down_struct_sem(KernelDriverInfo* os, int semaphore);
void __ke_up_struct_sem(KernelDriverInfo* os, int semaphore);
int __ke_atomic_read(KeAtomic* atomic);
void __ke_atomic_set(KeAtomic* atomic, int value);
void __ke_atomic_inc(KeAtomic* atomic);
void __ke_atomic_dec(KeAtomic* atomic);
void __ke_atomic_add(int value, KeAtomic* atomic);
void __ke_atomic_sub(int value, KeAtomic* atomic);
KeWaitQueue* __ke_alloc_wait_queue_head_struct();  // null: out of memory
void __ke_free_wait_queue_head_struct(KeWaitQueue* queue);
void __ke_wake_up_interruptible(KeWaitQueue* queue);

// Memory.
void* __ke_memset(void* to, int value, std::size_t size);
std::size_t __ke_strlen(const char* text);
void __ke_flush_cache();  // drains the CPU's write buffers before the chip is notified of new data

// The graphics card, the AGP bridge and the CPU's memory type range registers.
KePciDevice* __ke_pci_find_device(std::uint32_t vendor, std::uint32_t device, KePciDevice* from);  // or null
int __ke_pci_read_config_word(KePciDevice* device, int offset, std::uint16_t* out);
int __ke_pci_enable_device(KePciDevice* device);
int __ke_read_agp_caps_registers(KePciDevice* device, AgpCapsRecord* out);  // non-zero on failure
extern const int __ke_config_iommu, __ke_no_iommu, __ke_config_mtrr;
int __ke_agp_available(int useInternal);  // non-zero if there is a bridge
void __ke_agp_copy_info(AgpBridgeInfo* out);
int __ke_agp_acquire();
void __ke_agp_release();
void __ke_agp_uninit();
void __ke_agp_enable(unsigned long mode);
Word __ke_agp_memory_handle(void* memory);
int __ke_mtrr_add_wc(unsigned long base, unsigned long size);  // returns a handle; negative: failed
int __ke_mtrr_del(int handle, unsigned long base, unsigned long size);

// The rest of the module. drm_alloc returns null if out of memory, and does not clear the memory; drm_alloc_agp and
// tarnex_pcie_alloc do, as processes can map theirs.
void drm_mem_init(KernelDevice* device);
void drm_parse_options(const char* options);
void* drm_alloc(KernelDevice* device, std::size_t size, int area);
void drm_free(KernelDevice* device, void* memory, std::size_t size, int area);
int drm_order(std::size_t bytes);  // log2 of the number of pages, rounded up
void* drm_alloc_pages_consistent(KernelDevice* device, int order, int area, std::uint64_t* busAddress);
void drm_free_pages_consistent(KernelDevice* device, void* pages, int order, int area, std::uint64_t busAddress);
void drm_free_pages(KernelDevice* device, void* pages, int order, int area);
void* drm_alloc_agp(KernelDevice* device, int pages, std::uint32_t type);
void drm_free_agp(KernelDevice* device, void* memory, int pages);
void drm_ioremapfree(KernelDevice* device, void* address, std::uint64_t size);
void drm_vfree(void* address, std::uint64_t size, int locked);

// Aperture managers allocate ranges of elements: pages of memory, or blocks of the mask memories on the chip. The
// offset of tarnex_aperture_alloc_offset counts elements too.
ApertureManager* tarnex_init_aperture(KernelDevice* device, std::uint32_t elements);
void tarnex_term_aperture(KernelDevice* device, ApertureManager* aperture);
ApertureSlot* tarnex_aperture_alloc(KernelDevice* device, ApertureManager* aperture, std::uint32_t count, int fromTop);
ApertureSlot* tarnex_aperture_alloc_offset(KernelDevice* device, ApertureManager* aperture, std::uint32_t count,
                                           std::uint32_t offset);
ApertureSlot* tarnex_aperture_alloc_from_end(KernelDevice* device, ApertureManager* aperture, std::uint32_t count);
void tarnex_aperture_free(KernelDevice* device, ApertureManager* aperture, ApertureSlot* slot);
std::uint32_t tarnex_aperture_size(KernelDevice* device, ApertureManager* aperture);
std::uint32_t tarnex_aperture_free_size(KernelDevice* device, ApertureManager* aperture);
std::uint32_t tarnex_aperture_maxfree_size(KernelDevice* device, ApertureManager* aperture);

// Maps: device memory that processes can mmap. The record is linked into the device's list, but owned by the caller.
int tarnex_addmap(KernelDevice* device, DeviceMap* map);
int tarnex_rmmap(KernelDevice* device, std::uint64_t offset);  // 0 while a process still maps it

// Memory that the chip reads through a page table. `address` of a bound slot is the memory's address for the chip and
// for maps.
ApertureSlot* tarnex_bind_agp(KernelDevice* device, void* memory, Word offset, int fromTop);  // or null
int tarnex_unbind_agp(KernelDevice* device, ApertureSlot* slot);
PcieMemoryEntry* tarnex_pcie_alloc(KernelDevice* device, std::size_t bytes, std::uint32_t type, int* error, int locked);
// The caller stores the slot in the entry, and frees both.
ApertureSlot* tarnex_bind_pcie(KernelDevice* device, PcieMemoryEntry* memory, Word offset, int fromTop);
void tarnex_pcie_free(KernelDevice* device, PcieMemoryEntry* memory, int locked);  // unbinds and frees the pages
int tarnex_pcie_lock_pages(KeInode* inode, KeFile* file, std::uint32_t command, Word argument);

// Files. The open helper creates the FilePrivate; the release helper frees everything that the file owns.
int tarnex_open_helper(KeInode* inode, KeFile* file, KernelDevice* device);
int tarnex_release_helper(KeInode* inode, KeFile* file);
std::uint32_t tarnex_new_mutex(KeFile* file);  // 0: out of memory
void tarnex_remove_all_drawables(KernelDevice* device);
void tarnex_unregister_all_textures(KernelDevice* device);
void _lumox_close_irq(KernelDevice* device);

extern std::uint32_t tarnex_SuperFlags;
extern void* tarnex_proc_list;
}

constexpr std::uint32_t superFlagsNoHardwareStereo = 4;
