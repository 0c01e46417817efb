// Requests of the driver's own X extensions. Only clients with the server's byte order are supported.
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
  std::uint32_t bytes;  // required length; a minimum unless `exact`
  bool exact, localOnly;
};
// Calls the handler for the request's minor opcode, or returns an X error.
template <std::size_t N>
int serveRequest(XClient* client, const RequestKind (&kinds)[N]) {
  const std::uint8_t minor = client->request[1];
  if (minor >= N || !kinds[minor].serve) return X_BAD_REQUEST;
  const RequestKind& kind = kinds[minor];
  if (kind.localOnly && !client->isLocal) return X_BAD_REQUEST;
  if (client->requestBytes < kind.bytes || (kind.exact && client->requestBytes != kind.bytes)) return X_BAD_LENGTH;
  return kind.serve(client);
}

// The screen that the request names; null: no such screen.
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

// Replaces an option's line in the server's configuration file, for the next start. Not 0: the line was not found or
// not written.
int saveOption(const XScreen* screen, const char* key, const char* line);
void logSavedOption(const XScreen* screen, int result);
