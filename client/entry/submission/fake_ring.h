// A command ring for tests, with its indirect buffers.
#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "abi/ring.h"
#include "client/entry/submission/drm_ring.h"
#include "client/entry/submission/fake_device.h"
#include "client/entry/submission/qs_connection.h"

inline constexpr std::uint32_t ringDwords = 4096, bufferSize = 16384, bufferCount = 4, poolAddress = 0x10000000;
inline constexpr std::size_t ringOffset = 4096, poolOffset = ringOffset + ringDwords * 4;

// A device with a ring as the display driver sets it up. Nothing but the test reads the ring.
struct FakeRing : testing::Test {
  FakeDevice device{poolOffset + bufferSize * bufferCount};
  RingControlBlock* control = device.at<RingControlBlock>(0);
  std::uint32_t* ring = device.at<std::uint32_t>(ringOffset);
  volatile std::uint32_t registers[0x4000] = {};
  DRMConnectionParams params{device.fd, registers, 0, ringOffset, poolOffset, bufferCount, bufferSize, poolAddress};
  DRMConnection* connection = nullptr;
  QSConnection qs{};

  void SetUp() override {
    control->ring = {ringRunning, 0, ringDwords, 0, 15};
    ASSERT_EQ(tarnex_InitDRM(&params, &connection), 0);
    qs = {connection, 42, 0x4E44, __TavikDRMSubmitPM4};
  }
  void TearDown() override { EXPECT_EQ(tarnex_TermDRM(connection), 0); }
  // Returns the packets since the last call, without trailing filler, and advances the chip's read index.
  std::vector<std::uint32_t> read() {
    const std::uint32_t from = control->readIndex, to = registers[regRingWriteIndex / 4];
    control->readIndex = to;
    std::vector<std::uint32_t> packets(ring + from, ring + to);
    while (!packets.empty() && packets.back() == packetFiller) packets.pop_back();
    return packets;
  }
};
