#include <dlfcn.h>
#include <gtest/gtest.h>
#include <xf86drm.h>

#include <cstdlib>
#include <cstring>
#include <string>

#include "client/entry/screens/screen.h"

// Included last: its macros break the standard library's headers.
#include <X11/Xlibint.h>

namespace {

// The X server, the device and the GL library. The call named in `failing` fails.
struct FakeServer {
  std::string failing;
  int mapped = 0, opened = 0, connected = 0;
  DRIUtilScreen* screen = nullptr;

  bool works(const char* call) const { return failing != call; }
  static inline FakeServer* current = nullptr;
};

template <class Function>
Function real(const char* name) {
  return reinterpret_cast<Function>(dlsym(RTLD_NEXT, name));
}

struct DriScreen : testing::Test {
  FakeServer server;
  Screen x{};
  _XDisplay display{};
  DriScreenRecord record{};
  DriverRoutines routines{};

  DriScreen() {
    FakeServer::current = &server;
    x.width = 640, x.height = 480;
    display.screens = &x;
    display.nscreens = 1;
    routines.initDriver = [](DRIUtilScreen*) -> int { return FakeServer::current->works("InitDriver"); };
  }
  ~DriScreen() override { FakeServer::current = nullptr; }
};

}  // namespace

// These replace the real functions in the whole test program, including the driver.
extern "C" {
int XF86DRIQueryDirectRenderingCapable(_XDisplay*, int, int* capable) {
  *capable = FakeServer::current->works("capable");
  return 1;
}
int XF86DRIOpenConnection(_XDisplay*, int, Word*, char** busId) {
  *busId = strdup("PCI:1:0:0");
  FakeServer::current->connected++;
  return 1;
}
int XF86DRICloseConnection(_XDisplay*, int) { return FakeServer::current->connected--; }
int XF86DRIAuthConnection(_XDisplay*, int, std::uint32_t) {
  return FakeServer::current->works("XF86DRIAuthConnection");
}
int XF86DRIGetClientDriverName(_XDisplay*, int, int*, int*, int*, char** name) {
  *name = strdup("mirvo");
  return 1;
}
int XF86DRIGetDeviceInfo(_XDisplay*, int, Word*, int*, int* size, int*, int*, void** block) {
  *size = 4096;
  *block = std::malloc(100);
  return 1;
}
int drmOpen(const char* name, const char* busId) {
  if (!FakeServer::current) return real<decltype(&drmOpen)>("drmOpen")(name, busId);
  if (!FakeServer::current->works("drmOpen")) return -EACCES;
  FakeServer::current->opened++;
  return 1000;
}
int drmClose(int fd) {
  if (!FakeServer::current) return real<decltype(&drmClose)>("drmClose")(fd);
  return --FakeServer::current->opened;
}
int drmGetMagic(int fd, drm_magic_t* magic) {
  if (!FakeServer::current) return real<decltype(&drmGetMagic)>("drmGetMagic")(fd, magic);
  return FakeServer::current->works("drmGetMagic") ? 0 : -1;
}
int drmMap(int fd, drm_handle_t handle, drmSize size, drmAddressPtr address) {
  if (!FakeServer::current) return real<decltype(&drmMap)>("drmMap")(fd, handle, size, address);
  if (!FakeServer::current->works(size == sizeof(Sarea) ? "drmMap of sarea" : "drmMap of framebuffer")) return -1;
  *address = std::malloc(size);
  FakeServer::current->mapped++;
  return 0;
}
int drmUnmap(drmAddress address, drmSize size) {
  if (!FakeServer::current) return real<decltype(&drmUnmap)>("drmUnmap")(address, size);
  std::free(address);
  return --FakeServer::current->mapped;
}
}

namespace {

TEST_F(DriScreen, ReleasesEverythingWhenCreationFails) {
  const std::pair<const char*, std::string> failures[] = {
      {"capable", ""},
      {"drmOpen",
       "libGL error: failed to open DRM: Permission denied\n"
       "libGL error: reverting to (slow) indirect rendering\n"},
      {"drmGetMagic", "libGL error: drmGetMagic failed\n"},
      {"XF86DRIAuthConnection", "libGL error: XF86DRIAuthConnection failed\n"},
      {"drmMap of framebuffer", "libGL error: drmMap of framebuffer failed\n"},
      {"drmMap of sarea", "libGL error: drmMap of sarea failed\n"},
      {"InitDriver", "libGL error: InitDriver failed\n"},
  };
  for (const auto& [call, message] : failures) {
    server.failing = call;
    testing::internal::CaptureStderr();
    EXPECT_EQ(__driUtilCreateScreen(&display, 0, &record, 0, nullptr, &routines), nullptr) << call;
    EXPECT_EQ(testing::internal::GetCapturedStderr(), message);
    EXPECT_EQ(server.mapped + server.opened + server.connected, 0) << call;
  }
}

TEST_F(DriScreen, IsDestroyedByItsCallback) {
  DRIUtilScreen* screen = __driUtilCreateScreen(&display, 0, &record, 0, nullptr, &routines);
  ASSERT_NE(screen, nullptr);
  EXPECT_EQ(screen->width, 640);
  EXPECT_EQ(screen->drmMajor, -1) << "the device does not tell its version";
  record.destroyScreen(&display, 0, screen);
  EXPECT_EQ(server.mapped + server.opened, 0);
}

TEST(DisplayDriver, MustMatchTheClientDriver) {
  DRIUtilScreen screen{};
  screen.ddxMajor = 8, screen.ddxMinor = 14;
  const auto refusal = [&screen](int size) {
    screen.ddxSize = size;
    testing::internal::CaptureStderr();
    EXPECT_FALSE(tnxX11InitScreenPrivate(&screen));
    return testing::internal::GetCapturedStderr();
  };
  EXPECT_EQ(refusal(752), "ERROR: DDX driver parameter mismatch: got 752 bytes, but expected 872 bytes.\n");
  EXPECT_EQ(refusal(sizeof(DDXParameterBlock)),
            "ERROR: version mismatch - 2D module [8.14.0] incompatible with OGL client module [8.13.4].\n");
}

}  // namespace
