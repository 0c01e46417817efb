// The driver's side of a screen: checks the display driver's version and opens the connection to the card.
#include <X11/Xlib.h>
#include <sys/stat.h>
#include <unistd.h>
#include <xf86drm.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>
#include <vector>

#include "client/context/context.h"
#include "client/context/current_context.h"
#include "client/context/entry/locks.h"
#include "client/context/entry/pbuffer.h"
#include "client/entry/drawables/dri_drawables.h"
#include "client/entry/drawables/frame_rate.h"
#include "client/entry/drawables/window_probe.h"
#include "client/entry/screens/screen.h"
#include "client/entry/submission/drm_ring.h"
#include "client/entry/submission/kernel_interface.h"

namespace {

constexpr int driverMajor = 8, driverMinor = 13, driverPatch = 4;

bool bindToGlLibrary() {
  if (tnx_glapi.version == glapiVersion) return true;
  if (tnx_glapi.version) {
    std::fputs("mirvo: GL and DRI librarys do not match - wrong version information\n", stderr);
    return false;
  }
  if (std::getenv("LIBGL_DEBUG"))
    std::fputs("mirvo: libGL version undetermined - OpenGL module is using glapi fallback\n", stderr);
  tnx_glapi.version = glapiVersion;
  return true;
}

bool fitsDisplayDriver(const DRIUtilScreen* util) {
  constexpr int expected = sizeof(DDXParameterBlock);
  if (util->ddxSize != expected) {
    std::fprintf(stderr, "ERROR: DDX driver parameter mismatch: got %i bytes, but expected %i bytes.\n", util->ddxSize,
                 expected);
    return false;
  }
  if (util->ddxMajor == driverMajor && util->ddxMinor == driverMinor) return true;
  std::fprintf(stderr,
               "ERROR: version mismatch - 2D module [%d.%d.%d] incompatible with OGL client module [%d.%d.%d].\n",
               util->ddxMajor, util->ddxMinor, util->ddxPatch, driverMajor, driverMinor, driverPatch);
  return false;
}

bool hasPrivateExtension(DRIUtilScreen* util) {
  const int result = tnxX11DRICheckExtension(util);
  if (!result) return true;
  std::fputs("ERROR: Could not init extension \"VAVEDARIVUV\"\n", stderr);
  static constexpr const char* reasons[] = {"Incompatible version of extension interface.\n",
                                            "X11 does not know about this extension.\n", "X11 protocoll error.\n"};
  if (result >= 1 && result <= 3)
    std::fputs(reasons[result - 1], stderr);
  else
    std::fprintf(stderr, "Unknown fault reason, result=%i.\n", result);
  return false;
}

ScreenPrivate* allScreens;

bool isSameCard(const ScreenPrivate* screen, const DRIUtilScreen* util) {
  struct stat known, wanted;
  return screen->process == getpid() && screen->util->number == util->number && !fstat(screen->util->fd, &known) &&
         !fstat(util->fd, &wanted) && known.st_rdev == wanted.st_rdev &&
         !std::memcmp(screen->ddx, util->ddx, sizeof *util->ddx);
}

void freeScreen(ScreenPrivate* screen) {
  const int fd = screen->util->fd;
  for (int i = SCREEN_FRONT; i < screenBufferCount; i++)
    if (screen->maps[i] && screen->maps[i] != screen->frameBuffer)
      drmUnmap(screen->maps[i], (screen->ddx->*screenBufferDescriptors[i]).size);
  if (screen->connection) {
    tnxX11TermQSConnection(screen);
    tarnex_TermDRM(screen->connection);
  }
  if (screen->registers) drmUnmap(const_cast<std::uint32_t*>(screen->registers), screen->ddx->registerSize);
  // Freed last: until now, the hardware lock may have been taken with this id.
  if (screen->mutexId) tarnex_FreeMutex(fd, screen->mutexId);
  std::free(screen->visuals);
  std::free(screen->configs);
  delete screen;
}

int giveUp(ScreenPrivate* screen, const char* message = "") {
  std::fputs(message, stderr);
  freeScreen(screen);
  return 0;
}

bool connect(ScreenPrivate* screen) {
  const DDXParameterBlock& ddx = *screen->ddx;
  const DRMConnectionParams params{screen->util->fd, screen->registers,    ddx.ringControlHandle,
                                   ddx.ringHandle,   ddx.bufferAreaHandle, ddx.bufferCount,
                                   ddx.bufferSize,   ddx.bufferAreaOffset};
  return tarnex_InitDRM(&params, &screen->connection) == 0;
}

void destroyPbuffers(ScreenPrivate* screen, Display* display) {
  for (Pbuffer* const pbuffer : screen->pbuffers) {
    if (pbuffer->window) destroyHiddenWindow(display, pbuffer->window);
    tnxX11FreePbufferSurfaces(screen, pbuffer);
    std::free(pbuffer);
  }
}

}  // namespace

