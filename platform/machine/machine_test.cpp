// A program's whole way through libdrm, the kernel's calls, the ring and the chip, and what is left when it dies on it.
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>

#include <cstdlib>
#include <cstring>
#include <memory>

#include "platform/machine/machine.h"
#include "platform/machine/test_ring.h"

using namespace machine;

namespace {

// The test plays both the X server, which sets the ring up, and its clients.
class Device : public testing::TestWithParam<const char*> {
 protected:
  void SetUp() override {
    board = std::make_unique<Machine>(MachineSettings{.card = GetParam(), .xserver = false});
    setenv("MIRVO_MACHINE", board->folder().c_str(), 1);
    setenv("MIRVO_ADMINISTRATOR", "1", 1);
    server = open("/dev/dri/card0", O_RDWR | O_CLOEXEC);
    ASSERT_GE(server, 0) << board->deviceLog();
    ASSERT_TRUE(setUpRing(server, GetParam() == std::string("0x5B60"), handles)) << board->deviceLog();
    unsetenv("MIRVO_ADMINISTRATOR");
  }
  void TearDown() override {
    if (server >= 0) close(server);
    const std::string log = board->deviceLog();
    EXPECT_EQ(log.find("chip: "), std::string::npos) << log;
    EXPECT_EQ(log.find("ERROR"), std::string::npos) << log;
  }

  // A client that the X server has vouched for.
  int openClient() const {
    const int file = open("/dev/dri/card0", O_RDWR | O_CLOEXEC);
    drm_magic_t magic = 0;
    EXPECT_EQ(drmGetMagic(file, &magic), 0);
    EXPECT_EQ(drmAuthMagic(server, magic), 0);
    return file;
  }

  BufferMemInfo memory() const {
    BufferMemInfo info = {};
    EXPECT_EQ(ioctl(server, ioctls::memInfo, &info), 0);
    return info;
  }

  std::unique_ptr<Machine> board;
  int server = -1;
  RingHandles handles = {};
};

constexpr std::uint32_t screenPitch = 1024 * 4;

// Fills a rectangle of 32-bit pixels on the screen with a colour.
std::vector<std::uint32_t> fill(int x, int y, int width, int height, std::uint32_t colour) {
  const std::uint32_t surface = videoStart / 1024 | screenPitch / 64 << 22;
  return {0x50B, surface, 0x51B, 0x10F036D2, 0x51F, colour, 0x5B3, 0xFFFFFFFF, 0x5B0, 3,
          0x50E, static_cast<std::uint32_t>(y << 16 | x), 0x566, static_cast<std::uint32_t>(width << 16 | height)};
}

TEST_P(Device, FillsARectangle) {
  const int file = openClient();
  {
    TestRing ring(file, handles);
    ASSERT_TRUE(ring.waitFor(ring.submit(fill(10, 20, 3, 2, 0x00C0FFEE))));
    drmAddress screen;
    ASSERT_EQ(drmMap(file, videoStart, 8 << 20, &screen), 0);
    const auto pixel = [&](int x, int y) { return static_cast<std::uint32_t*>(screen)[y * 1024 + x]; };
    EXPECT_EQ(pixel(10, 20), 0x00C0FFEEu);
    EXPECT_EQ(pixel(12, 21), 0x00C0FFEEu);
    EXPECT_EQ(pixel(13, 21), 0u);
    EXPECT_EQ(pixel(12, 22), 0u);
    drmUnmap(screen, 8 << 20);
  }
  drmClose(file);
}

// What a busy client does, until it is killed somewhere in it.
[[noreturn]] void keepBusy(int server, const RingHandles& handles) {
  close(server);
  const int file = open("/dev/dri/card0", O_RDWR | O_CLOEXEC);
  if (file < 0) _exit(1);
  TestRing ring(file, handles);
  for (std::uint32_t round = 0;; round++) {
    for (int i = 0; i < 5; i++) ring.submit(fill(600, 0, 64, 64, round));
    const std::uint32_t kind = round % 4 == 3 ? kernelZMask : round % 4;
    BufferRequest buffer = {0, kind, 40960, 0, 0};
    if (ioctl(file, ioctls::allocBuffer, &buffer)) _exit(2);
    drmAddress place = nullptr;
    if (kind <= kernelVisibleVideo && (drmMap(file, buffer.handle, 40960, &place) || drmUnmap(place, 40960))) _exit(3);
    if (round % 2 && ioctl(file, ioctls::freeBuffer, &buffer)) _exit(4);
    ring.lock();
    ring.sarea->drawableLock = ring.client;
    ring.sarea->drawableLock = 0;
    ring.unlock();
  }
}

TEST_P(Device, OutlivesKilledClients) {
  std::uint32_t off = 0;
  ASSERT_EQ(ioctl(server, ioctls::enableAuthentication, &off), 0);
  const int file = openClient();
  {
    TestRing ring(file, handles);
    const BufferMemInfo before = memory();
    unsigned random = 1;
    for (int round = 0; round < 40; round++) {
      pid_t clients[2];
      for (pid_t& client : clients)
        if ((client = fork()) == 0) keepBusy(server, handles);
      for (const pid_t client : clients) {
        random = random * 1103515245 + 12345;
        usleep(1000 + (random >> 16) % 8000);
        kill(client, SIGKILL);
        int status;
        waitpid(client, &status, 0);
        ASSERT_TRUE(WIFSIGNALED(status)) << "a client gave up: " << WEXITSTATUS(status);
      }
      ASSERT_TRUE(ring.waitFor(ring.submit(fill(0, 0, 8, 8, 1)))) << "in round " << round;
    }
    // A death reaches the kernel a moment later. All memory comes back, and all indirect buffers.
    BufferMemInfo after = memory();
    for (int i = 0; i < 1000 && std::memcmp(&before, &after, sizeof after); i++, after = memory()) usleep(1000);
    EXPECT_EQ(after.maxAvailableBlock_AGP, before.maxAvailableBlock_AGP);
    EXPECT_EQ(after.maxAvailableBlock_LFB, before.maxAvailableBlock_LFB);
    for (const std::uint32_t owner : ring.control->bufferOwner) EXPECT_EQ(owner, 0u);
    EXPECT_EQ(ring.sarea->drawableLock, 0u);
  }
  drmClose(file);
}

TEST_P(Device, LockPassesBetweenProcesses) {
  std::uint32_t off = 0;
  ASSERT_EQ(ioctl(server, ioctls::enableAuthentication, &off), 0);
  constexpr int clients = 4, rounds = 2000;
  const int file = openClient();
  {
    TestRing ring(file, handles);
    volatile std::uint32_t& count = ring.sarea->drawables[0].flags;
    pid_t processes[clients];
    for (pid_t& process : processes)
      if ((process = fork()) == 0) {
        const int own = open("/dev/dri/card0", O_RDWR | O_CLOEXEC);
        TestRing mine(own, handles);
        for (int round = 0; round < rounds; round++) {
          mine.lock();
          volatile std::uint32_t& shared = mine.sarea->drawables[0].flags;
          const std::uint32_t seen = shared;
          if (round % 100 == 0) sched_yield();
          shared = seen + 1;
          mine.unlock();
        }
        _exit(0);
      }
    for (const pid_t process : processes) EXPECT_EQ(waitForExit(process), 0);
    EXPECT_EQ(count, static_cast<std::uint32_t>(clients * rounds));
  }
  drmClose(file);
}

INSTANTIATE_TEST_SUITE_P(Boards, Device, testing::Values("0x4E44", "0x5B60"),
                         [](const auto& board) { return board.index == 0 ? "Agp" : "PciExpress"; });

}  // namespace
