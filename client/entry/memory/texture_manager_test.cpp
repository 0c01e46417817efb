// Surfaces that processes share. Two managers with connections of their own simulate two processes.
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <map>
#include <thread>
#include <vector>

#include "abi/ioctl_numbers.h"
#include "client/context/entry/device.h"
#include "client/entry/memory/shared_segments.h"
#include "client/entry/submission/fake_device.h"
#include "client/entry/submission/qs_connection.h"
#include "client/testing/test_context.h"

namespace {

constexpr std::uint32_t page = 4096;

struct Process {
  RingControlBlock control{};
  DRMConnection connection{};
  QSConnection qs{};
  SurfaceManager manager{};

  Process(int fd, std::uint32_t client) {
    connection.fd = fd;
    connection.control = &control;
    connection.state = &control.ring;
    qs.connection = &connection;
    qs.clientId = client;
    manager.qs = &qs;
    __TNXTexMgrCreateSharedMemory(&manager);
    manager.device = static_cast<std::uint32_t>(getpid());  // segment names that no other test run uses
  }
  ~Process() {
    for (SharedSegment* segment = manager.segments; segment; segment = segment->next)
      headerOf(segment).newest = noOffset;  // no longer needed
    __TNXTexMgrDeleteSharedMemory(&manager);
  }
};

// An owner like a texture: it knows its surface, and counts how often the memory was lost.
struct Owner {
  ManagedSurface* surface = nullptr;
  int lost = 0;
  SurfaceManager* manager = nullptr;
};
const SurfaceOps plainOps{.lost = [](ContextRecord*, void* owner) { static_cast<Owner*>(owner)->lost++; },
                          .surface = [](void* owner) { return static_cast<Owner*>(owner)->surface; },
                          .attach = [](void* owner, ManagedSurface* s) { static_cast<Owner*>(owner)->surface = s; }};
// Saves its contents and then deletes the surface, as buffer objects do.
int evict(ContextRecord* ctx, void* owner) {
  auto* self = static_cast<Owner*>(owner);
  return __TNXTexMgrDeleteObject(ctx, self->manager, self->surface);
}

class TextureManager : public testing::Test {
 protected:
  TextureManager() {
    device.answer = [this](std::uint32_t number, void* record) {
      auto* request = static_cast<BufferRequest*>(record);
      if (number == ioctls::allocBuffer) {
        const auto size = (static_cast<std::uint32_t>(request->size) + page - 1) / page * page;
        if (size > room) return -ENOMEM;
        room -= size;
        request->handle = next;
        request->alignment = 0x1000000 + next;
        buffers[next] = size;
        next += size;
      } else if (number == ioctls::freeBuffer) {
        const auto buffer = buffers.find(static_cast<std::uint32_t>(request->handle));
        if (buffer == buffers.end()) return -EINVAL;
        room += buffer->second;
        buffers.erase(buffer);
      }
      return 0;
    };
  }

  void give(Process& process, Owner& owner, std::uint32_t size, const SurfaceOps& ops = plainOps) {
    owner.manager = &process.manager;
    ASSERT_TRUE(__TNXTexMgrCreateObject(&process.manager, ctx.get(), &ops, &owner, &owner.surface));
    ASSERT_TRUE(__TNXTexMgrAllocMem(&process.manager, ctx.get(), owner.surface, size, typeVisible));
    owner.surface->residency = 1;
  }