void forgetDisplay(const Display* display) {
  const ProcessLockGuard lock;
  for (const ScreenPrivate* screen = allScreens; screen; screen = screen->another)
    for (DRIUtilScreen* const util : screen->users) {
      if (util->display != display) continue;
      util->display = nullptr;
      forgetPbuffers(util);
    }
}

bool DRIUtilScreen::hasContexts() const {
  const ScreenPrivate* screen = driverPrivate();
  const DRIContextNode* node = screen ? screen->contexts : nullptr;
  while (node && node->util->screen != this) node = node->nextOfScreen;
  return node;
}

extern "C" {

int tnxX11InitScreenPrivate(DRIUtilScreen* util) {
  if (!bindToGlLibrary() || !fitsDisplayDriver(util) || !hasPrivateExtension(util)) return 0;
  util->fullScreen = nullptr;
  auto* screen = new (std::nothrow) ScreenPrivate{};
  if (!screen) return 0;
  screen->util = util;
  screen->ddx = util->ddx;
  const bool hasVisuals = tnxX11GetVisualConfigPrivates(screen);
  const ProcessLockGuard lock;
  for (ScreenPrivate* known = allScreens; known; known = known->another) {
    if (!isSameCard(known, util)) continue;
    known->users.push_back(util);
    util->drawableLockId = known->clientId;
    util->driver = known;
    std::free(screen->visuals);
    delete screen;
    return 1;
  }
  // All lock words start as 0, so it cannot be an id.
  if (!tnxX11GetAsicInfo(util, &screen->asic) || tarnex_GetLockID(util->fd, &screen->clientId) || !screen->clientId)
    return giveUp(screen);
  util->drawableLockId = screen->clientId;
  if (tarnex_AllocMutex(util->fd, &screen->mutexId) || !screen->mutexId) return giveUp(screen);
  if (drmGetMagic(util->fd, &screen->magic)) return giveUp(screen, "mirvo: Failed to get magic number!\n");

  drmAddress registers = nullptr;
  if (drmMap(util->fd, static_cast<drm_handle_t>(util->ddx->registerHandle), util->ddx->registerSize, &registers))
    return giveUp(screen, "mirvo: Failed to map IO registers!\n");
  screen->registers = static_cast<volatile std::uint32_t*>(registers);
  if (!connect(screen)) return giveUp(screen, "mirvo: Failed to initialize DRM connection!\n");
  if (!tnxX11InitQSConnection(screen->connection, screen))
    return giveUp(screen, "mirvo: Failed to initialize QS connection!\n");
  if (!hasVisuals || !tnxX11InitGlobals(screen)) return giveUp(screen, "mirvo: Failed to get visual config info!\n");
  util->driver = screen;
  screen->users = {util};
  screen->process = getpid();
  screen->another = std::exchange(allScreens, screen);
  tnxX11NoContext.dispatch.currentDispatch = const_cast<DispatchTable*>(&__glNopDispatchState);
  armFrameRate();
  return 1;
}

int tnxX11InitDriver(DRIUtilScreen* util) {
  if (!tnxX11InitScreenPrivate(util)) return 0;
  const ProcessLockGuard lock;
  ScreenPrivate* screen = util->driverPrivate();
  if (screen->hooks.version) return 1;  // another connection's
  screen->hooks = {pbufferHooksVersion,   tnxX11CreatePbuffer, tnxX11DestroyPbuffer, tnxX11BindTexImage,
                   tnxX11ReleaseTexImage, tnxX11PbufferAttrib, tnxX11QueryPbuffer,   tnxX11GetReadDrawable};
  return 1;
}

void tnxX11DestroyScreen(DRIUtilScreen* util) {
  const ProcessLockGuard lock;
  ScreenPrivate* screen = util->driverPrivate();
  if (!screen || util->hasContexts()) return;  // the remaining contexts still draw through it
  DRIUtilScreen* const first = screen->util;
  if (screen->users.size() > 1) {
    std::vector<unsigned long> windows;  // copied first: destroying one pbuffer may free others
    for (const Pbuffer* pbuffer : screen->pbuffers)
      if (pbuffer->screen == util) windows.push_back(pbuffer->window);
    for (const unsigned long window : windows) tnxX11DestroyPbuffer(util, window);
    forgetPbuffers(util);  // those that are still in use
    std::erase(screen->users, util);
    if (util != first) util->driver = nullptr;
    return;
  }
  destroyPbuffers(screen, util->display);
  tnxX11FreeGlobals(screen);
  ScreenPrivate** link = &allScreens;
  while (*link != screen) link = &(*link)->another;
  *link = screen->another;
  freeScreen(screen);
  util->driver = nullptr;
  if (util != first) closeScreen(first);
}

}  // extern "C"
