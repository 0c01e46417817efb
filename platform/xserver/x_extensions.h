// The extensions that the server offers.
#pragma once
#include <vector>

#include "platform/xserver/server.h"

namespace xserver {

struct Extension {
  const char* name;
  void (*handle)(const Request&);
  uint8_t events = 0, errors = 0;
  uint8_t major = 0, firstEvent = 0, firstError = 0;  // assigned by addExtension
};

void addExtension(Extension extension);
const std::vector<Extension>& extensions();
void dispatchExtension(const Request& request);
const Extension& extensionOf(const Request& request);

// Throws an error of the extension that the request belongs to, unless `right`.
inline void checkOwn(const Request& request, bool right, int error, uint32_t value) {
  check(right, uint8_t(extensionOf(request).firstError + error), value);
}

void addBigRequests();
void addGlx();
void addScreenSizes();
void releaseScreen(const Client& client);  // the client disconnects; called before its windows are destroyed
void addVideoModes();
void addDirectRendering();

}  // namespace xserver
