// A screen for tests of the chip's memory: the kernel allocates up to 16 MiB, and no chip ever reads it.
#pragma once

#include <cerrno>
#include <map>

#include "abi/ioctl_numbers.h"
#include "client/context/entry/device.h"
#include "client/entry/screens/screen.h"
#include "client/entry/submission/fake_ring.h"
#include "client/testing/test_context.h"

struct FakeScreen : FakeRing {
  TestContext ctx;
  Sarea page{};
  ScreenPrivate screen{};
  DRIUtilScreen util{};
  DRIUtilContext utilContext{};
  DRIContextNode node{};
  const DeviceRecord savedDevice = *__glDevice;
  std::map<std::uint64_t, std::uint32_t> sizes;  // of the allocated memory, by handle
  std::uint32_t next = 0x1000000;

  void SetUp() override {
    FakeRing::SetUp();
    connection->skipIdle = true;
    util.sarea = &page;
    util.driver = &screen;
    screen.util = &util;
    utilContext.screen = &util;
    node.util = &utilContext;
    node.context = ctx.get();
    ctx->imports = tnxX11Imports;
    ctx->imports.node = &node;
    ctx->entry.qs = &qs;
    ctx->path.destroying = true;  // nothing is submitted
    __glDevice->options = 0;
    screen.surfaces.qs = &qs;
    __TNXTexMgrCreateSharedMemory(&screen.surfaces);
    screen.surfaces.device = static_cast<std::uint32_t>(getpid());
    device.answer = [this](std::uint32_t number, void* record) {
      auto* request = static_cast<BufferRequest*>(record);
      if (number == ioctls::allocBuffer) {
        std::uint64_t all = request->size;
        for (const auto& [handle, size] : sizes) all += size;
        if (all > 16 << 20) return -ENOMEM;
        sizes[next] = static_cast<std::uint32_t>(request->size);
        request->handle = request->alignment = next;
        next += 0x1000000;
      } else if (number == ioctls::freeBuffer) {
        sizes.erase(request->handle);
      }
      return 0;
    };
  }
  void TearDown() override {
    __TNXTexMgrDeleteSharedMemory(&screen.surfaces);
    *__glDevice = savedDevice;
    FakeRing::TearDown();
  }
};
