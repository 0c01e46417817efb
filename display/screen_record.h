// What the display driver keeps for each screen, and for the card that two screens may share.
#pragma once

#include <cstdint>

#include "display/dolm/dolm.h"
#include "display/x_server.h"

enum DisplayKind : int {
  DISPLAY_NONE = 0,
  DISPLAY_CRT = 1,
  DISPLAY_PANEL = 2,
  DISPLAY_DIGITAL = 3,
  DISPLAY_TV = 4,
  DISPLAY_TV_2 = 5
};

struct TmdsPll {
  std::uint32_t maximumClock;  // 10 kHz; 0 ends the list
  std::uint32_t control;
};

struct MolenScreenPrivate {
  XPciTag PciTag;
  int Chipset;                       // PCI device id
  unsigned long BIOSAddr;            // the card's own ROM at first, then where its BIOS was found
  unsigned long configuredBIOSAddr;  // by the configuration file, 0: nothing
  volatile std::uint32_t* MMIO;
  std::uint8_t* VBIOS;  // 64 KiB
  std::uint32_t SavedModeFlags;
  int DisplayType;
  bool HasCRTC2, IsMobile, IsSecondary, Clone;
  int CloneType;
  int ChipFamily;
  int BIOSInfoOffset;
  int tvEncoder;
  bool hasTvDongle;  // the board's TV signal goes through one: display detection knows

  // The flat panel's timing, from the BIOS.
  int panelXres, panelYres, HOverPlus, HSyncWidth, HBlank, VOverPlus, VSyncWidth, VBlank;
  int PanelPwrDly;  // ms
  int DotClock;     // kHz
  int PanelRefDiv, PanelFbDiv, PanelPostDiv;

  std::uint16_t RefFreq, RefDiv;  // 10 kHz
  std::uint32_t MinPllFreq, MaxPllFreq;
  TmdsPll TMDSPLLTable[4];

  int QBS;  // quad-buffer stereo
  int DesktopMode;
  unsigned long DesktopOrder, ScreenOverlap;
  std::uint8_t BIOSCodeRevision[2];
  DolmContext dolm;
};

struct MolenEntityPrivate {
  int HasSecondary, BypassSecondary;
  XScreen *pSecondaryScrn, *pPrimaryScrn;
  std::uint64_t FbAddr;  // in the chip's address space
};

inline MolenScreenPrivate* screenRecord(XScreen* screen) {
  return static_cast<MolenScreenPrivate*>(screen->driverRecord);
}
extern int gMolenEntityIndex;
inline MolenEntityPrivate* entityRecord(XScreen* screen) {
  return static_cast<MolenEntityPrivate*>(xf86GetEntityPrivate(screen->entity, gMolenEntityIndex));
}
