#include "client/entry/window_probe.h"

#include <X11/Xlib.h>

namespace {

struct Probe {
  Display* display;
  unsigned long window;
  unsigned long firstRequest;
  XErrorHandler previous;
} probe;

// Every error of the process comes here meanwhile; only those of the probe may be kept from the program.
int __driUtilWindowErrorHandler(Display* display, XErrorEvent* error) {
  const bool own = display == probe.display && error->resourceid == probe.window && error->serial >= probe.firstRequest;
  return own ? 0 : probe.previous(display, error);
}

}  // namespace

bool windowExists(Display* display, unsigned long window) {
  probe = {display, window, NextRequest(display), nullptr};
  probe.previous = XSetErrorHandler(nullptr);  // the default one, for the moment until ours is in place
  XSetErrorHandler(__driUtilWindowErrorHandler);
  XWindowAttributes attributes;
  const bool exists = XGetWindowAttributes(display, window, &attributes);
  XSetErrorHandler(probe.previous);
  return exists;
}
