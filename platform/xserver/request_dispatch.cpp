// Dispatch of requests to their handlers, replies, errors and events. Also ownership of resources, and what is freed
// when a client disconnects.
#include <unistd.h>

#include <algorithm>

#include "platform/xserver/direct.h"
#include "platform/xserver/input.h"
#include "platform/xserver/requests.h"
#include "platform/xserver/selections.h"
#include "platform/xserver/video.h"
#include "platform/xserver/visuals.h"
#include "platform/xserver/windows.h"
#include "platform/xserver/x_extensions.h"

namespace xserver {
namespace {

const std::array<Procedure, 128>& coreTable() {
  static const std::array<Procedure, 128> table = [] {
    std::array<Procedure, 128> rows{};
#define FILL_REQUEST(name, record, open) rows[X_##name] = {on##name, sizeof(record), open};
    CORE_REQUESTS(FILL_REQUEST)
#undef FILL_REQUEST
    return rows;
  }();
  return table;
}

}  // namespace

void call(const Procedure& procedure, const Request& request) {
  check(procedure.handle, BadRequest);
  check(procedure.open ? request.data.size() >= procedure.size : request.data.size() == procedure.size, BadLength);
  procedure.handle(request);
}

void dispatch(Client& client, std::span<const uint8_t> data) {
  ++client.sequence;
  client.major = data[0];
  client.minor = 0;
  Request request{client, data};
  try {
    if (client.major < 128)
      call(coreTable()[client.major], request);
    else
      dispatchExtension(request);
  } catch (const ProtocolError& error) {
    sendError(client, error);
  } catch (const std::bad_alloc&) {
    sendError(client, {BadAlloc});
  } catch (const std::length_error&) {
    sendError(client, {BadAlloc});
  }
}

void sendReply(Client& client, void* head, size_t headSize, std::span<const uint8_t> more) {
  static const uint8_t padding[4]{};
  auto generic = static_cast<xGenericReply*>(head);
  generic->type = X_Reply;
  generic->sequenceNumber = client.sequence;
  size_t pad = -more.size() & 3;
  generic->length = uint32_t((headSize - 32 + more.size() + pad) / 4);
  send(client, head, headSize);
  send(client, more.data(), more.size());
  send(client, padding, pad);
}

void sendError(Client& client, const ProtocolError& error) {
  xError record{};
  record.type = X_Error;
  record.errorCode = error.code;
  record.sequenceNumber = client.sequence;
  record.resourceID = error.value;
  record.minorCode = client.minor;
  record.majorCode = client.major;
  send(client, &record, sizeof(record));
}

void sendEvent(Client& client, xEvent event) {
  if ((event.u.u.type & 0x7F) != KeymapNotify) event.u.u.sequenceNumber = client.sequence;
  send(client, &event, sizeof(event));
}

void checkNewId(const Client& client, Id id) {
  check(ownerOf(id) == client.index && !server.resources.contains(id), BadIDChoice, id);
}

void addResource(Client& client, Id id, Kind kind, std::shared_ptr<void> record) {
  checkNewId(client, id);
  server.resources.emplace(id, Resource{kind, std::move(record)});
}

void freeResource(Id id) {
  auto found = server.resources.find(id);
  if (found == server.resources.end()) return;
  if (found->second.kind == Kind::Window)
    destroyWindow(*std::static_pointer_cast<Window>(found->second.record));
  else
    server.resources.erase(found);
}

void freeClientResources(uint32_t index) {
  // Destroying a window also destroys its children, so freeResource() looks up each id again.
  std::vector<Id> owned;
  for (const auto& [id, resource] : server.resources)
    if (ownerOf(id) == index) owned.push_back(id);
  std::sort(owned.begin(), owned.end());
  for (Id id : owned) freeResource(id);
  server.retained[index - 1] = DestroyAll;
}

void closeClient(Client& client) {
  if (server.grabber == &client) server.grabber = nullptr;
  releaseGrabs(client);
  releaseSelections(client);
  rescueSaveSet(client);
  forgetInterests(client);
  releaseDirectRendering(client);
  releaseScreen(client);
  releaseVideoPorts(client);
  if (client.closeDown == DestroyAll)
    freeClientResources(client.index);
  else
    server.retained[client.index - 1] = client.closeDown;
  refreshScreen();
  close(client.fd);
  server.clients[client.index - 1].reset();
}

void onNoOperation(const Request&) {}

void onGrabServer(const Request& request) { server.grabber = &request.client; }

void onUngrabServer(const Request& request) {
  if (server.grabber == &request.client) server.grabber = nullptr;
}

void onSetCloseDownMode(const Request& request) {
  auto& wire = request.as<xSetCloseDownModeReq>();
  check(wire.mode <= RetainTemporary, BadValue, wire.mode);
  request.client.closeDown = wire.mode;
}

void onKillClient(const Request& request) {
  Id id = request.as<xResourceReq>().id;
  if (id == AllTemporary) {
    for (uint32_t i = 0; i < maximumClients; ++i)
      if (server.retained[i] == RetainTemporary) freeClientResources(i + 1);
    refreshScreen();
    return;
  }
  uint32_t index = ownerOf(id);
  check(index && server.resources.contains(id), BadValue, id);
  if (server.retained[index - 1]) {
    freeClientResources(index);
    refreshScreen();
  } else {
    server.clients[index - 1]->closeDown = DestroyAll;
    server.clients[index - 1]->gone = true;
  }
}

}  // namespace xserver
