#include "display/screen/extension_requests.h"

#include "display/pieces.h"

XScreen* requestedScreen(const XClient* client) {
  const std::uint32_t number = requestWord(client, 4);
  return number < static_cast<std::uint32_t>(xf86ScreenCount()) ? xf86ScreenAt(static_cast<int>(number)) : nullptr;
}

int saveOption(const XScreen*, const char* key, const char* line) {
  char path[256];
  return getXF86ConfigFileName(path) < 0 ? -1 : UpdateFile(path, key, line);
}
void logSavedOption(const XScreen* screen, int result) {
  if (result < 0) xf86DrvMsg(screen->index, X_ERROR, "Error in \"UpdateFile\" %d \n", result);
}
