// Shared by the detection on graphics cards and on integrated chipsets.
#pragma once

#include "display/screen/screen_record.h"

enum DdcLine : int {
  DDC_NONE = 0,
  DDC_MONID = 1,
  DDC_DVI = 2,
  DDC_VGA = 3,
  DDC_CRT2 = 4,
  DDC_GPIO = 5,  // a line that software drives
  DDC_UNSUPPORTED = 6
};
enum ConnectorKind : int {
  CONNECTOR_NONE = 0,
  CONNECTOR_PROPRIETARY = 1,
  CONNECTOR_VGA = 2,
  CONNECTOR_DVI_I = 3,
  CONNECTOR_DVI_D = 4,
  CONNECTOR_COMPOSITE = 5,
  CONNECTOR_S_VIDEO = 6,
  CONNECTOR_UNSUPPORTED = 7
};

constexpr MolenDisplayDescriptor unknownDisplay = {DDC_NONE,       DAC_UNKNOWN,  TMDS_NONE,
                                                   CONNECTOR_NONE, DISPLAY_AUTO, nullptr};

struct DdcGpio {
  std::uint8_t lineId;
  std::uint16_t registerIndex;  // a dword of the aperture
  std::uint8_t clockBit, dataBit;
};

// Resets the results of an earlier detection.
void resetDisplays(MolenDisplayDescriptor (&heads)[2]);
// Reads the kinds of displays from the MonitorLayout option. Heads with an invalid name are detected.
void readMonitorLayout(XScreen* screen, const char* layout, bool noTv, MolenDisplayDescriptor (&heads)[2]);
void logConnector(XScreen* screen, int number, const MolenDisplayDescriptor& head);
void logHeads(XScreen* screen, const MolenDisplayDescriptor (&heads)[2]);
void finishEdid(XScreen* screen, bool ignore, MolenDisplayDescriptor (&heads)[2]);
// Has a notebook's BIOS found a panel? Then it has set `bit` of a scratch register.
bool biosFoundPanel(XScreen* screen, std::uint32_t bit);

extern "C" {
int MolenDisplayDDCConnected(XScreen* screen, int line, XEdid** data);
int IGPDisplayDDCConnected(XScreen* screen, int line, const DdcGpio* gpio, XEdid** data);
XEdid* IGPDoEDID_DDC2(int index, const DdcGpio* gpio);
std::uint8_t* IGP_DDCRead_DDC2(int index, const DdcGpio* gpio, int start, int length);
}
