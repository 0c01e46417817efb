// Direct rendering: windows that clients render to themselves, and synchronisation of the server's drawing with the
// chip. Without a display driver these routines do nothing.
#pragma once
#include "platform/xserver/server.h"

namespace xserver {

void startDirectRendering();  // after the display driver has started the screen
void stopDirectRendering();

// Clip lists and drawable stamps only change between these two calls, so that no client reads them half changed.
void beginClipChange();
void endClipChange();
void renewStamp(Window& window);  // clients query the window's clip list again before they draw

// Before the CPU accesses the frame buffer, waitForChip() waits for the drawing that noteChipDrawing() has reported.
void waitForChip();
void noteChipDrawing();
void initDirectBuffers(const Window& window, const Region& area);  // newly visible area that clients render to

void forgetDirectWindow(Window& window);
void releaseDirectRendering(Client& client);

// Position and clip list of a window, as reported to clients that render to it.
struct DirectWindowInfo {
  uint32_t index, stamp;
  int x, y;
  const Region& clip;
};
DirectWindowInfo describeDirectWindow(Window& window);

}  // namespace xserver