  TestContext ctx;
  FakeDevice device{64 * page};
  std::uint32_t room = 16 * page, next = page;
  std::map<std::uint32_t, std::uint32_t> buffers;
  Process ours{device.fd, 7}, theirs{device.fd, 8};
};

TEST_F(TextureManager, MergesFreedBlocks) {
  SharedSegment* segment;
  constexpr std::uint32_t largest = 1'048'552;
  EXPECT_EQ(__TNXTexMgrSHMmalloc(&ours.manager, largest + 1, &segment), nullptr);
  void* blocks[4];
  for (void*& block : blocks) block = __TNXTexMgrSHMmalloc(&ours.manager, 64, &segment);
  for (const int i : {1, 3, 2, 0}) __TNXTexMgrSHMfree(&ours.manager, blocks[i]);
  void* whole = __TNXTexMgrSHMmalloc(&ours.manager, largest, &segment);
  ASSERT_NE(whole, nullptr);
  EXPECT_EQ(segment->number, 0u);
  __TNXTexMgrSHMmalloc(&ours.manager, 8, &segment);
  EXPECT_EQ(segment->number, 1u);
}

// Full shared memory must be detected at allocation, not by a write to a missing page.
TEST_F(TextureManager, AllocatesAllPagesOfASegment) {
  constexpr std::size_t blockBytes = 512;
  SharedSegment* segment;
  ASSERT_NE(__TNXTexMgrSHMmalloc(&ours.manager, 8, &segment), nullptr);
  struct stat file {};
  ASSERT_EQ(fstat(segment->fd, &file), 0);
  EXPECT_GE(static_cast<std::size_t>(file.st_blocks) * blockBytes, segment->length);
}

TEST_F(TextureManager, EvictsTheLeastRecentlyUsedSurface) {
  Owner owners[4];
  for (Owner& owner : owners) give(ours, owner, 4 * page);
  EXPECT_EQ(room, 0u);
  __TNXTexMgrSetLRU(&ours.manager, owners[0].surface);
  owners[1].surface->state += surfaceLock;
  owners[3].surface->residency = 0;
  EXPECT_TRUE(__TNXTexMgrFreeAllNotResident(ctx.get(), &ours.manager));
  EXPECT_EQ(owners[3].lost, 1);
  EXPECT_TRUE(__TNXTexMgrFreeOfSize(ctx.get(), &ours.manager, 1));
  EXPECT_EQ(owners[2].lost, 1);
  EXPECT_EQ(owners[0].lost, 0);
  EXPECT_TRUE(__TNXTexMgrFreeOfSize(ctx.get(), &ours.manager, 1));
  EXPECT_EQ(owners[0].lost, 1);
  EXPECT_FALSE(__TNXTexMgrFreeOfSize(ctx.get(), &ours.manager, 1));
  EXPECT_EQ(room, 12 * page);
  for (Owner& owner : owners) EXPECT_TRUE(__TNXTexMgrDeleteObject(ctx.get(), &ours.manager, owner.surface));
  EXPECT_EQ(room, 16 * page);
}

// Programs create thousands of them, and a system call for each would take longer than everything else.
TEST_F(TextureManager, SuballocatesSmallSurfaces) {
  constexpr std::uint32_t all = 160 * page;
  room = all;
  Owner owners[40];
  for (Owner& owner : owners) give(ours, owner, &owner == owners ? 9 * page : 1000);
  EXPECT_EQ(buffers.size(), 1u);
  const auto write = [&](Owner& owner, std::uint32_t value) {
    ASSERT_TRUE(__TNXTexMgrMapMem(&ours.manager, owner.surface));
    *static_cast<std::uint32_t*>(tnxX11SurfaceAddresses(owner.surface).cpu) = value;
  };
  for (Owner& owner : owners) write(owner, owner.surface->chipAddress);
  __TNXTexMgrUnmapMem(&ours.manager, owners[1].surface);
  __TNXTexMgrDeleteObject(ctx.get(), &ours.manager, owners[2].surface);
  __TNXTexMgrDeleteObject(ctx.get(), &ours.manager, owners[0].surface);
  give(ours, owners[0], 8 * page);  // where the first one was
  give(ours, owners[2], 17 * page);
  EXPECT_EQ(buffers.size(), 2u);
  write(owners[0], owners[0].surface->chipAddress);
  for (Owner& owner : owners) {
    if (&owner == &owners[2]) continue;
    ASSERT_TRUE(__TNXTexMgrMapMem(&ours.manager, owner.surface));
    EXPECT_EQ(*static_cast<std::uint32_t*>(tnxX11SurfaceAddresses(owner.surface).cpu), owner.surface->chipAddress);
  }
  for (Owner& owner : owners) __TNXTexMgrDeleteObject(ctx.get(), &ours.manager, owner.surface);
  EXPECT_EQ(room, all);
}

TEST_F(TextureManager, LeavesSurfacesOfOtherProcessesAlone) {
  Owner mine, other;
  give(ours, mine, 4 * page);
  give(theirs, other, 8 * page);
  EXPECT_FALSE(__TNXTexMgrFreeOfSizeNotOurs(ctx.get(), &ours.manager, 8 * page));
  EXPECT_TRUE(__TNXTexMgrFreeOfSize(ctx.get(), &ours.manager, 16 * page));
  EXPECT_EQ(other.lost, 0);
  EXPECT_EQ(room, 8 * page);

  // The other process dies, and the kernel reports it to the next one that starts.
  const std::uint32_t before = headerOf(ours.manager.segments).newest;
  __TNXTexMgrDeleteAllOfProcess(&ours.manager, 8);
  EXPECT_NE(headerOf(ours.manager.segments).newest, before);
  __TNXTexMgrDeleteObject(ctx.get(), &ours.manager, mine.surface);
  EXPECT_EQ(headerOf(ours.manager.segments).newest & noOffset, noOffset);
}

TEST_F(TextureManager, LetsOwnersSaveTheirContents) {
  SurfaceOps ops = plainOps;
  ops.evict = evict;
  Owner owners[3];
  for (Owner& owner : owners) give(ours, owner, 4 * page, ops);
  EXPECT_TRUE(__TNXTexMgrFreeOfSize(ctx.get(), &ours.manager, 8 * page));
  EXPECT_EQ(owners[0].surface, nullptr);
  EXPECT_EQ(owners[1].surface, nullptr);
  EXPECT_NE(owners[2].surface, nullptr);
  EXPECT_EQ(room, 12 * page);
}

TEST_F(TextureManager, KeepsMemoryUntilItsLastUseIsComplete) {
  Owner owner;
  give(ours, owner, page);
  TestContext other;
  TimeStampTracker* tracker = __glZOXAllocTimeStampTracker(other.get());
  __TNXTexMgrSurfaceTimeStampUpdate(owner.surface, tracker);
  EXPECT_FALSE(__TNXTexMgrWaitForSurface(&ours.manager, owner.surface));
  EXPECT_FALSE(__TNXTexMgrFree(ctx.get(), &ours.manager, owner.surface)) << "another context has not submitted its use";

  // The owner can be deleted; the memory stays until its last use is complete.
  __TNXTexMgrDeleteObject(ctx.get(), &ours.manager, owner.surface);
  EXPECT_EQ(owner.surface, nullptr);
  EXPECT_EQ(room, 15 * page);
  tracker->pending = false;
  tracker->stamp = 5;
  ours.control.completed = 5;
  EXPECT_TRUE(__TNXTexMgrFreeAllNotResident(ctx.get(), &ours.manager));
  EXPECT_EQ(room, 16 * page);
  EXPECT_EQ(headerOf(ours.manager.segments).newest & noOffset, noOffset);
  __glZOXReleaseTimeStampTracker(tracker);
}

// A program draws with a texture, submits that, and gives the texture new images while the chip is still busy.
TEST_F(TextureManager, KeepsDeletedSurfacesWhileTheChipReadsThem) {
  Owner owner;
  give(ours, owner, page);
  ctx->chipContext.commands.lastSubmitted = 5;
  ours.control.completed = 4;
  TimeStampTracker* nextBuffer = __glZOXAllocTimeStampTracker(ctx.get());
  __TNXTexMgrSurfaceTimeStampUpdate(owner.surface, nextBuffer);
  __TNXTexMgrDeleteObject(ctx.get(), &ours.manager, owner.surface);
  EXPECT_EQ(owner.surface, nullptr);
  EXPECT_EQ(room, 15 * page);
  std::thread chip([this] { __atomic_store_n(&ours.control.completed, 5, __ATOMIC_RELEASE); });
  EXPECT_TRUE(freeAbandonedSurfaces(ctx.get(), &ours.manager, true));
  EXPECT_EQ(ours.control.completed, 5);
  EXPECT_EQ(room, 16 * page);
  chip.join();
  __glZOXReleaseTimeStampTracker(nextBuffer);
}

TEST_F(TextureManager, SurvivesCorruptSharedMemory) {
  Owner owners[3];
  for (Owner& owner : owners) give(ours, owner, page);
  std::vector<std::uint32_t> nonsense = {0, 5, 0xFFFFF8, owners[0].surface->newer, ~0u};
  for (const std::uint32_t link : nonsense) {
    const ManagedSurface saved = *owners[1].surface;
    owners[1].surface->newer = owners[1].surface->older = link;
    owners[1].surface->local = link;
    __TNXTexMgrFreeAllNotResident(ctx.get(), &ours.manager);
    __TNXTexMgrMapMem(&ours.manager, owners[1].surface);
    *owners[1].surface = saved;
  }
  SharedSegment* segment;
  headerOf(ours.manager.segments).nextFree = 0xFFFFF0;
  headerOf(ours.manager.segments).freeSize = ~0u;
  EXPECT_NE(__TNXTexMgrSHMmalloc(&ours.manager, 64, &segment), nullptr);
  EXPECT_EQ(segment->number, 1u);
}

}  // namespace
