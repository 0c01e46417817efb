#include "client/entry/submission/kernel_interface.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <cstring>
#include <string>

#include "client/entry/submission/fake_device.h"

namespace {

TEST(KernelInterface, BufferRequestsAreChecked) {
  FakeDevice device;
  BufferRequest seen{};
  int error = 0;
  device.answer = [&](std::uint32_t number, void* record) {
    EXPECT_EQ(number, ioctls::allocBuffer);
    auto* request = static_cast<BufferRequest*>(record);
    seen = *request;
    request->handle = 0x5000;
    request->alignment = 0x123000;
    return error;
  };
  std::uint32_t offset;
  const Word refused[] = {tarnex_AllocMemBuffer(device.fd, 4, 100, 0, &offset),
                          tarnex_AllocMemBuffer(device.fd, 1, 0, 0, &offset),
                          tarnex_AllocMemBuffer(device.fd, 1, 0x80000000, 0, &offset),
                          tarnex_AllocMemBufferFromTop(device.fd, 1, 0x80000000, 0, &offset),
                          tarnex_AllocCache(device.fd, 3, 100, &offset)};
  for (Word handle : refused) EXPECT_FALSE(isBufferHandle(handle));
  EXPECT_EQ(offset, ~0u);
  EXPECT_EQ(device.calls, 0);

  EXPECT_EQ(tarnex_AllocMemBufferFromTop(device.fd, 2, 8192, 4096, &offset), 0x5000u);
  EXPECT_EQ(offset, 0x123000u);
  EXPECT_EQ(seen.kind, 2u);
  EXPECT_EQ(seen.size, -8192);
  EXPECT_EQ(seen.alignment, 4096u);
  error = -ENOMEM;
  EXPECT_EQ(tarnex_AllocCache(device.fd, 5, 64, &offset), 0u);
  EXPECT_EQ(offset, ~0u);
}

TEST(KernelInterface, PageCounts) {
  FakeDevice device;
  std::uint32_t pages = 0;
  device.answer = [&](std::uint32_t, void* record) {
    auto* lock = static_cast<PageLockRecord*>(record);
    pages = lock->pageCount;
    if (lock->pages) lock->pages[pages - 1] = 1;  // it must reach that far
    lock->handle = 9;
    return 0;
  };
  const struct {
    Word address, size;
    std::uint32_t pages;
  } cases[] = {{0x1FFF, 1, 1}, {0x1FFF, 2, 2}, {0x1000, 4096, 1}, {0x1001, 4096, 2}};
  for (const auto& c : cases) {
    PageLockRecord* lock;
    ASSERT_EQ(tarnex_LockPages(device.fd, c.address, c.size, &lock), 0);
    EXPECT_EQ(pages, c.pages);
    EXPECT_EQ(lock->handle, 9u);
    EXPECT_EQ(tarnex_UnlockPages(device.fd, lock), 0);
  }
  PageLockRecord* lock;
  EXPECT_EQ(tarnex_LockPages(device.fd, 0x1000, ~Word{0}, &lock), -EINVAL);
  device.answer = [](std::uint32_t, void*) { return -EACCES; };
  EXPECT_EQ(tarnex_LockPages(device.fd, 0x1000, 1, &lock), -EACCES);
}

TEST(KernelInterface, KernelReleaseThatGrowsBetweenTheCalls) {
  FakeDevice device;
  std::string release = "5.1";
  device.answer = [&](std::uint32_t, void* record) {
    auto* info = static_cast<KernelInfoRecord*>(record);
    if (info->release) std::memcpy(info->release, release.data(), std::min<Word>(info->releaseLength, release.size()));
    *info = {release.size(), info->release, 1, 2, 4096, 0, 1, 0x97000000};
    if (release.size()) release += "-more";
    return 0;
  };
  KernelInfo* info;
  ASSERT_EQ(tarnex_GetKernelInfo(device.fd, &info), 0);
  EXPECT_STREQ(info->release, "5.1");
  EXPECT_EQ(info->boardCode, 0x97000000u);
  tarnex_FreeKernelInfo(info);
  release.clear();
  ASSERT_EQ(tarnex_GetKernelInfo(device.fd, &info), 0);
  EXPECT_EQ(info->release, nullptr);
  tarnex_FreeKernelInfo(info);
}

TEST(KernelInterface, LongParameterTextIsTruncated) {
  FakeDevice device;
  device.answer = [](std::uint32_t, void* record) {
    EXPECT_EQ(std::string(static_cast<char*>(record)), std::string(255, 'x'));
    return 0;
  };
  EXPECT_EQ(tarnex_ModuleParm(device.fd, std::string(300, 'x').c_str()), 0);
  EXPECT_EQ(device.calls, 1);
}

TEST(KernelInterface, HardwareLockRetriesOnlyTransientErrors) {
  FakeDevice device;
  const int errors[] = {-EINTR, -EAGAIN, -EBUSY, 0};
  device.answer = [&](std::uint32_t, void*) { return errors[device.calls - 1]; };
  EXPECT_EQ(tarnex_LockHardware(device.fd, 3), 0);
  EXPECT_EQ(device.calls, 4);
  device.answer = [](std::uint32_t, void*) { return -ENOTTY; };
  EXPECT_EXIT(tarnex_LockHardware(device.fd, 3), testing::ExitedWithCode(-ENOTTY & 0xFF), "");
  EXPECT_EXIT(tarnex_UnlockHardware(device.fd, 3), testing::ExitedWithCode(255), "");
}

// Must be the last test: the result is remembered for the rest of the process.
TEST(KernelInterface, UnsupportedAreaCheckIsNotRepeated) {
  FakeDevice device;
  device.answer = [](std::uint32_t, void*) { return -EFAULT; };
  EXPECT_EQ(tarnex_VerifyArea(device.fd, 1, 1, 0), -EFAULT);
  device.answer = [](std::uint32_t, void*) { return -EINVAL; };
  EXPECT_EQ(tarnex_VerifyArea(device.fd, 1, 1, 0), 0);
  EXPECT_EQ(tarnex_VerifyArea(device.fd, 1, 1, 0), 0);
  EXPECT_EQ(device.calls, 2);
}

}  // namespace
