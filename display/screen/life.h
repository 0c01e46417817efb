// Routines that the files for starting and closing screens share.
#pragma once

#include "display/screen/screen_record.h"

// Frees a screen's record and what it owns. The mappings must already be gone.
void releaseScreenRecord(XScreen* screen);

// Saves and restores the AGP settings of the bridge and the chip, which must have the same rate. No effect without AGP.
void saveBridge(XScreen* screen, MolenModeRegs& regs);
void restoreBridge(XScreen* screen, const MolenModeRegs& regs);

void unmapFrameBuffer(XScreen* screen);
void releaseVideo(MolenScreenPrivate* record);
