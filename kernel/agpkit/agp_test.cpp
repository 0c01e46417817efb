#include <gtest/gtest.h>

#include <cerrno>

#include "abi/memory_kinds.h"
#include "kernel/fake_system.h"

namespace {

struct Agp : testing::Test {
  FakeSystem system;
  KeFile file{};

  void SetUp() override {
    ASSERT_EQ(tarnex_init(&system.info), 0);
    ASSERT_EQ(system.open(file), 0);
    system.administrator = true;
  }
  void TearDown() override {
    EXPECT_EQ(system.close(file), 0);
    EXPECT_TRUE(system.live.empty());
    EXPECT_EQ(system.bridge, 0);
    EXPECT_EQ(system.mtrrs, 0);
  }
  std::uint32_t freePages() { return tarnex_aperture_free_size(&tarnex_device, tarnex_device.agp.aperture); }
};

TEST_F(Agp, FailedAcquisitionReleasesTheBridge) {
  for (std::uint32_t slot : {0x32, 0x33, 0x34, 0x35, 0x36, 0x37, 0x52})
    EXPECT_EQ(system.call(file, slot, DrmAgpInfoRecord{}), -ENODEV);
  for (int slots = 0; slots < 2; slots++) {
    system.slots = slots;
    EXPECT_EQ(system.call(file, 0x30, 0u), -ENOMEM);
    EXPECT_EQ(system.bridge, 0);
    EXPECT_EQ(system.mtrrs, 0);
    EXPECT_EQ(tarnex_device.agp.aperture, nullptr);
  }
  system.slots = INT_MAX;
  system.mtrr = -5;
  EXPECT_EQ(system.call(file, 0x63, 1u), -5);
  EXPECT_EQ(system.bridge, 0);
  system.mtrr = 3;
  for (int i = 0; i < 2; i++) EXPECT_EQ(system.call(file, 0x63, 1u), 0);
  EXPECT_EQ(system.bridge, 1);
  EXPECT_EQ(freePages(), 64 * 256 - 1 - 2048u);
}

TEST_F(Agp, AllocatesAndBindsMemoryByHandle) {
  ASSERT_EQ(system.call(file, 0x30, 0u), 0);
  EXPECT_EQ(system.call(file, 0x52, AgpCapsRecord{}), -ENODEV);  // not enabled yet
  EXPECT_EQ(system.call(file, 0x32, DrmAgpModeRecord{0x104}), 0);
  EXPECT_EQ(system.call(file, 0x52, AgpCapsRecord{}), 0);
  DrmAgpInfoRecord info;
  EXPECT_EQ(system.call(file, 0x33, info), 0);
  EXPECT_EQ(info.apertureSize, 64u << 20);
  EXPECT_EQ(info.memoryAllowed, Word{0x100000} * 4096);  // does not fit into 32 bits

  const std::uint32_t free = freePages();
  DrmAgpBufferRecord buffer{8192};
  ASSERT_EQ(system.call(file, 0x34, buffer), 0);
  EXPECT_EQ(system.call(file, 0x37, DrmAgpBindingRecord{buffer.handle}), -EINVAL);
  EXPECT_EQ(system.call(file, 0x36, DrmAgpBindingRecord{buffer.handle, 4097}), -EINVAL);
  EXPECT_EQ(system.call(file, 0x36, DrmAgpBindingRecord{buffer.handle, 0}), -ENOMEM);  // reserved
  EXPECT_EQ(system.call(file, 0x36, DrmAgpBindingRecord{buffer.handle, 4096}), 0);
  EXPECT_EQ(system.call(file, 0x36, DrmAgpBindingRecord{buffer.handle, 8192}), -EINVAL);
  EXPECT_EQ(freePages(), free - 2);
  EXPECT_EQ(system.call(file, 0x35, buffer), 0);
  EXPECT_EQ(freePages(), free);
  EXPECT_EQ(system.call(file, 0x35, buffer), -EINVAL);
  for (Word size : {Word{0}, ~Word{0}}) EXPECT_EQ(system.call(file, 0x34, DrmAgpBufferRecord{size}), -ENOMEM);
}

TEST_F(Agp, MemoryOfABufferCannotBeFreedByHandle) {
  ASSERT_EQ(system.call(file, 0x30, 0u), 0);
  BufferRequest request{0, kernelGart, 4096};
  ASSERT_EQ(system.call(file, 0x40, request), 0);
  EXPECT_EQ(request.alignment, 0xE0001000u);
  const Word handle = tarnex_device.agp.memory->handle;
  EXPECT_EQ(system.call(file, 0x35, DrmAgpBufferRecord{0, handle}), -EINVAL);
  EXPECT_EQ(system.call(file, 0x37, DrmAgpBindingRecord{handle}), -EINVAL);
}

TEST_F(Agp, KernelMemory) {
  ASSERT_EQ(system.call(file, 0x30, 0u), 0);
  KernelAgpMemory memory{};
  EXPECT_EQ(tarnex_kernel_agp_mem_alloc(&tarnex_device, &memory, 5000, 0), 0);
  EXPECT_EQ(memory.apertureOffset, 0xE0001000u);
  for (int i = 0; i < 2; i++) EXPECT_EQ(tarnex_kernel_agp_mem_free(&tarnex_device, &memory, 0), 0);
  EXPECT_EQ(tarnex_device.agp.memory, nullptr);
}

TEST_F(Agp, PageLocksNeedPciExpress) {
  EXPECT_EQ(system.call(file, 0x45, GartPageLockRecord{}), -ENOMEM);
  system.makePcie(16);
  EXPECT_EQ(system.call(file, 0x45, GartPageLockRecord{}), 0);
}

}  // namespace
