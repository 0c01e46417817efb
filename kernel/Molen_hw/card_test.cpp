#include "kernel/card.h"

#include <gtest/gtest.h>

#include "abi/ring.h"
#include "kernel/fake_system.h"

namespace {

TEST(Card, IdentifiesBoards) {
  const struct {
    std::uint32_t chip;
    std::uint16_t vendor, subsystem;
    std::uint32_t code, caps, maskram;
  } cases[] = {
      {0x5148, 0x1002, 0x0152, 0x88000128, 0xF, 1},   {0x5148, 0x1002, 0x0001, 0x8800FFFF, 0, 0},
      {0x5148, 0x1043, 0x0152, 0x8800FFFF, 0, 0},     {0x4147, 0x1002, 0x010A, 0x98000128, 0x2F, 2},
      {0x4147, 0x1043, 0x010A, 0x9900FFFF, 0xF, 2},   {0x4157, 0x1002, 0x0002, 0x88100064, 0xF, 4},
      {0x4E44, 0x1002, 0, 0x97000000, 0xF, 3},        {0x4E44, 0x1043, 0, 0x97008000, 0xF, 3},
      {0x5B67, 0x1043, 0, 0x9900FFFF, 0x49, 4},       {0x5E55, 0x1002, 0, 0x99E00256, 0x49, 3},
      {0x5975, 0x1043, 0, boardIntegrated2, 0x49, 4}, {0x7834, 0x1043, 0, 0x91001001, 0x7, 1},
  };
  for (const auto& c : cases) {
    FakeSystem system;
    system.chip = c.chip;
    system.subsystemVendor = c.vendor;
    system.subsystem = c.subsystem;
    KernelDevice device{};
    EXPECT_TRUE(_lumox_IsDeviceSupported(&device));
    EXPECT_EQ(device.caps.dwTarnex_ID, c.code) << std::hex << c.chip;
    EXPECT_EQ(device.caps.dwCaps, c.caps) << std::hex << c.chip;
    EXPECT_EQ(device.maskram_type, c.maskram) << std::hex << c.chip;
    EXPECT_EQ(device.caps.subsystemVendorId, c.chip == 0x7834 ? 0x1002 : c.vendor);
    MaskRamSize z, hiZ, c1;
    EXPECT_EQ(_lumox_InitMaskRamSize(&device, &z, &hiZ, &c1), c.maskram ? 0 : 1);
    EXPECT_GE(z.blockAlignment, 1u);
  }
  FakeSystem system;
  system.chip = 0x1234;
  KernelDevice device{};
  EXPECT_FALSE(_lumox_IsDeviceSupported(&device));
  EXPECT_EQ(device.pciDevice, nullptr);
}

struct KernelRing : testing::Test {
  FakeSystem system;
  KernelDevice device{};
  RingControlBlock control{};
  std::uint32_t ring[256] = {};

  void SetUp() override {
    device.cpInitialised = 1;
    device.ring.registers = system.registers.data();
    device.ring.state = &control.ring;
    device.ring.ring = ring;
    device.ring.control = &control;
    device.ring.ringSize = 256;
    device.ring.alignmentMask = 15;
    device.ring.device = &device;
    control.ring.flags = ringRunning;
  }
};

TEST_F(KernelRing, ResetDropsUnreadCommands) {
  control.readIndex = 32;
  control.ring.writeIndex = 96;
  control.ring.lastIssued = 9;
  control.ring.chip.clipControlHeader = 0x10F4;
  control.ring.chip.clipControlOff = 0xFFFF;
  control.completed = 4;
  control.consumed = 5;
  _lumox_resetPM4(&device);
  EXPECT_EQ(ring[32], packetWaitIdle[0]);
  EXPECT_EQ(ring[48], 0x10F4u);
  EXPECT_EQ(ring[52], 0x1FFF1FFFu);
  EXPECT_EQ(control.ring.writeIndex, 64u);
  EXPECT_EQ(system.registers[regRingWriteIndex / 4], 0u);  // the caller restarts the ring
  // No wait for a dropped submission may hang.
  for (Stamp stamp : {control.completed, control.consumed, control.ring.lastIssued}) EXPECT_EQ(stamp, 9);
  EXPECT_EQ(system.registers[regConsumedLow / 4], 9u);
}

TEST_F(KernelRing, IntegratedBoardsGetNoIdlePacket) {
  device.caps.dwTarnex_ID = boardIntegrated1;
  EXPECT_EQ(_lumox_WaitNotBusy(&device), 0);
  EXPECT_EQ(control.ring.writeIndex, 0u);
}

TEST_F(KernelRing, WaitEndsWhenTheCardIsRemoved) {
  for (std::uint32_t& word : system.registers) word = ~0u;
  EXPECT_LT(_lumox_WaitNotBusy(&device), 0);
  control.ring.flags = 0;
  EXPECT_LT(_lumox_WaitNotBusy(&device), 0);
}

}  // namespace
