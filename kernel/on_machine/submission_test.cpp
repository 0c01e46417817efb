// Submits with the client driver's own code on the complete machine and checks the pixels that the chip draws.
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>

#include <memory>

#include "client/entry/submission/drm_ring.h"
#include "client/entry/submission/kernel_interface.h"
#include "client/entry/submission/qs_connection.h"
#include "platform/machine/machine.h"
#include "platform/machine/test_ring.h"

using namespace machine;

namespace {

// Serves as the row length too: at 4 bytes a pixel, a row takes 4096 bytes, and both fill and
// pixel depend on that.
constexpr int screenWidth = 1024;

// A client with a connection to the ring. The hardware lock comes from the machine's test client.
struct Program {
  // Must stay declared before the lock, whose initialiser uses it: members are initialised in the
  // order of their declaration.
  int file = open("/dev/dri/card0", O_RDWR | O_CLOEXEC);
  TestRing lock;
  drmAddress registers = nullptr;
  DRMConnection* connection = nullptr;
  QSConnection qs{};

  Program(const RingHandles& handles, std::uint32_t chip) : lock(file, handles) {
    EXPECT_EQ(drmMap(file, handles.registers, registersSize, &registers), 0);
    const DRMConnectionParams params{file,
                                     static_cast<volatile std::uint32_t*>(registers),
                                     handles.control,
                                     handles.ring,
                                     handles.buffers,
                                     handles.bufferCount,
                                     handles.bufferSize,
                                     handles.buffersAddress};
    EXPECT_EQ(tarnex_InitDRM(&params, &connection), 0);
    // Submissions carry the client number of the lock, so the client that submits is the one that
    // holds the lock.
    qs = {connection, lock.client, chip, __TavikDRMSubmitPM4};
  }
  // The connection was given the pointer to the registers, so it ends before they are unmapped.
  ~Program() {
    tarnex_TermDRM(connection);
    drmUnmap(registers, registersSize);
  }

  // Fills the top 200 rows of the screen, clipped to the window's rectangles.
  Stamp fill(std::uint32_t colour, const std::vector<ClipRect>& window) {
    IndirectBuffer* buffer = tarnex_DRMPoll(connection, qs.clientId);
    // The low bits hold the address in units of 1024 bytes, and the bits from 22 up hold the row
    // length in units of 64 bytes: 4096 / 64 = 64.
    const std::uint32_t surface = videoStart / 1024 | (screenWidth * 4 / 64) << 22;
    const std::uint32_t packet[] = {0xC0049A00, 0x00F036DA, surface, colour, 0, screenWidth << 16 | 200};
    std::copy(std::begin(packet), std::end(packet), buffer->address);
    SubmitRequest request{submitCompletedStamp,
                          buffer->address,
                          buffer->chipAddress,
                          std::size(packet),
                          static_cast<std::int32_t>(window.size()),
                          window.data()};
    // The lock covers only the submission. The packet is already complete in a buffer that was
    // polled for under this client's number.
    lock.lock();
    __tnxDRMSubmit(&qs, &request);
    lock.unlock();
    exchangeWord(buffer->owner, qs.clientId, 0);
    return request.stamp;
  }
  // Waits for at least 2 seconds (200,000 sleeps of 10 µs) before it gives up, so a stuck chip
  // fails the test instead of hanging it. A later stamp counts as well, hence the >=.
  bool finish(Stamp stamp) {
    for (int i = 0; i < 200'000; i++) {
      Stamp completed;
      __tnxDRMGetTimeStamps(connection, nullptr, &completed);
      if (completed >= stamp) return true;
      usleep(10);
    }
    return false;
  }
};

class OnMachine : public testing::TestWithParam<std::uint32_t> {
 protected:
  void SetUp() override {
    char card[16];
    std::snprintf(card, sizeof card, "0x%X", GetParam());
    board = std::make_unique<Machine>(MachineSettings{.card = card, .xserver = false});
    setenv("MIRVO_MACHINE", board->folder().c_str(), 1);
    setenv("MIRVO_ADMINISTRATOR", "1", 1);
    server = open("/dev/dri/card0", O_RDWR | O_CLOEXEC);
    ASSERT_TRUE(setUpRing(server, GetParam() == 0x5B60, handles)) << board->deviceLog();
    // The server's file is opened and the ring set up with this variable set; the programs in the
    // tests open the device without it.
    unsetenv("MIRVO_ADMINISTRATOR");
    std::uint32_t off = 0;
    ASSERT_EQ(ioctl(server, ioctls::enableAuthentication, &off), 0);
    ASSERT_EQ(drmMap(server, videoStart, 8 << 20, &screen), 0);
  }
  void TearDown() override {
    // TearDown also runs after a failed assertion in SetUp, when the screen may not be mapped yet.
    if (screen) drmUnmap(screen, 8 << 20);
    close(server);
    const std::string log = board->deviceLog();
    EXPECT_EQ(log.find("chip: "), log.npos) << log;
  }
  std::uint32_t pixel(int x, int y) const { return static_cast<std::uint32_t*>(screen)[y * screenWidth + x]; }

