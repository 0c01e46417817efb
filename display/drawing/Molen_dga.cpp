// DGA: direct access to the frame buffer for one client, with its own modes.
#include <cstring>

#include "abi/ring.h"
#include "display/display_registers.h"
#include "display/pieces.h"
#include "display/screen/bounded_wait.h"
#include "xf86xaa.h"

namespace {

constexpr int serverScreens = 16;
MolenLayout SavedLayouts[serverScreens];

constexpr int copyRop = 3, noColour = -1;
constexpr unsigned allPlanes = ~0u;

bool fills(const XAccel* draw) { return draw && draw->SetupForSolidFill && draw->SubsequentSolidFillRect; }
bool copies(const XAccel* draw) {
  return draw && draw->SetupForScreenToScreenCopy && draw->SubsequentScreenToScreenCopy;
}

// Without direct rendering only the desktop's own record is filled in.
const BufferDescriptor& frontOf(const MolenScreenPrivate* record) {
  const BufferDescriptor& shared = record->ddxParameters.frontBuffer;
  return shared.size ? shared : record->frontBuffer;
}

int flagsFor(const MolenScreenPrivate* record, const XMode* mode, bool pixmap) {
  int flags = X_DGA_CONCURRENT | (pixmap ? X_DGA_PIXMAP : 0);
  if (record->accel) {
    if (fills(record->accel)) flags |= X_DGA_FILL;
    if (copies(record->accel)) flags |= X_DGA_BLIT | X_DGA_BLIT_TRANSPARENT;
    if (flags & (X_DGA_FILL | X_DGA_BLIT | X_DGA_BLIT_TRANSPARENT | X_DGA_PIXMAP)) flags &= ~X_DGA_CONCURRENT;
  }
  if (mode->Flags & X_MODE_DOUBLE_SCAN) flags |= X_DGA_DOUBLE_SCAN;
  if (mode->Flags & X_MODE_INTERLACE) flags |= X_DGA_INTERLACED;
  return flags;
}

// Blanks or unblanks the displays of each controller.
void blank(XScreen* screen, bool dark) {
  const MolenScreenPrivate* record = screenRecord(screen);
  const ScreenRegisters io(screen);
  const auto set = [&](std::uint32_t reg, std::uint32_t bits) { io.change(reg, ~bits, dark ? bits : 0); };
  const int kind = record->DisplayType;
  const bool known = kind == DISPLAY_CRT || isPanel(kind);
  if (!record->IsSecondary) {
    if (kind == DISPLAY_PANEL) set(regPanelPower, 2);
    if (known) set(regDisplayOutput1, 0x700);
  }
  if (record->IsSecondary ? dark || known : record->Clone) set(regDisplayControl2, 0x30800000);
}

void useLayout(MolenScreenPrivate* record, const XDgaMode* mode) {
  MolenLayout& layout = record->CurrentLayout;
  const int bytes = mode->bitsPerPixel / 8;
  layout.bitsPerPixel = mode->bitsPerPixel;
  layout.depth = mode->depth;
  layout.displayWidth = mode->bytesPerScanline / bytes;
  layout.pixel_bytes = bytes;
  layout.pixel_code = mode->bitsPerPixel == 16 ? mode->depth : mode->bitsPerPixel;
}

// Initialises the engine for the new layout. The ring must be stopped meanwhile.
void restartEngine(XScreen* screen) {
  MolenScreenPrivate* record = screenRecord(screen);
  const bool ring = record->directRenderingInited && !record->IsSecondary;
  if (ring) {
    DRILock(screen->running, X_DRI_LOCK_QUIESCENT | X_DRI_LOCK_FLUSH_ALL);
    if (record->accelOn) TNXStartCP(record, 0);
  }
  if (!record->directRenderingEnabled) MolenEngineInit(screen);
  if (!ring) return;
  if (record->accelOn) TNXStartCP(record, 1);
  DRIUnlock(screen->running);
}

void copyRectangle(XScreen* screen, int sx, int sy, int w, int h, int dx, int dy, int transparent) {
  const XAccel* draw = screenRecord(screen)->accel;
  draw->SetupForScreenToScreenCopy(screen, sx < dx && sy == dy ? -1 : 1, sy >= dy ? 1 : -1, copyRop, allPlanes,
                                   transparent);
  draw->SubsequentScreenToScreenCopy(screen, sx, sy, dx, dy, w, h);
}

}  // namespace

