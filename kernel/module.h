// Interface of the kernel objects to the rest of the module.
#pragma once

#include "kernel/kernel_device.h"

extern "C" {

extern KernelDevice tarnex_device;

// Operations of the device file. Results are 0 or a negative error.
int tarnex_init(KernelDriverInfo* info);
int tarnex_open(KeInode* inode, KeFile* file);
int tarnex_release(KeInode* inode, KeFile* file);
int tarnex_ioctl(KeInode* inode, KeFile* file, std::uint32_t command, Word argument);
void tarnex_cleanup(KernelDriverInfo* info);

// Frees a file's buffers; those that a process still maps go to the device's dead list. Called by the release helper.
void tarnex_free_file_queues(KernelDevice* device, FilePrivate* file);
int tarnex_free_buffer_queue(KernelDevice* device, BufferQueue* queue);

// Counts the clients that have enabled stereo. 0: the board has no stereo output.
int tarnex_enable_stereo_on_device(KernelDevice* device, int on);

// Command ring. The caller must have filled in the device's ring connection, including the ring's size and alignment.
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
