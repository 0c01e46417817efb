// The server's state, its clients, and routines for reading and answering requests. The server runs in one thread.
#pragma once
#include <X11/X.h>
#include <X11/Xproto.h>

#include <cstring>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "platform/xserver/records.h"

namespace xserver {

inline constexpr int vendorRelease = 1;
inline constexpr Id clientIdMask = 0x001FFFFF;  // the bits of an id that the client chooses
inline constexpr int clientShift = 21;
inline constexpr size_t maximumClients = 255;
inline constexpr size_t maximumRequest = 16u << 20;  // bytes, with the big-requests extension
inline constexpr int maximumExtent = 32767;

struct Client {
  int fd = -1;
  uint32_t index = 0;
  bool setUp = false, bigRequests = false;
  bool ended = false;    // has disconnected; requests that it sent before still run
  bool gone = false;     // to be closed at the end of this round of the main loop
  bool waiting = false;  // has complete requests that have not run yet
  uint16_t sequence = 0;
  uint8_t major = 0;
  uint16_t minor = 0;
  uint8_t closeDown = DestroyAll;
  std::shared_ptr<size_t> pixmapBytes = std::make_shared<size_t>(0);
  std::vector<uint8_t> in, out;
  size_t inStart = 0, outStart = 0;
  std::vector<Id> saveSet;
};

struct Resource {
  Kind kind;
  std::shared_ptr<void> record;
};

struct Screen {
  Surface surface;
  std::vector<uint8_t> memory;  // the frame buffer if no device has one
  int widthMillimetres = 0, heightMillimetres = 0;
  Window* root = nullptr;
  std::shared_ptr<Colormap> colormap;
  const Visual* visual = nullptr;
};

struct Server {
  Screen screen;
  std::vector<std::unique_ptr<Client>> clients;                          // at index - 1; null: free
  std::vector<uint8_t> retained = std::vector<uint8_t>(maximumClients);  // close-down mode of retained resources
  std::unordered_map<Id, Resource> resources;
  Client* grabber = nullptr;  // the client that has grabbed the server; null: none
  Client* asking = nullptr;   // the client whose request is being handled; null between requests
  volatile bool running = true;
};
extern Server server;

uint32_t now();  // server time, in milliseconds

// A request as its handler sees it: `data` holds the whole request, the 4-byte head included.
struct Request {
  Client& client;
  std::span<const uint8_t> data;

  template <class T>
  const T& as() const {
    if (data.size() < sizeof(T)) throw ProtocolError{BadLength};
    return *reinterpret_cast<const T*>(data.data());
  }
  // The data after the first `size` bytes. Throws BadLength if it is shorter than `need` bytes.
  std::span<const uint8_t> after(size_t size, size_t need = 0) const {
    if (data.size() < size || data.size() - size < need) throw ProtocolError{BadLength};
    return data.subspan(size);
  }
  template <class T>
  std::span<const T> rows(size_t size) const {
    auto rest = after(size);
    return {reinterpret_cast<const T*>(rest.data()), rest.size() / sizeof(T)};
  }
};

// Resources. A new id must be in the client's own range. find() throws the kind's error if the id is unknown or of
// another kind.
void addResource(Client& client, Id id, Kind kind, std::shared_ptr<void> record);
void checkNewId(const Client& client, Id id);
void freeResource(Id id);

template <class T>
std::shared_ptr<T> findOrNull(Id id) {
  auto found = server.resources.find(id);
  if (found == server.resources.end() || found->second.kind != T::kind) return nullptr;
  return std::static_pointer_cast<T>(found->second.record);
}
template <class T>
std::shared_ptr<T> find(Id id) {
  auto record = findOrNull<T>(id);
  if (!record) throw ProtocolError{T::missing, id};
  return record;
}
template <class T>
void addResource(Client& client, Id id, std::shared_ptr<T> record) {
  addResource(client, id, T::kind, std::move(record));
}

inline uint32_t ownerOf(Id id) { return id >> clientShift; }

// Replies, errors and events. `head` starts with the common fields of replies; type, sequence number and length are set
// here.
void send(Client& client, const void* data, size_t size);
void sendReply(Client& client, void* head, size_t headSize, std::span<const uint8_t> more);
void sendError(Client& client, const ProtocolError& error);
void sendEvent(Client& client, xEvent event);

template <class R>
void reply(const Request& request, R& head, std::span<const uint8_t> more = {}) {
  static_assert(sizeof(R) >= 32);
  sendReply(request.client, &head, sizeof(R), more);
}
template <class T>
std::span<const uint8_t> bytesOf(const std::vector<T>& rows) {
  return {reinterpret_cast<const uint8_t*>(rows.data()), rows.size() * sizeof(T)};
}
inline std::span<const uint8_t> bytesOf(const std::string& text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

inline void check(bool right, uint8_t code, uint32_t value = 0) {
  if (!right) throw ProtocolError{code, value};
}

// A row of a request table: the handler, the record's size, and whether more data may follow.
struct Procedure {
  void (*handle)(const Request&) = nullptr;
  size_t size = 4;
  bool open = false;
};
void call(const Procedure& procedure, const Request& request);

void dispatch(Client& client, std::span<const uint8_t> data);  // a complete request
void closeClient(Client& client);
void freeClientResources(uint32_t index);

}  // namespace xserver
