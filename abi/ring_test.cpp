#include "abi/ring.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <vector>

namespace {

// A fake chip that reads some packets in each round of a wait, and records the body of packets with opcode 0x20.
// Unknown packets fail the test.
struct FakeChip {
  std::vector<std::uint32_t> ring;
  RingControlBlock control{};
  IndirectBufferList* buffers;
  DRMConnection connection{};
  std::map<std::uint32_t, std::uint32_t> registers;
  std::vector<std::uint32_t> seen;
  std::uint32_t perRound = 1;
  int flushes = 0, rounds = 0;
  bool skip = false, gone = false;

  explicit FakeChip(std::uint32_t size) : ring(size) {
    buffers = static_cast<IndirectBufferList*>(calloc(1, sizeof(IndirectBufferList) + 3 * sizeof(IndirectBuffer)));
    buffers->count = 3;
    for (int i = 0; i < 3; i++) buffers->buffers[i] = {&control.bufferOwner[i], &control.bufferAge[i]};
    connection = {-1, nullptr, &control.ring, ring.data(), &control, buffers, 0, size, 15};
    control.ring.flags = ringRunning;
    control.ring.size = size;
    control.ring.alignmentMask = 15;
  }
  ~FakeChip() { free(buffers); }

  void flush() { flushes++; }
  std::uint32_t read(std::uint32_t reg) { return registers[reg]; }
  void write(std::uint32_t reg, std::uint32_t value) { registers[reg] = value; }
  bool skipsIdle() { return skip; }
  bool wait() {
    rounds++;
    for (std::uint32_t i = 0; i < perRound && control.readIndex != registers[regRingWriteIndex]; i++) readPacket();
    return !gone && rounds < 1000000;
  }
  void readPacket() {
    const std::uint32_t at = control.readIndex, head = ring[at];
    std::uint32_t length = 1;
    if (head != packetFiller) length += (head >> 16 & 0x3FFF) + 1;
    if (head >> 30 == 3 && (head >> 8 & 0xFF) == 0x20)
      seen.insert(seen.end(), ring.begin() + at + 1, ring.begin() + at + length);
    else if (head != packetFiller && head != 0x5C8 && (head & 0xC000FFFF) != packetNop)
      ADD_FAILURE() << "no packet: " << std::hex << head << " at " << at;
    ASSERT_LE(at + length, ring.size());
    control.readIndex = (at + length) % ring.size();
  }
};

TEST(Ring, EveryPacketIsReadOnceAndInOrder) {
  std::mt19937 random(5);
  for (std::uint32_t perRound : {1, 3, 100}) {
    FakeChip chip(1024);
    chip.perRound = perRound;
    std::uint32_t next = 0;
    for (int i = 0; i < 5000; i++) {
      const std::uint32_t body = 1 + random() % (i % 50 ? 60 : 900);
      std::uint32_t* packet = ringReserve(chip, body + 1);
      ASSERT_TRUE(packet);
      *packet++ = 0xC0002000 | (body - 1) << 16;
      for (std::uint32_t j = 0; j < body; j++) *packet++ = next++;
      // Now and then the writer dies before it starts the chip; the next one must not wait for ever.
      if (ringCommit(chip, packet) && random() % 8) ringStart(chip);
    }
    ASSERT_TRUE(ringWaitIdle(chip));
    ASSERT_EQ(chip.seen.size(), next);
    for (std::uint32_t i = 0; i < next; i++) ASSERT_EQ(chip.seen[i], i);
  }
}

TEST(Ring, WrapFillsTheTail) {
  struct {
    std::uint32_t size, left, n;
    std::vector<std::uint32_t> heads;
  } cases[] = {
      {4096, 16, 14, {0xC00E1000}},
      {65536, 20000, 20000, {0xFFFD1000, packetNop | (3617 - 2) << 16}},
      {4096, 1, 14, {packetFiller}},
  };
  for (const auto& c : cases) {
    FakeChip chip(c.size);
    const std::uint32_t write = c.size - c.left;
    chip.control.readIndex = chip.control.ring.writeIndex = write;
    EXPECT_EQ(ringReserve(chip, c.n), chip.ring.data());
    for (std::size_t i = 0; i < c.heads.size(); i++) EXPECT_EQ(chip.ring[write + i * longestNop], c.heads[i]);
    EXPECT_EQ(chip.control.ring.writeIndex, 0u);
    EXPECT_EQ(chip.control.ring.freeCount, write - 1);
  }
}

TEST(Ring, CommitPadsAndReportsNewPackets) {
  FakeChip chip(256);
  std::uint32_t* at = ringReserve(chip, 5);
  EXPECT_FALSE(ringCommit(chip, at));
  EXPECT_EQ(chip.flushes, 0);
  EXPECT_TRUE(ringCommit(chip, at + 5));
  EXPECT_EQ(chip.control.ring.writeIndex, 16u);
  EXPECT_EQ(chip.ring[5], packetFiller);
  EXPECT_EQ(chip.ring[15], packetFiller);
  EXPECT_FALSE(ringCommit(chip, nullptr));
}

TEST(Ring, RejectsInvalidSizesAndIndices) {
  FakeChip chip(256);
  EXPECT_FALSE(ringAlloc(chip, 240));  // never fits
  chip.control.ring.size = 1 << 30;    // a client may overwrite it: the mapped size is used
  EXPECT_FALSE(ringAlloc(chip, 1000));
  chip.control.ring.writeIndex = 256;
  EXPECT_FALSE(ringReserve(chip, 2));
  chip.control.ring.writeIndex = 0;
  chip.control.readIndex = 1000;
  EXPECT_FALSE(ringAlloc(chip, 2));
  EXPECT_FALSE(ringWaitIdle(chip));
  chip.control.readIndex = 0;
  chip.control.ring.flags = 0;
  EXPECT_FALSE(ringReserve(chip, 2));
}

TEST(Ring, IdleWaitRestoresTheHostPath) {
  FakeChip chip(256);
  chip.registers[regHostPath] = 7;
  EXPECT_TRUE(ringWaitIdle(chip));
  EXPECT_EQ(chip.ring[0], 0x5C8u);
  EXPECT_EQ(chip.ring[1], 0x70000u);
  chip.registers[regHostPath] = 9;
  chip.skip = true;
  EXPECT_TRUE(ringWaitIdle(chip));
  EXPECT_EQ(chip.control.ring.writeIndex, 16u);  // no second packet
  EXPECT_EQ(chip.registers[regHostPath], 7u);
  chip.registers[regEngineStatus] = engineBusy;
  chip.gone = true;
  EXPECT_FALSE(ringWaitIdle(chip));
}

TEST(Ring, ClaimsABufferThatTheChipHasRead) {
  FakeChip chip(256);
  chip.control.consumed = 5;
  chip.control.bufferAge[0] = 5;
  chip.control.bufferAge[1] = 6;
  chip.control.bufferOwner[2] = 77;
  EXPECT_EQ(ringClaimBuffer(chip, 9), &chip.buffers->buffers[0]);
  EXPECT_EQ(chip.control.bufferOwner[0], 9u);
  EXPECT_EQ(chip.control.bufferOwner[1], 0u);  // released again
  chip.gone = true;
  EXPECT_FALSE(ringClaimBuffer(chip, 9));  // the last free one never becomes ready
  chip.control.ring.flags |= ringNoStampWriteBack;
  chip.registers[regConsumedHigh] = 1;
  EXPECT_EQ(ringClaimBuffer(chip, 9), &chip.buffers->buffers[1]);
  EXPECT_EQ(chip.control.consumed, Stamp{1} << 32);
  EXPECT_FALSE(ringClaimBuffer(chip, 9));  // all held
  EXPECT_FALSE(ringClaimBuffer(chip, 0));
}

}  // namespace
