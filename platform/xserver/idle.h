// The screen saver and the display's power saving: what happens when keys and pointer rest.
#pragma once

namespace xserver {

void startIdleTimers();
void noteActivity();  // a key, a button or the pointer
void wakeDisplay();   // whatever has darkened it

void addPowerSaving();  // the extension for it

}  // namespace xserver
