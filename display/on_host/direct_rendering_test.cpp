#include <gtest/gtest.h>

#include <algorithm>

#include "abi/ring.h"
#include "display/on_host/kernel_double.h"
#include "display/on_host/loaded_driver.h"

namespace {

std::string logOf(const Machine& machine) {
  std::string text;
  for (const std::string& line : machine.log) text += line;
  return text;
}

struct DirectDriver : LoadedDriver {
  explicit DirectDriver(const HostSetup& setup = {}) : LoadedDriver(setup, integratedBoard()), kernel(machine) {}
  ~DirectDriver() { host.reset(); }
  std::uint32_t* pixels(const BufferDescriptor& buffer) {
    return reinterpret_cast<std::uint32_t*>(&machine.chipMemory[buffer.offset - 0xE0000000]);
  }
  KernelDouble kernel;
};

TEST(DirectRendering, SetsUpTheCardForClients) {
  DirectDriver driver;
  ASSERT_TRUE(driver.run()) << logOf(driver.machine);
  ASSERT_TRUE(driver.machine.logged("Direct rendering enabled\n")) << logOf(driver.machine);
  const MolenScreenPrivate& record = driver.record();
  const DDXParameterBlock& block = record.ddxParameters;
  EXPECT_EQ(block.bufferCount, 100u);
  EXPECT_EQ(block.bufferSize, 65536u);
  EXPECT_EQ(block.deviceID, 0x5A41u);
  EXPECT_EQ(block.width, 1024u);
  EXPECT_EQ(block.depthBuffer.pitch, 4096u);
  EXPECT_EQ(block.QS_ID, 0x88000064u);
  EXPECT_EQ(driver.kernel.buffers.at(block.backBuffer.handle).size, 4096u * 768);
  EXPECT_EQ(driver.host->visualConfigs.size(), 8u);
  EXPECT_TRUE(record.drmConnection->state->flags & ringRunning);
  EXPECT_TRUE(std::ranges::all_of(driver.kernel.shared.at(block.textureAreaHandle),
                                  [](std::uint64_t word) { return word == 0; }));

  const XAccel* draw = driver.host->screens[0]->accel;
  constexpr int copy = 3;
  draw->SetupForSolidFill(&driver.screen(), 0x3366CC, copy, ~0u);
  draw->SubsequentSolidFillRect(&driver.screen(), 1000, 700, 10, 10);
  draw->Sync(&driver.screen());
  EXPECT_GT(record.drmConnection->state->writeIndex, 0u);
  EXPECT_EQ(std::ranges::count(driver.machine.picture(0).pixels, 0x3366CCu), 100);

  driver.screen().LeaveVT(0, 0);
  EXPECT_FALSE(record.drmConnection->state->flags & ringRunning);
  ASSERT_TRUE(driver.screen().EnterVT(0, 0));
  EXPECT_TRUE(record.drmConnection->state->flags & ringRunning);
  driver.host->close();
  EXPECT_TRUE(driver.kernel.buffers.empty());
  EXPECT_FALSE(driver.kernel.open);
}

// The window's part of the back buffer moves too, even if source and destination overlap.
TEST(DirectRendering, BuffersMoveWithTheirWindows) {
  DirectDriver driver({.options = {{"BufferTiling", "off"}}});
  ASSERT_TRUE(driver.run()) << logOf(driver.machine);
  XServerScreen& running = driver.host->running();
  ASSERT_TRUE(running.ValidateTree && running.PostValidateTree && running.CopyWindow);
  const DDXParameterBlock& block = driver.record().ddxParameters;
  std::uint32_t* back = driver.pixels(block.backBuffer);
  for (std::uint32_t y = 0; y < 40; y++) std::fill_n(back + 1024 * (100 + y) + 100, 50, y + 1);

  // In two bands, as when another window covers a corner.
  XBox boxes[] = {{110, 110, 150, 120}, {110, 120, 160, 150}};
  XWindow window = {.screen = &running, .x = 110, .y = 110, .clipList = {2, boxes}, .borderClip = {2, boxes}};
  XBox old = {100, 100, 150, 140};
  XRegion source = {1, &old};
  const Sarea* sarea = driver.record().pSAREA;
  running.ValidateTree(&window, nullptr, 0);
  EXPECT_EQ(sarea->drawableLock, driver.record().lockID);
  running.PostValidateTree(&window, nullptr, 0);
  EXPECT_EQ(sarea->drawableLock, 0u);
  running.CopyWindow(&window, {100, 100}, &source);
  EXPECT_EQ(old.x1, 100);
  for (std::uint32_t y = 0; y < 40; y++) EXPECT_EQ(back[1024 * (110 + y) + 120], y + 1) << y;
  EXPECT_EQ(back[1024 * 149 + 159], 40u);
  EXPECT_EQ(back[1024 * 112 + 155], 0u);  // covered

  XBox further = {210, 110, 250, 120};
  window = {.screen = &running, .x = 210, .y = 110, .clipList = {1, &further}, .borderClip = {1, &further}};
  source = {1, boxes};
  running.CopyWindow(&window, {110, 110}, &source);
  EXPECT_EQ(back[1024 * 112 + 220], 3u);
}

// The server continues, and logs why drawing has failed.
TEST(DirectRendering, SurvivesAHungChipAndAStoppedClient) {
  DirectDriver driver;
  ASSERT_TRUE(driver.run()) << logOf(driver.machine);
  XServerScreen& running = driver.host->running();
  XWindow window = {.screen = &running};
  driver.record().pSAREA->drawableLock = 99;
  running.ValidateTree(&window, nullptr, 0);
  EXPECT_TRUE(driver.machine.logged("Gave up waiting for a client that reads its clips\n"));
  running.PostValidateTree(&window, nullptr, 0);
  EXPECT_EQ(driver.record().pSAREA->drawableLock, 0u);

  driver.machine.stuck = true;
  driver.record().dgaFuncs.Sync(&driver.screen());
  EXPECT_TRUE(driver.machine.logged("Gave up waiting for the 2D engine\n"));
  driver.record().accel->Sync(&driver.screen());
  EXPECT_TRUE(driver.machine.logged("The engine hangs with an empty ring: resetting it\n"));
  driver.machine.stuck = false;
}

// The second screen is in memory of the kernel module, and both share one hardware lock.
TEST(DirectRendering, SecondScreenSharesTheCard) {
  DirectDriver driver({.sections = 2, .options = {{"MonitorLayout", "CRT,TMDS"}}});
  driver.addDigitalDisplay(800, 600);
  ASSERT_TRUE(driver.run()) << logOf(driver.machine);
  ASSERT_TRUE(driver.record(0).directRenderingInited && driver.record(1).directRenderingInited)
      << logOf(driver.machine);
  EXPECT_EQ(driver.record(1).pSAREA->hardwareLock, hardwareLockHeld | 1);
  EXPECT_NE(driver.record(1).frontBuffer.offset, driver.record(0).frontBuffer.offset);
  constexpr int copy = 3;
  for (const int i : {0, 1}) {
    const XAccel* draw = driver.host->screens[static_cast<std::size_t>(i)]->accel;
    draw->SetupForSolidFill(&driver.screen(i), 0x3366CC + i, copy, ~0u);
    draw->SubsequentSolidFillRect(&driver.screen(i), 10, 10, 10, 10);
    EXPECT_EQ(std::ranges::count(driver.machine.picture(static_cast<unsigned>(i)).pixels, 0x3366CCu + i), 100) << i;
  }
}

TEST(DirectRendering, StereoHasABufferForEachEye) {
  DirectDriver driver({.options = {{"Stereo", "on"}, {"StereoSyncEnable", "3"}}});
  driver.kernel.caps.dwCaps = hwCapsStereoOutput;
  ASSERT_TRUE(driver.run()) << logOf(driver.machine);
  ASSERT_TRUE(driver.record().directRenderingInited) << logOf(driver.machine);
  const DDXParameterBlock& block = driver.record().ddxParameters;
  EXPECT_TRUE(block.frontRightBuffer.handle && block.backRightBuffer.handle);
  EXPECT_EQ(driver.host->visualConfigs.size(), 16u);
  EXPECT_EQ(driver.machine.read(0x228) >> 18 & 3, 3u);
  EXPECT_TRUE(driver.machine.read(0x420) >> 30 & 1);
}

TEST(DirectRendering, ScreenRunsWithoutDirectRenderingIfItsSetupFails) {
  const struct {
    const char* what;
    void (*change)(KernelDouble&);
    HostSetup setup;
    const char* message;
  } cases[] = {
      {"module",
       [](KernelDouble& kernel) { kernel.patch = 3; },
       {},
       "Kernel Module version does *not* match driver.\n"},
      {"pages", [](KernelDouble& kernel) { kernel.pageSize = 8192; }, {}, "page size does *not* match driver.\n"},
      {"ring", [](KernelDouble& kernel) { kernel.agpUsed = 32 << 20; }, {}, "Failed to allocate DRM asicblock!\n"},
      {"buffers",
       [](KernelDouble&) {},
       {.options = {{"DRM_bufsize", "10000"}}},
       "Invalid DRM buffer queue setup! (nbufs = 100, bufsize = 12288)\n"},
      {"pci", [](KernelDouble&) {}, {.options = {{"ForcePCIMode", ""}}}, "PCI cards not yet supported\n"},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.what);
    DirectDriver driver(row.setup);
    row.change(driver.kernel);
    EXPECT_TRUE(driver.run());
    EXPECT_TRUE(driver.machine.logged(row.message)) << logOf(driver.machine);
    EXPECT_TRUE(driver.machine.logged("Direct rendering disabled\n"));
    EXPECT_TRUE(driver.kernel.buffers.empty());
    EXPECT_FALSE(driver.kernel.open);
  }
}

}  // namespace
