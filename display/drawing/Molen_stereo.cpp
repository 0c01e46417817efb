// Quad-buffer stereo: the overlay scaler displays the front buffer where a window is painted in the key colour, and the
// display controller signals to the glasses which eye's buffer it displays.
#include "display/drawing/engine_packets.h"
#include "display/pieces.h"
#include "xf86xaa.h"

extern "C" {

void QBS_EnableStereo(XScreen* screen, int on) {
  MolenScreenPrivate* record = screenRecord(screen);
  const ScreenRegisters io(screen);
  const std::uint32_t value = io.read(regDisplayLayout1);
  record->ModeReg.reg0228 =
      on ? (value & 0xFFF3FFFF) | static_cast<std::uint32_t>(record->QBSSyncMode) << 18 : value & 0xFFE1FFFF;
  io.write(regDisplayLayout1, record->ModeReg.reg0228);
}

void QBS_EnableOverlay(XScreen* screen, int on) {
  const MolenScreenPrivate* record = screenRecord(screen);
  if (!on) return TARNEX_HideOverlay(screen);
  if (record->DesktopMode > DESKTOP_CLONE || entityRecord(screen)->HasSecondary) return;
  const BufferDescriptor& front = record->frontBuffer;
  TARNEX_ShowOverlay(screen, 0, 0, static_cast<int>(front.width), static_cast<int>(front.height), 0,
                     static_cast<int>(front.pitch / 2));
}

void QBS_FinishInit(XServerScreen* running) {
  constexpr std::uint32_t divider = 3 << 8;
  ScreenRegisters(running->driver).changePll(pllClocks1, ~divider, 0);
  QBS_EnableOverlay(running->driver, 1);
}

void QBS_MakeTrans(XServerScreen* running, int count, const XBox* boxes) {
  constexpr std::uint32_t key = 0xFF00FF01;
  const MolenScreenPrivate* record = screenRecord(running->driver);
  for (const XBox* box = boxes; box != boxes + count; box++)
    EnginePackets(record, EnginePackets::fillWords).fill(0x00F036D2, record->stereoDesktop.pitchOffset, key, *box);
  record->accel->NeedToSync = 1;
}
}
