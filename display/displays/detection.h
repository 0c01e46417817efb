// Shared by the detection on graphics cards and on integrated chipsets.
#pragma once

#include "display/screen/screen_record.h"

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
