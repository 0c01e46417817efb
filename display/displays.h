// The displays on the card's two controllers, as display detection finds them.
#pragma once

#include "display/screen_record.h"

struct MolenDisplayDescriptor {
  int DDCType, DACType, TMDSType, ConnectorType;
  int MonitorType;  // DisplayKind
  void* MonInfo;    // the server's record of what the display says of itself
};

struct MolenCrtcState {
  int inUse, enabled;
  void* mode;
  MolenDisplayDescriptor* display;
};

extern "C" {
extern MolenCrtcState gCRTC1, gCRTC2;

void MolenQueryConnectedDisplays(XScreen* screen);
void IGPQueryConnectedDisplays(XScreen* screen, int ignoreEdid, int noTv, int overlayOnCrtc2,
                               const char* monitorLayout);

// Is there a load on an analogue output? A CRT: 1 or 0. A TV: its DisplayKind or 0.
int MolenCrtIsPhysicallyConnected(XScreen* screen, int primaryDac);
int MolenIsTVConnected(XScreen* screen);

int SORVANGetTVInfo(XScreen* screen);
void Tavik_Multiplex(XScreen* screen, int toTv);
}
