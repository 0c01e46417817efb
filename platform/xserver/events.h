// Delivery of window events to the clients that selected them.
#pragma once
#include "platform/xserver/server.h"

namespace xserver {

// Sends the event to every client that selected one of the mask's events on the window.
void deliver(Window& window, const xEvent& event, uint32_t mask);

// Sends an event to the clients that selected StructureNotify on the window or SubstructureNotify on its parent. Sets
// the event's first field to the window on which it was selected.
void notify(Window& window, xEvent event);

// Sends PropertyNotify. `state`: PropertyNewValue or PropertyDelete.
void notifyProperty(Window& window, uint32_t atom, uint8_t state);

// The client that has selected a redirection (SubstructureRedirect, ResizeRedirect), usually the window manager. Null:
// none except `asking`.
Client* redirector(const Window& window, uint32_t mask, const Client* asking);

inline xEvent makeEvent(uint8_t type, uint8_t detail = 0) {
  xEvent event{};
  event.u.u.type = type;
  event.u.u.detail = detail;
  return event;
}

}  // namespace xserver