extern "C" {

void Molen_DGABlank(XScreen* screen) { blank(screen, true); }
void Molen_DGAUnblank(XScreen* screen) { blank(screen, false); }

int Molen_DGAOpenFramebuffer(XScreen* screen, char** name, unsigned long* address, int* size, int* offset, int* flags) {
  MolenScreenPrivate* record = screenRecord(screen);
  Molen_DGABlank(screen);
  const BufferDescriptor& front = frontOf(record);
  *name = nullptr;
  *address = front.busAddress ? front.busAddress : front.offset;
  *size = static_cast<int>(front.size);
  *offset = *flags = 0;
  return record->dgaFramebufferOpen = 1;
}

int Molen_DGASetMode(XScreen* screen, XDgaMode* mode) {
  MolenScreenPrivate* record = screenRecord(screen);
  const int index = screen->index;
  MolenLayout& saved = SavedLayouts[index % serverScreens];
  if (mode) {
    if (!record->dgaLayoutSaved) saved = record->CurrentLayout;
    record->dgaLayoutSaved = 1;
    useLayout(record, mode);
    MolenSwitchMode(index, mode->mode, 0);
  } else if (record->dgaLayoutSaved) {
    record->CurrentLayout = saved;
    screen->currentMode = saved.mode;
    MolenSwitchMode(index, saved.mode, 0);
  }
  restartEngine(screen);
  if (!mode) {
    MolenAdjustFrame(index, 0, 0, 0);
    record->dgaLayoutSaved = 0;
  }
  Molen_DGAUnblank(screen);
  return 1;
}

void Molen_DGASetViewport(XScreen* screen, int x, int y, int flags) {
  MolenAdjustFrame(screen->index, x, y, flags);
  screenRecord(screen)->dgaViewportStatus = 0;
}
int Molen_DGAGetViewport(XScreen* screen) { return screenRecord(screen)->dgaViewportStatus; }

void Molen_DGAWaitForIdle(XScreen* screen) {
  TNXMDelay(500);
  const ScreenRegisters io(screen);
  waitUntil(
      screen->index, "the 2D engine", [&] { return !(io.read(regEngineStatus) & engineBusy); }, engineTimeout);
  MolenEngineFlush(screen);
}

void Molen_DGAFillRect(XScreen* screen, int x, int y, int w, int h, unsigned long colour) {
  XAccel* draw = screenRecord(screen)->accel;
  draw->SetupForSolidFill(screen, static_cast<int>(colour), copyRop, allPlanes);
  draw->SubsequentSolidFillRect(screen, x, y, w, h);
  draw->NeedToSync = 1;
}
void Molen_DGABlitRect(XScreen* screen, int sx, int sy, int w, int h, int dx, int dy) {
  copyRectangle(screen, sx, sy, w, h, dx, dy, noColour);
  screenRecord(screen)->accel->NeedToSync = 1;
}
void Molen_DGABlitTransRect(XScreen* screen, int sx, int sy, int w, int h, int dx, int dy, unsigned long transparent) {
  copyRectangle(screen, sx, sy, w, h, dx, dy, static_cast<int>(transparent));
  MolenScreenPrivate* record = screenRecord(screen);
  if (record->CurrentLayout.bitsPerPixel == screen->bitsPerPixel) record->accel->NeedToSync = 1;
}

XDgaMode* MolenSetupDGAMode(XScreen* screen, XDgaMode* modes, int* count, int bitsPerPixel, int depth, int pixmap,
                            int secondPitch, std::uint32_t red, std::uint32_t green, std::uint32_t blue, int visual) {
  const MolenScreenPrivate* record = screenRecord(screen);
  const BufferDescriptor& front = frontOf(record);
  const int bytes = bitsPerPixel / 8;
  for (;;) {
    XMode* mode = screen->modes;
    do {
      const auto needed = static_cast<std::uint64_t>(bytes) * static_cast<std::uint64_t>(screen->displayWidth) *
                          static_cast<std::uint64_t>(mode->VDisplay);
      if ((secondPitch && secondPitch == screen->displayWidth) || needed > front.size) continue;
      auto* grown = static_cast<XDgaMode*>(xf86malloc(static_cast<unsigned long>(*count + 1) * sizeof(XDgaMode)));
      if (!grown) break;
      if (modes) std::memcpy(grown, modes, static_cast<std::size_t>(*count) * sizeof(XDgaMode));
      xf86free(modes);
      modes = grown;
      const int pitch = secondPitch ? secondPitch : screen->displayWidth, line = bytes * pitch;
      const int lines = static_cast<int>(front.size) / line;
      modes[(*count)++] = {.mode = mode,
                           .flags = flagsFor(record, mode, pixmap),
                           .byteOrder = 0,
                           .depth = depth,
                           .bitsPerPixel = bitsPerPixel,
                           .redMask = red,
                           .greenMask = green,
                           .blueMask = blue,
                           .visualClass = visual,
                           .viewportWidth = mode->HDisplay,
                           .viewportHeight = mode->VDisplay,
                           .xViewportStep = 8,
                           .yViewportStep = 1,
                           .viewportFlags = 2,
                           .maxViewportX = pitch - mode->HDisplay,
                           .maxViewportY = lines - mode->VDisplay,
                           .offset = 0,
                           .address = front.busAddress ? front.busAddress : front.offset,
                           .bytesPerScanline = line,
                           .imageWidth = pitch,
                           .imageHeight = lines,
                           .pixmapWidth = pitch,
                           .pixmapHeight = lines};
    } while ((mode = mode->next) != screen->modes);
    if (!secondPitch) return modes;
    secondPitch = 0;
  }
}

int MolenDGAInit(XServerScreen* running) {
  XScreen* screen = running->driver;
  MolenScreenPrivate* record = screenRecord(screen);
  const bool same = screen->bitsPerPixel == 32;
  XDgaMode* modes = nullptr;
  int count = 0;
  for (const int visual : {X_TRUE_COLOR, X_DIRECT_COLOR})
    modes = MolenSetupDGAMode(screen, modes, &count, 32, 24, same, same ? screen->displayWidth : 0, 0xFF0000, 0xFF00,
                              0xFF, visual);
  record->dgaModes = modes;
  record->dgaModeCount = count;
  XDgaFunctions& functions = record->dgaFuncs = {.OpenFramebuffer = Molen_DGAOpenFramebuffer,
                                                 .SetMode = Molen_DGASetMode,
                                                 .SetViewport = Molen_DGASetViewport,
                                                 .GetViewport = Molen_DGAGetViewport};
  if (record->accel) functions.Sync = Molen_DGAWaitForIdle;
  if (fills(record->accel)) functions.FillRect = Molen_DGAFillRect;
  if (copies(record->accel)) {
    functions.BlitRect = Molen_DGABlitRect;
    functions.BlitTransRect = Molen_DGABlitTransRect;
  }
  return DGAInit(running, &functions, modes, count);
}
}