  std::unique_ptr<Machine> board;
  RingHandles handles{};
  int server = -1;
  drmAddress screen = nullptr;
};

TEST_P(OnMachine, ClipsToTheWindowsRectangles) {
  Program program(handles, GetParam());
  std::vector<ClipRect> window;
  for (std::uint16_t i = 0; i < 5; i++) {
    const auto x = static_cast<std::uint16_t>(100 + i * 50), y = static_cast<std::uint16_t>(i * 30);
    window.push_back({x, y, static_cast<std::uint16_t>(x + 20), static_cast<std::uint16_t>(y + 10)});
  }
  // fill returns once the work is submitted, so the pixels may be read only after finish has seen
  // the stamp.
  ASSERT_TRUE(program.finish(program.fill(0xABCDEF, window)));
  const auto inside = [&](int x, int y) {
    return std::any_of(window.begin(), window.end(),
                       [=](const ClipRect& r) { return x >= r.x1 && x < r.x2 && y >= r.y1 && y < r.y2; });
  };
  // Checks ten rows more than the 200 that fill covers. The right and bottom edges are exclusive:
  // in the first rectangle, x = 119 is painted and x = 120 is not.
  for (int y = 0; y < 210; y++)
    for (int x = 0; x < screenWidth; x++) ASSERT_EQ(pixel(x, y), inside(x, y) ? 0xABCDEFu : 0) << x << " " << y;
  // An empty window must draw nothing, so the first colour has to survive.
  ASSERT_TRUE(program.finish(program.fill(1, {})));
  EXPECT_EQ(pixel(100, 0), 0xABCDEFu);
  EXPECT_EQ(tarnex_PM4WaitForIdle(program.connection), 0);
}

TEST_P(OnMachine, ContinuesWhileOtherClientsDie) {
  Program program(handles, GetParam());
  unsigned random = 7;
  for (std::uint32_t round = 1; round <= 20; round++) {
    const pid_t other = fork();
    if (other == 0) {
      Program victim(handles, GetParam());
      // Paints well to the right of the parent's rectangle, so its colour cannot disturb the pixel
      // checks. The loop ends only with the process.
      for (;;) victim.fill(0xBAD, {{500, 0, 600, 100}});
    }
    // The fixed seed makes the moments of the kills repeatable in number of fills: the first round
    // gives (random >> 16) % 40 = 12 fills before the kill.
    random = random * 1103515245 + 12345;
    for (unsigned until = 0; until < (random >> 16) % 40; until++)
      ASSERT_TRUE(program.finish(program.fill(round, {{0, 0, 50, 50}})));
    kill(other, SIGKILL);
    ASSERT_EQ(waitForExit(other), 128 + SIGKILL);
    ASSERT_TRUE(program.finish(program.fill(round, {{0, 0, 50, 50}})));
    // The colour is the round's number, so a picture left from the round before fails here. (49,
    // 49) is the last pixel inside the rectangle.
    ASSERT_EQ(pixel(49, 49), round);
  }
  EXPECT_EQ(pixel(50, 50), 0u);
}

TEST_P(OnMachine, ProgramExitsWhenTheDeviceDies) {
  const pid_t waiting = fork();
  if (waiting == 0) {
    Program program(handles, GetParam());
    // The program connects first, so it is the submissions that meet the dead device. The loop has
    // no exit of its own: the process must end from within fill, with status -19 & 0xFF = 237.
    kill(board->device(), SIGKILL);
    for (;;) program.fill(1, {{0, 0, 50, 50}});
  }
  EXPECT_EQ(waitForExit(waiting), -ENODEV & 0xFF);
}

INSTANTIATE_TEST_SUITE_P(Boards, OnMachine, testing::Values(0x4E44, 0x5B60),
                         [](const auto& board) { return board.index == 0 ? "Agp" : "PciExpress"; });

}  // namespace
