// Screen blanking, and power management of the displays.
#include "display/display_registers.h"
#include "display/pieces.h"

namespace {

void turn(const ScreenRegisters& io, std::uint32_t offset, std::uint32_t bits, bool on) {
  io.change(offset, ~bits, on ? bits : 0);
}

void blankSecond(const ScreenRegisters& io, int display, bool dark) {
  if (display == DISPLAY_CRT || display == DISPLAY_DIGITAL)
    turn(io, regDisplayControl2, 1 << 23, dark);
  else if (isTv(display))
    turn(io, regTvDac, 1, !dark);
}

void blank(XScreen* screen, bool dark) {
  MolenScreenPrivate* record = screenRecord(screen);
  WAIT_FOR_ASIC_IDLE(record);
  const ScreenRegisters io(screen);
  if (record->IsSecondary) return blankSecond(io, record->DisplayType, dark);
  if (record->DisplayType == DISPLAY_PANEL) turn(io, regPanelPower, 2, dark);
  if (record->DisplayType == DISPLAY_CRT || isPanel(record->DisplayType))
    turn(io, regDisplayOutput1, 1 << 10, dark);
  else if (isTv(record->DisplayType))
    turn(io, regTvDac, 1, !dark);
  if (record->Clone) blankSecond(io, record->CloneType, dark);
}

void turnEncoder(const ScreenRegisters& io, bool on) { io.change(regTvEncoder, 0x7FFFFFFC, on ? 0x80000000 : 3); }

// Switches the output of the second controller, which drives a screen of its own or a clone.
void turnSecondOutput(const ScreenRegisters& io, int display, bool on) {
  if (display == DISPLAY_DIGITAL) {
    io.change(regExternalTransmitter, 0xFDFFFFF9, on ? 0x2000004 : 2);
  } else if (isTv(display)) {
    turn(io, regTvDac, 1, on);
    turnEncoder(io, on);
  }
}

// Switching on needs a delay between the two power bits. On notebooks the panel's clock stops while the power is
// switched off.
void turnPanel(XScreen* screen, bool on) {
  const MolenScreenPrivate* record = screenRecord(screen);
  const ScreenRegisters io(screen);
  if (on) {
    io.change(regPanelPower, ~0u, 0x80000);
    TNXMDelay(static_cast<std::uint32_t>(record->PanelPwrDly) * 1000);
    io.change(regPanelPower, ~0u, 1);
    return;
  }
  const std::uint32_t clock = io.pll(pllClocks2);
  if (record->IsMobile) io.setPll(pllClocks2, clock & ~(1u << 14));
  io.change(regPanelPower, 0xFFF7FFFE, 0);
  if (record->IsMobile) io.setPll(pllClocks2, clock);
}

void turnFirstOutput(XScreen* screen, bool on) {
  const ScreenRegisters io(screen);
  const int display = screenRecord(screen)->DisplayType;
  if (display == DISPLAY_DIGITAL) {
    turn(io, regInternalTransmitter, 5, on);
  } else if (display == DISPLAY_PANEL) {
    turnPanel(screen, on);
  } else if (isTv(display)) {
    turn(io, regTvDac, 3, on);
    turnEncoder(io, on);
  }
}

}  // namespace

extern "C" {

void MolenBlank(XScreen* screen) { blank(screen, true); }
void MolenUnblank(XScreen* screen) { blank(screen, false); }

int MolenSaveScreen(XServerScreen* screen, int mode) {
  const bool shows = xf86IsUnblank(mode);
  if (screen && screen->driver->vtSema) blank(screen->driver, !shows);
  return 1;
}

void MolenDisplayPowerManagementSet(XScreen* screen, int level, int) {
  // Codes that disable the sync signals: on, standby, suspend, off.
  constexpr std::uint32_t secondCodes[4] = {0, 0x10800000, 0x20800000, 0x30800000}, firstCodes[4] = {0, 5, 6, 7};
  if (level < 0 || level > 3) return;
  const MolenScreenPrivate* record = screenRecord(screen);
  const ScreenRegisters io(screen);
  const bool on = level == 0;
  if (record->IsSecondary || record->Clone) io.change(regDisplayControl2, 0xCF7FFFFF, secondCodes[level]);
  if (record->IsSecondary) return turnSecondOutput(io, record->DisplayType, on);
  io.change(regDisplayOutput1, ~0x700u, firstCodes[level] << 8);
  if (record->Clone) turnSecondOutput(io, record->CloneType, on);
  turnFirstOutput(screen, on);
}
}
