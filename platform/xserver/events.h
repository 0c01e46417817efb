// Which clients hear of what happens to a window.
#pragma once
#include "platform/xserver/server.h"

namespace xserver {

// To every client that selected one of the mask's events on the window.
void deliver(Window& window, const xEvent& event, uint32_t mask);

// Events about a window's life and place: to those that watch the window itself and to those that watch its parent.
// The event's first field names the window at which it was selected.
void notify(Window& window, xEvent event);

// The client that has taken over a kind of change (SubstructureRedirect, ResizeRedirect), unless it is `asking` itself.
Client* redirector(const Window& window, uint32_t mask, const Client* asking);

inline xEvent makeEvent(uint8_t type, uint8_t detail = 0) {
  xEvent event{};
  event.u.u.type = type;
  event.u.u.detail = detail;
  return event;
}

}  // namespace xserver
