#include <gtest/gtest.h>

#include <cerrno>
#include <cstring>

#include "abi/memory_kinds.h"
#include "kernel/fake_system.h"

namespace {

constexpr std::uint32_t pool = 4096;  // pages

struct Buffers : testing::Test {
  FakeSystem system;
  KeFile file{};
  BufferMemInfo before;

  void SetUp() override {
    ASSERT_EQ(tarnex_init(&system.info), 0);
    ASSERT_EQ(system.open(file), 0);
    system.makePools(pool);
    system.makePcie(pool);
    before = info();
  }
  void TearDown() override {
    EXPECT_EQ(system.close(file), 0);
    EXPECT_TRUE(system.live.empty());
  }
  BufferMemInfo info() {
    BufferMemInfo now;
    EXPECT_EQ(system.call(file, 0x56, now), 0);
    return now;
  }
  // Are all pools as full as at the start, and has the file no buffers left?
  bool nothingHeld() {
    const BufferMemInfo now = info();
    return !std::memcmp(&now, &before, sizeof now) && file.caller->queues == nullptr;
  }
  int allocate(BufferRequest& request) { return system.call(file, 0x40, request); }
  int release(Word handle) { return system.call(file, 0x41, BufferRequest{handle}); }
};

TEST_F(Buffers, AllocatesAndFreesEveryKind) {
  const struct {
    std::uint32_t kind;
    std::int32_t size, sizeOut;
    std::uint32_t chipAddress;
    std::int32_t map;
  } cases[] = {
      {kernelSystemPages, 1672, 4096, 0x10003000, _TARNEX_PCIBUF},
      {kernelGart, 5000, 8192, 0xC0000000, _TARNEX_PCIE},
      {kernelVisibleVideo, 4097, 8192, 0x08000000, _TARNEX_LFBBUF},
      {kernelHiddenVideo, 1, 4096, 0x08000000 + pool * 4096, mapNone},
      {kernelHiZ, 33, 64, 0, mapNone},
  };
  for (const auto& c : cases) {
    BufferRequest request{0, c.kind, c.size};
    ASSERT_EQ(allocate(request), 0) << c.kind;
    EXPECT_EQ(request.size, c.sizeOut);
    EXPECT_EQ(request.alignment, c.chipAddress);
    const DeviceMap* map = tarnex_device.maps;
    EXPECT_EQ(map ? map->type : mapNone, c.map);
    if (map) {
      EXPECT_EQ(map->offset, request.handle);
      EXPECT_EQ(request.handle % 4096 + (request.handle >> 32), 0u);
    }
    EXPECT_FALSE(nothingHeld());
    EXPECT_EQ(release(request.handle), 0);
    EXPECT_TRUE(nothingHeld()) << c.kind;
    EXPECT_EQ(release(request.handle), -EINVAL);
  }
}

TEST_F(Buffers, SystemPagesAreCleared) {
  BufferRequest request{0, kernelSystemPages, 8192};
  ASSERT_EQ(allocate(request), 0);
  const auto* bytes = static_cast<const std::uint8_t*>(tarnex_device.maps->address);
  for (int i = 0; i < 8192; i++) ASSERT_EQ(bytes[i], 0);
}

TEST_F(Buffers, AlignmentMovesChipAddressAndMapOffset) {
  for (std::uint32_t kind : {kernelSystemPages, kernelGart, kernelVisibleVideo}) {
    BufferRequest first{0, kind, 4096}, request{0, kind, 8192, 0, 0x10000};
    ASSERT_EQ(allocate(first), 0);
    const Word base = first.handle - first.alignment;
    if (kind == kernelSystemPages) {
      ASSERT_EQ(release(first.handle), 0);
    }
    ASSERT_EQ(allocate(request), 0);
    EXPECT_EQ(request.alignment % 0x10000, 0u);
    EXPECT_EQ(request.handle - request.alignment, base) << kind;
    EXPECT_GE(request.size, 8192);
    if (kind != kernelSystemPages) {
      EXPECT_EQ(release(first.handle), 0);
    }
    EXPECT_EQ(release(request.handle), 0);
  }
  EXPECT_TRUE(nothingHeld());
}

TEST_F(Buffers, RejectsInvalidRequests) {
  const struct {
    BufferRequest request;
    int client, administrator;
  } cases[] = {
      {{0, kernelGart, 0}, -EINVAL, -EINVAL},
      {{0, 7, 4096}, -EINVAL, -EINVAL},
      {{0, ~0u, 4096}, -EINVAL, -EINVAL},
      {{0, kernelGart, 4096, 0, 3}, -EINVAL, -EINVAL},
      {{0, kernelGart, 4096, 0, 0x80000000}, -ENOMEM, -ENOMEM},
      {{0, kernelVisibleVideo, INT_MAX}, -ENOMEM, -ENOMEM},
      {{0, kernelVisibleVideo, INT_MIN}, -EINVAL, -ENOMEM},
      {{0, kernelHiZ, INT_MAX}, -ENOMEM, -ENOMEM},
      {{0, kernelZMask, 32}, -ENOMEM, -ENOMEM},  // the chip has none
      {{0, kernelVisibleVideo, -4096}, -EINVAL, 0},
      {{0, kernelVisibleVideo, 4096, 1}, -EINVAL, 0},
  };
  for (const auto& c : cases) {
    for (bool administrator : {false, true}) {
      system.administrator = administrator;
      BufferRequest request = c.request;
      const int result = allocate(request);
      EXPECT_EQ(result, administrator ? c.administrator : c.client) << c.request.kind << " " << c.request.size;
      if (!result) {
        EXPECT_EQ(release(request.handle), 0);
      }
    }
    EXPECT_TRUE(nothingHeld());
  }
  BufferRequest top{0, kernelVisibleVideo, -4096};
  ASSERT_EQ(allocate(top), 0);
  EXPECT_EQ(top.alignment, 0x08000000 + (pool - 1) * 4096);
}

TEST_F(Buffers, HiddenMemoryFallsBackToVisible) {
  BufferRequest all{0, kernelHiddenVideo, pool * 4096}, next{0, kernelHiddenVideo, 4096};
  ASSERT_EQ(allocate(all), 0);
  ASSERT_EQ(allocate(next), 0);
  EXPECT_EQ(next.alignment, 0x08000000u);
  EXPECT_EQ(next.kind, std::uint32_t{kernelHiddenVideo});
  EXPECT_EQ(tarnex_device.maps->type, _TARNEX_LFBBUF);
}

TEST_F(Buffers, FailuresLeakNothing) {
  for (std::uint32_t kind = 0; kind <= kernelCMask; kind++)
    for (int room = 0; room < 4; room++)
      for (int* limit : {&system.allocations, &system.slots}) {
        *limit = room;
        BufferRequest request{0, kind, 4096};
        const int result = allocate(request);
        *limit = INT_MAX;
        if (!result) {
          EXPECT_EQ(release(request.handle), 0);
        }
        EXPECT_TRUE(nothingHeld()) << kind << " " << room;
      }
}

TEST_F(Buffers, MappedBufferIsFreedAfterItsUnmap) {
  BufferRequest request{0, kernelVisibleVideo, pool * 4096};
  ASSERT_EQ(allocate(request), 0);
  DeviceMap* map = tarnex_device.maps;
  map->mapCount.value = 1;
  EXPECT_EQ(release(request.handle), -EBUSY);
  EXPECT_EQ(release(request.handle), -EINVAL);
  BufferRequest next{0, kernelVisibleVideo, 4096};
  EXPECT_EQ(allocate(next), -ENOMEM);
  // Once it is unmapped, the next allocation frees the memory and succeeds.
  map->mapCount.value = 0;
  EXPECT_EQ(allocate(next), 0);
  EXPECT_EQ(release(next.handle), 0);
  EXPECT_TRUE(nothingHeld());

  // Closing any file frees it too.
  request = {0, kernelVisibleVideo, 4096};
  ASSERT_EQ(allocate(request), 0);
  map = tarnex_device.maps;
  map->mapCount.value = 1;
  EXPECT_EQ(release(request.handle), -EBUSY);
  map->mapCount.value = 0;
  KeFile other{};
  ASSERT_EQ(system.open(other), 0);
  EXPECT_EQ(system.close(other), 0);
  EXPECT_TRUE(nothingHeld());
}

TEST_F(Buffers, TimmoBuffersCountOnce) {
  BufferRequest request{0, kernelGart, 8192};
  ASSERT_EQ(allocate(request), 0);
  for (int i = 0; i < 2; i++) EXPECT_EQ(system.call(file, 0x60, ModifyBufferRequest{request.handle, 1}), 0);
  EXPECT_EQ(info().totalTIMMOBufferSize, 8192u);
  EXPECT_EQ(system.call(file, 0x60, ModifyBufferRequest{1, 1}), -EINVAL);
  EXPECT_EQ(release(request.handle), 0);
  EXPECT_EQ(info().totalTIMMOBufferSize, 0u);
}

TEST_F(Buffers, CannotFreeBuffersOfAnotherFile) {
  KeFile other{};
  ASSERT_EQ(system.open(other), 0);
  BufferRequest request{0, kernelGart, 8192};
  ASSERT_EQ(system.call(other, 0x40, request), 0);
  EXPECT_EQ(release(request.handle), -EINVAL);
  EXPECT_EQ(system.close(other), 0);
  EXPECT_TRUE(nothingHeld());
}

}  // namespace
