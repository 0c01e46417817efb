#include "platform/xserver/selections.h"

#include "platform/xserver/atoms.h"
#include "platform/xserver/events.h"
#include "platform/xserver/requests.h"

namespace xserver {
namespace {

struct Selection {
  Client* client;
  Id window;
  uint32_t time;
};
std::map<uint32_t, Selection> selections;

}  // namespace

void releaseSelections(Client& client) {
  std::erase_if(selections, [&](const auto& row) { return row.second.client == &client; });
}

void releaseSelections(Window& window) {
  std::erase_if(selections, [&](const auto& row) { return row.second.window == window.id; });
}

void onSetSelectionOwner(const Request& request) {
  auto& wire = request.as<xSetSelectionOwnerReq>();
  if (wire.window) find<Window>(wire.window);
  checkAtom(wire.selection);
  uint32_t time = wire.time == CurrentTime ? now() : wire.time;
  if (int32_t(time - now()) > 0) return;
  auto found = selections.find(wire.selection);
  if (found != selections.end()) {
    if (int32_t(time - found->second.time) < 0) return;
    if (found->second.client != &request.client || !wire.window) {
      xEvent event = makeEvent(SelectionClear);
      event.u.selectionClear.time = time;
      event.u.selectionClear.window = found->second.window;
      event.u.selectionClear.atom = wire.selection;
      sendEvent(*found->second.client, event);
    }
    selections.erase(found);
  }
  if (wire.window) selections[wire.selection] = {&request.client, wire.window, time};
}

void onGetSelectionOwner(const Request& request) {
  uint32_t atom = request.as<xResourceReq>().id;
  checkAtom(atom);
  auto found = selections.find(atom);
  xGetSelectionOwnerReply answer{};
  answer.owner = found == selections.end() ? Id(None) : found->second.window;
  reply(request, answer);
}

void onConvertSelection(const Request& request) {
  auto& wire = request.as<xConvertSelectionReq>();
  find<Window>(wire.requestor);
  checkAtom(wire.selection);
  checkAtom(wire.target);
  if (wire.property) checkAtom(wire.property);
  auto found = selections.find(wire.selection);
  if (found == selections.end()) {
    xEvent event = makeEvent(SelectionNotify);
    event.u.selectionNotify.time = wire.time;
    event.u.selectionNotify.requestor = wire.requestor;
    event.u.selectionNotify.selection = wire.selection;
    event.u.selectionNotify.target = wire.target;
    event.u.selectionNotify.property = None;
    return sendEvent(request.client, event);
  }
  xEvent event = makeEvent(SelectionRequest);
  event.u.selectionRequest.time = wire.time;
  event.u.selectionRequest.owner = found->second.window;
  event.u.selectionRequest.requestor = wire.requestor;
  event.u.selectionRequest.selection = wire.selection;
  event.u.selectionRequest.target = wire.target;
  event.u.selectionRequest.property = wire.property;
  sendEvent(*found->second.client, event);
}

}  // namespace xserver
