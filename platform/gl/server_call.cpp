#include "platform/gl/server_call.h"

#include <X11/Xlibint.h>
#undef min
#undef max

#include <cstring>

#include "abi/dri_wire.h"
#include "client/core/lock_order.h"

namespace {

// Suppresses the program's error handler for refused requests: _XReply returns 0 to the caller instead.
int suppressError(Display*, xError*, XExtCodes*, int* result) {
  *result = 0;
  return True;
}

}  // namespace

ServerExtension findExtension(Display* display, const char* name) {
  XExtCodes* codes = XInitExtension(display, name);
  if (!codes) return {};
  XESetError(display, codes->extension, [](Display* d, xError* error, XExtCodes* own, int* result) {
    return error->majorCode == own->major_opcode ? suppressError(d, error, own, result) : False;
  });
  return {true, codes->major_opcode, codes->first_event, codes->first_error};
}

void callBeforeClosing(Display* display, int (*routine)(Display*, XExtCodes*)) {
  XESetCloseDisplay(display, XAddExtension(display)->extension, routine);
}

ServerCall::ServerCall(Display* display, const ServerExtension& extension, uint8_t minor, const void* request,
                       size_t size)
    : display_(display), sent_(extension.present) {
  assertMayAskServer();
  LockDisplay(display_);
  if (!sent_) return;
  auto* place = static_cast<char*>(_XGetRequest(display_, CARD8(extension.major), size));
  place[offsetof(WireRequest, minor)] = char(minor);
  std::memcpy(place + sizeof(WireRequest), static_cast<const char*>(request) + sizeof(WireRequest),
              size - sizeof(WireRequest));
}

ServerCall::~ServerCall() {
  if (left_) _XEatData(display_, left_);
  UnlockDisplay(display_);
  if (display_->synchandler) display_->synchandler(display_);
}

bool ServerCall::receive(void* reply) {
  if (!sent_ || !_XReply(display_, static_cast<xReply*>(reply), 0, False)) return false;
  left_ = size_t(static_cast<WireReply*>(reply)->length) * 4;
  return true;
}

bool ServerCall::read(void* to, size_t bytes) {
  if (bytes > left_) return false;
  _XRead(display_, static_cast<char*>(to), long(bytes));
  left_ -= bytes;
  return true;
}

bool ServerCall::readString(std::vector<char>* to, size_t bytes) {
  if (bytes > left_) return false;
  to->assign(bytes + 1, 0);
  return read(to->data(), bytes);
}
