#include "platform/xserver/direct.h"

namespace xserver {
void beginClipChange() {}
void endClipChange() {}
void renewStamp(Window&) {}
void moveHiddenBuffers(const Region&, int, int) {}
void waitForChip() {}
void forgetDirectWindow(Window&) {}
void releaseDirectRendering(Client&) {}
}  // namespace xserver
