// Direct rendering: the windows into which clients draw by themselves, and what the server's own drawing owes to
// clients whose commands run on the chip at the same time. Without a display driver all of it does nothing.
#pragma once
#include "platform/xserver/server.h"

namespace xserver {

void startDirectRendering();  // once the display driver has brought the screen up
void stopDirectRendering();

// Clip lists and stamps change only between these two, so that no client reads half of a change.
void beginClipChange();
void endClipChange();
void renewStamp(Window& window);  // the window's clients ask for its clip list before they draw again

// The processor touches the frame buffer only after the chip has finished with it.
void waitForChip();
void noteChipDrawing();
void openToClients(const Window& window, const Region& area);  // by the server itself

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
