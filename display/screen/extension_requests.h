// Requests of the driver's own extensions. Only clients with the processor's byte order are served.
#pragma once

#include <cstring>
#include <vector>

#include "display/screen/screen_record.h"
#include "xf86extension.h"

inline std::uint32_t requestWord(const XClient* client, std::uint32_t offset) {
  std::uint32_t word;
  std::memcpy(&word, client->request + offset, sizeof word);
  return word;
}
inline std::uint16_t requestHalf(const XClient* client, std::uint32_t offset) {
  std::uint16_t half;
  std::memcpy(&half, client->request + offset, sizeof half);
  return half;
}

struct RequestKind {
  int (*serve)(XClient* client);
  std::uint32_t bytes;  // that it must have
  bool exact, localOnly;
};
// Serves the request by its minor number, or answers the X error.
template <std::size_t N>
int serveRequest(XClient* client, const RequestKind (&kinds)[N]) {
  const std::uint8_t minor = client->request[1];
  if (minor >= N || !kinds[minor].serve) return X_BAD_REQUEST;
  const RequestKind& kind = kinds[minor];
  if (kind.localOnly && !client->isLocal) return X_BAD_REQUEST;
  if (client->requestBytes < kind.bytes || (kind.exact && client->requestBytes != kind.bytes)) return X_BAD_LENGTH;
  return kind.serve(client);
}

// The screen that the request names; null: there is none.
XScreen* requestedScreen(const XClient* client);

class Reply {
 public:
  explicit Reply(XClient* client, std::uint32_t size = 32) : client(client), bytes(size) {
    bytes[0] = 1;
    put<std::uint16_t>(2, client->sequence);
    put<std::uint32_t>(4, (size - 32) / 4);
  }
  template <class T>
  Reply& put(std::uint32_t offset, T value) {
    std::memcpy(&bytes[offset], &value, sizeof value);
    return *this;
  }
  int send() const {
    WriteToClient(client, static_cast<std::uint32_t>(bytes.size()), bytes.data());
    return client->status;
  }

 private:
  XClient* client;
  std::vector<std::uint8_t> bytes;
};

// Puts an option's new line into the server's configuration, for its next start. Not 0: it is not there now.
int keepOption(const XScreen* screen, const char* key, const char* line);
void logKeptOption(const XScreen* screen, int result);
