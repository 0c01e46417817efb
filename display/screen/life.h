// What the routines of a screen's life share.
#pragma once

#include "display/screen/screen_record.h"

// Frees a screen's record with what hangs on it; the mappings have gone by then.
void releaseScreenRecord(XScreen* screen);

// Both ends of the AGP bus, which must run at the same rate. Nothing happens where there is no such bus.
void saveBridge(XScreen* screen, MolenModeRegs& regs);
void restoreBridge(XScreen* screen, const MolenModeRegs& regs);

void unmapFrameBuffer(XScreen* screen);
void releaseVideo(MolenScreenPrivate* record);
