// The device side of the programs' calls: one record for each open device file, one thread for each of its slots in
// use.
#pragma once

#include "platform/mainboard/mainboard.h"

namespace machine {

// The chip's bell, for programs to ring as well. Null: there is no memory.
chip::Bell* makeBell();
// Serves the programs that come to a listening socket until `stopServing`, then closes what they left open.
void serveDevice(int listener, Mainboard& board);
void stopServing();  // also from a signal handler

}  // namespace machine
