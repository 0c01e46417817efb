#include "platform/gl/glx_errors.h"

#include <X11/Xlibint.h>
#undef min
#undef max

#include "platform/gl/displays.h"

static thread_local int quietCalls;  // number of live objects

static void report(Display* display, int code, GlxCommand command, unsigned long resource) {
  DisplayRecord* record = quietCalls ? nullptr : findDisplay(display);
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

// Xlib asks its asynchronous handlers about every error before it calls the program's handler. XSetErrorHandler would
// replace that for all threads and displays of the process.
struct QuietRequests::Filter {
  _XAsyncErrorState range{};
  _XAsyncHandler handler{};
};

QuietRequests::QuietRequests(Display* display) : display_(display), filter_(new Filter) {
  XLockDisplay(display);
  LockDisplay(display);
  filter_->range.min_sequence_number = display->request + 1;
  filter_->handler = {display->async_handlers, _XAsyncErrorHandler, reinterpret_cast<XPointer>(&filter_->range)};
  display->async_handlers = &filter_->handler;
  UnlockDisplay(display);
}

QuietRequests::~QuietRequests() {
  XSync(display_, False);
  LockDisplay(display_);
  DeqAsyncHandler(display_, &filter_->handler);
  UnlockDisplay(display_);
  XUnlockDisplay(display_);
}

QuietCalls::QuietCalls() { ++quietCalls; }
QuietCalls::~QuietCalls() { --quietCalls; }
