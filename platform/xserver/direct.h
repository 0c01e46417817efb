// Direct rendering beside the server's own drawing: clients' commands run on the chip while the server runs here.
// Without a device all of this does nothing.
#pragma once
#include "platform/xserver/server.h"

namespace xserver {

// Clip lists and stamps change only between these two, so that no client reads half of a change.
void beginClipChange();
void endClipChange();
void renewStamp(Window& window);  // the window's clients ask for its clip list before they draw again
void moveHiddenBuffers(const Region& to, int dx, int dy);  // what direct rendering keeps beside the screen moves along

// The processor touches the frame buffer only after the chip has finished with it.
void waitForChip();

void forgetDirectWindow(Window& window);
void releaseDirectRendering(Client& client);

}  // namespace xserver
