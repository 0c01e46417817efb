// The extensions that the server offers.
#pragma once
#include <vector>

#include "platform/xserver/server.h"

namespace xserver {

struct Extension {
  const char* name;
  void (*handle)(const Request&);
  uint8_t events = 0, errors = 0;
  uint8_t major = 0, firstEvent = 0, firstError = 0;  // given out by addExtension
};

void addExtension(Extension extension);
const std::vector<Extension>& extensions();
void dispatchExtension(const Request& request);

void addBigRequests();
void addGlx();
void addScreenSizes();
void addDirectRendering();

}  // namespace xserver
