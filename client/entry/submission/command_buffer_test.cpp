#include "client/context/entry/command_buffer.h"

#include <fcntl.h>
#include <sys/file.h>

#include <fstream>
#include <iterator>
#include <thread>

#include "client/context/chip/packets.h"
#include "client/context/chip/register_fields.h"
#include "client/context/chip/registers.h"
#include "client/context/entry/drawable.h"
#include "client/entry/submission/fake_ring.h"
#include "client/testing/test_context.h"

namespace {

// A context that draws to a window's front buffer. The test sets the chip's progress itself.
struct Commands : FakeRing {
  TestContext test;
  CommandBuffer& commands = test->chipContext.commands;
  GLModes modes{};
  DrawablePrivate window{};
  DrawBuf front{};

  void SetUp() override {
    FakeRing::SetUp();
    commands = {};
    commands.submissionEnabled = true;
    test->entry.qs = &qs;
    test->entry.draw = &window.gl;
    window.gl.self = &window;
    window.gl.modes = &modes;
    window.gl.front = &front;
    window.gl.bufferMask = BUFFER_FRONT;
    test->procs.drawSurface[0] = &front;
    control->completed = control->consumed = 0;
    ASSERT_TRUE(__glZOXAllocBuffers(test.get()));
  }
  void TearDown() override {
    __glZOXFreeBuffers(test.get());
    for (const std::uint32_t owner : std::span(control->bufferOwner, bufferCount)) EXPECT_EQ(owner, 0u);
    test->entry.draw = nullptr;
    FakeRing::TearDown();
  }
  void write(std::uint32_t dwords) {
    while (dwords--) *commands.write++ = packetFiller;
  }
};

TEST_F(Commands, EndWithANopPacket) {
  const IndirectBuffer* first = commands.buffer;
  EXPECT_EQ(commands.hardEnd, commands.begin + (bufferSize - 8) / 4);
  write(4);
  __glZOXSubmitBM(test.get());
  EXPECT_EQ(first->address[4], packetNop);
  EXPECT_EQ(commands.lastSubmitted, 1);
  EXPECT_EQ(*first->age, 1);
  EXPECT_EQ(*first->owner, 0u);
  EXPECT_NE(commands.buffer, first);
  EXPECT_EQ(*commands.buffer->owner, qs.clientId);
  EXPECT_FALSE(read().empty());

  __glZOXSubmitBM(test.get());
  EXPECT_TRUE(read().empty()) << "there was nothing to submit";
}

TEST_F(Commands, AreSubmittedWhenAPacketDoesNotFit) {
  const IndirectBuffer* first = commands.buffer;
  write(static_cast<std::uint32_t>(commands.roomLeft()) - 1);
  EXPECT_EQ(reserve(test.get(), 2), commands.begin);
  EXPECT_NE(commands.buffer, first);
  EXPECT_EQ(commands.lastSubmitted, 1);
  EXPECT_EQ(reserve(test.get(), bufferSize / 4), nullptr) << "no buffer is that large";
}

TEST_F(Commands, StartWithTheRegisterState) {
  static std::ptrdiff_t room;
  test->chip.loadContext = [](ContextRecord* ctx) {
    CommandBuffer& commands = ctx->chipContext.commands;
    commands.write = commands.hardEnd - room;
  };
  for (const auto& [left, expected] : {std::pair{100, 72}, std::pair{64, 0}, std::pair{10, 0}}) {
    room = left;
    __glZOXSubmitBM(test.get());
    EXPECT_EQ(commands.room, static_cast<std::uint32_t>(expected));
    EXPECT_EQ(commands.flushMark, commands.write);
  }
}

TEST_F(Commands, AreSubmittedAfterTheirDepthPrePass) {
  static std::uint32_t* copy;
  copy = nullptr;
  test->chip.willDoZFillPass = [](ContextRecord*) { return 1; };
  test->chip.generateZFillPass = [](ContextRecord*, std::uint32_t* out, const std::uint32_t* in, std::uint32_t dwords) {
    copy = std::copy_n(in, dwords, out) - dwords;
    return dwords;
  };
  const IndirectBuffer* first = commands.buffer;
  write(4);
  __glZOXSubmitBM(test.get());
  ASSERT_TRUE(copy && copy != first->address);
  EXPECT_EQ(copy[4], packetNop);
  EXPECT_EQ(*first->age, 2) << "the copy was submitted before it";
  EXPECT_EQ(commands.lastSubmitted, 2);
}

TEST_F(Commands, ReuseTheirBufferWhenOthersHoldTheRest) {
  for (std::uint32_t& owner : std::span(control->bufferOwner, bufferCount))
    if (!owner) owner = 7;
  const IndirectBuffer* only = commands.buffer;
  write(2);
  std::thread chip([this] {
    while (__atomic_load_n(&control->ring.lastIssued, __ATOMIC_ACQUIRE) < 1) std::this_thread::yield();
    __atomic_store_n(&control->consumed, 1, __ATOMIC_RELEASE);
  });
  __glZOXSubmitBM(test.get());
  chip.join();
  EXPECT_EQ(commands.buffer, only);
  EXPECT_EQ(control->consumed, 1);
  for (std::uint32_t& owner : std::span(control->bufferOwner, bufferCount))
    if (owner == 7) owner = 0;
}

TEST_F(Commands, AreDroppedWhileTheDrawBufferHasNoMemory) {
  window.gl.bufferMask = 0;
  write(2);
  __glZOXSubmitBM(test.get());
  EXPECT_EQ(commands.write, commands.begin);
  EXPECT_TRUE(read().empty());
}

TEST_F(Commands, AreTrackedByAFence) {
  TrackerNode* uses = nullptr;
  __glZOXTimeStampUpdate(&uses, commands.tracker);
  __glZOXTimeStampUpdate(&uses, commands.tracker);
  ASSERT_TRUE(uses && !uses->next);
  EXPECT_TRUE(__glZOXQueuedForOwner(uses, test.get()));
  write(2);
  __glZOXSubmitBM(test.get());
  EXPECT_FALSE(__glZOXQueuedForOwner(uses, test.get()));
  EXPECT_EQ(uses->tracker->stamp, 1);
  EXPECT_NE(uses->tracker, commands.tracker);
  EXPECT_FALSE(__glZOXCheckTimeStampTracker(&qs, uses->tracker));
  control->completed = 1;
  EXPECT_TRUE(__glZOXCheckTimeStampTracker(&qs, uses->tracker));
  __glZOXReleaseTsTrackers(&uses);
  EXPECT_EQ(uses, nullptr);
}

// A dirty front buffer is copied whole to the window, so packets that only load state must not mark it.
TEST_F(Commands, MarkTheFrontBufferDirtyOnlyIfTheyDraw) {
  test->misc.visual.doubleBuffered = true;
  const struct {
    std::vector<std::uint32_t> packets;
    bool draw;
  } cases[] = {
      {{registerHeader(REG_COLOR_CACHE), COLOR_CACHE_INVALIDATE}, false},
      {{packetFiller, operationHeader(OP_NOP, 2), registerHeader(0x2084), 4}, false},
      {{registerHeader(0x43E0, 2), registerHeader(0x2084), 4}, false},
      {{registerHeader(REG_COLOR_CACHE), COLOR_CACHE_INVALIDATE, registerHeader(0x2084), 4}, true},
      {{registerHeader(0x730, 2), 0x1000, 8}, true},
      {{operationHeader(OP_DRAW_IMMEDIATE, 1), 0}, true},
      {{operationHeader(OP_COLOR_MASK_FILL, 1), 0}, true},
  };
  for (const auto& [packets, draw] : cases)
    for (const GLenum buffer : {GL_FRONT, GL_BACK}) {
      test->attribs.colorBuffer.drawBuffers[0] = buffer;
      window.gl.frontDirty = false;
      commands.write = std::copy(packets.begin(), packets.end(), commands.write);
      __glZOXSubmitBM(test.get());
      control->completed = control->consumed = commands.lastSubmitted;
      EXPECT_EQ(window.gl.frontDirty, draw && buffer == GL_FRONT) << std::hex << packets[0];
    }
}

TEST_F(Commands, AreWrittenToCachedMemoryFirst) {
  __glZOXFreeBuffers(test.get());
  test->options.shadowCommands = true;
  ASSERT_TRUE(__glZOXAllocBuffers(test.get()));
  const std::uint32_t* buffer = commands.buffer->address;
  ASSERT_NE(commands.begin, buffer);
  EXPECT_NE(reinterpret_cast<std::uintptr_t>(commands.begin) & 0x7C0, reinterpret_cast<std::uintptr_t>(buffer) & 0x7C0);
  write(2);
  __glZOXSubmitBM(test.get());
  EXPECT_EQ(buffer[2], packetNop);
}

TEST_F(Commands, CanBeCapturedAndReplayed) {
  const std::string file = "/tmp/tnxdump.log", users = file + ".kept";
  const int turn = open("/tmp", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  ASSERT_EQ(flock(turn, LOCK_EX), 0);   // tests in other processes use the same file name
  rename(file.c_str(), users.c_str());  // the user may still need the capture of a real program
  for (const std::uint32_t dword : {0x821u, 1u, 0x101CCu, 0x1000u, 2u, packetNop, 0u, 0x92Bu, 0u})
    *commands.write++ = dword;
  __glZOXDumpBuffers(test.get(), 1, 0);
  std::ifstream capture(file);
  EXPECT_EQ(std::string(std::istreambuf_iterator<char>(capture), {}),
            "00000821\n00000001\n000101CC\n00001000\n00000002\nC0001000\n00000000\n"
            "    Invisible memory: 00000000 to 00000008\n0000092B\n00000000\n");
  std::ofstream(file) << "1\n000101CC\n2\n3\n    4\nEND\n5\n";
  EXPECT_TRUE(__glZOXPlayRecordedBuffer(test.get()));
  EXPECT_EQ(std::vector(commands.begin, commands.write), (std::vector<std::uint32_t>{1, 4}));
  unlink(file.c_str());

  // A symbolic link in /tmp must not redirect the capture into another file.
  const std::string victim = "/tmp/tnxdump-victim-" + std::to_string(getpid());
  std::ofstream(victim) << "theirs";
  EXPECT_EQ(symlink(victim.c_str(), file.c_str()), 0);
  __glZOXDumpBuffers(test.get(), 1, 0);
  std::ifstream kept(victim);
  EXPECT_EQ(std::string(std::istreambuf_iterator<char>(kept), {}), "theirs");
  unlink(file.c_str());
  unlink(victim.c_str());
  rename(users.c_str(), file.c_str());
  close(turn);
}

TEST(AlignedMemory, KeepsItsContentsWhenItGrows) {
  auto* block = static_cast<char*>(tnxx11AlignedMalloc(100, 64));
  EXPECT_EQ(reinterpret_cast<std::uintptr_t>(block) % 64, 0u);
  block[99] = 7;
  block = static_cast<char*>(tnxx11AlignedRealloc(block, 1 << 20, 64));
  EXPECT_EQ(block[99], 7);
  block[(1 << 20) - 1] = 1;
  tnxx11AlignedFree(block);
  EXPECT_EQ(tnxx11AlignedMalloc(~std::size_t{0} - 100, 64), nullptr);
}

}  // namespace
