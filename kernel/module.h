// What the kernel objects offer to the rest of the module.
#pragma once

#include "kernel/kernel_device.h"

extern "C" {

extern KernelDevice tarnex_device;

// The device file. All answer 0 or a negative error.
int tarnex_init(KernelDriverInfo* info);
int tarnex_open(KeInode* inode, KeFile* file);
int tarnex_release(KeInode* inode, KeFile* file);
int tarnex_ioctl(KeInode* inode, KeFile* file, std::uint32_t command, Word argument);
void tarnex_cleanup(KernelDriverInfo* info);

// Frees a file's buffers; those that some process still maps wait on the device's dead list. For the release helper.
void tarnex_free_file_queues(KernelDevice* device, FilePrivate* file);
int tarnex_free_buffer_queue(KernelDevice* device, BufferQueue* queue);

// Counts the clients with stereo switched on. 0: the hardware refused.
int tarnex_enable_stereo_on_device(KernelDevice* device, int on);

// The ring. The caller has filled in the device's ring connection, with the ring's size and alignment as they were set
// up.
std::uint32_t* tarnex_PM4Alloc(KernelRingConnection* connection, std::uint32_t dwords);
int __tnxDRMPM4Queue(KernelRingConnection* connection, std::uint32_t* end);
int tarnex_PM4WaitForIdle(KernelRingConnection* connection);
IndirectBuffer* tarnex_DRMPoll(KernelRingConnection* connection, std::uint32_t owner);
int _lumox_WaitNotBusy(KernelDevice* device);
void _lumox_resetPM4(KernelDevice* device);
int _lumox_InitMaskRamSize(KernelDevice* device, MaskRamSize* zMask, MaskRamSize* hiZ, MaskRamSize* cMask);

// AGP memory for the module's own use.
struct KernelAgpMemory {
  AgpMemoryEntry* entry;
  std::uint32_t apertureOffset;
  std::uint32_t size;
};
int tarnex_kernel_agp_mem_alloc(KernelDevice* device, KernelAgpMemory* memory, std::uint32_t bytes, int locked);
int tarnex_kernel_agp_mem_free(KernelDevice* device, KernelAgpMemory* memory, int locked);
}
