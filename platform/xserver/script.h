// Commands that play the person at the machine, one a line, from a file, a pipe or standard input:
//
//   key NAME          presses and releases a key: a character or a name (Return, F1); Control_L+c holds the first
//   keydown NAME      ... or only one of the two
//   keyup NAME
//   button N          the same for the pointer's buttons; 4 and 5 are the wheel
//   buttondown N
//   buttonup N
//   motion X Y        moves the pointer
//   resize W H        gives the window under the pointer, or the topmost one, another size
//   wait MS           goes on later
//   wait window       goes on when a window is shown
//   console           leaves the terminal: the console has the card
//   desktop           comes back from there
//   picture FILE      saves the screen as a PNG
//   lastpicture FILE  the same, but when all windows are gone the screen as it was before the last one went
//   quit              ends the server
#pragma once
#include <string>

namespace xserver {

bool playScript(const std::string& path);  // false: it cannot be read

}  // namespace xserver
