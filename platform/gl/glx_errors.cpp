#include "platform/gl/glx_errors.h"

#include <X11/Xlibint.h>
#undef min
#undef max

#include "platform/gl/displays.h"

static void report(Display* display, int code, GlxCommand command, unsigned long resource) {
  DisplayRecord* record = findDisplay(display);
  if (!record) return;
  LockDisplay(display);
  xError error{};
  error.type = X_Error;
  error.errorCode = CARD8(code);
  error.sequenceNumber = CARD16(display->request);
  error.resourceID = CARD32(resource);
  error.minorCode = command;
  error.majorCode = CARD8(record->glx.major);
  _XError(display, &error);
  UnlockDisplay(display);
}

void reportGlxError(Display* display, GlxError error, GlxCommand command, unsigned long resource) {
  DisplayRecord* record = findDisplay(display);
  if (record) report(display, record->glx.firstError + error, command, resource);
}

void reportXError(Display* display, int code, GlxCommand command, unsigned long resource) {
  report(display, code, command, resource);
}

QuietErrors::QuietErrors(Display* display) : display_(display) {
  XSync(display, False);
  handler_ = XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });
}

QuietErrors::~QuietErrors() {
  XSync(display_, False);
  XSetErrorHandler(handler_);
}
