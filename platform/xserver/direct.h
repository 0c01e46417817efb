// Direct rendering: the device as the server knows it, and what the server's own drawing owes to clients whose commands
// run on the chip at the same time. Without a device all of it does nothing.
#pragma once
#include <stdexcept>

#include "platform/xserver/server.h"

namespace xserver {

// Opens the card, has the display driver start it, and puts the screen into its memory. Throws std::runtime_error.
// `capabilities` is the driver's option of that name, which clients are told.
void startDirectRendering(int width, int height, uint32_t capabilities = 0);
void stopDirectRendering();

// Clip lists and stamps change only between these two, so that no client reads half of a change.
void beginClipChange();
void endClipChange();
void renewStamp(Window& window);               // the window's clients ask for its clip list before they draw again
const std::vector<Surface>& hiddenSurfaces();  // what lies beside the screen and moves with its windows

// The processor touches the frame buffer only after the chip has finished with it.
void waitForChip();

void forgetDirectWindow(Window& window);
void releaseDirectRendering(Client& client);

// What clients are told of a window before they draw into it.
struct DirectPlace {
  uint32_t index, stamp;
  int x, y;
  const Region& clip;
};
DirectPlace describeDirectWindow(Window& window);

}  // namespace xserver
