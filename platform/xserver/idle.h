// Screen saver and power saving of the display, after a time without input.
#pragma once

namespace xserver {

void startIdleTimers();
void noteActivity();  // called for each key, button and pointer motion
void wakeDisplay();   // ends screen saver and power saving

void addPowerSaving();  // the DPMS extension

}  // namespace xserver
