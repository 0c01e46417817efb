#include "platform/xserver/x_extensions.h"

#include "platform/xserver/requests.h"

namespace xserver {
namespace {

constexpr uint8_t firstMajor = 128, firstEvent = 64, firstError = 128;

std::vector<Extension>& all() {
  static std::vector<Extension> list;
  return list;
}

struct BigRequestsEnableReply {
  xGenericReply head;  // data00: the maximum length, in 4-byte units
};

void enableBigRequests(const Request& request) {
  check(request.client.minor == 0, BadRequest);
  check(request.data.size() == 4, BadLength);
  request.client.bigRequests = true;
  BigRequestsEnableReply answer{};
  answer.head.data00 = maximumRequest / 4;
  reply(request, answer);
}

}  // namespace

void addExtension(Extension extension) {
  extension.major = firstMajor;
  extension.firstEvent = firstEvent;
  extension.firstError = firstError;
  for (const Extension& other : all()) {
    ++extension.major;
    extension.firstEvent = uint8_t(extension.firstEvent + other.events);
    extension.firstError = uint8_t(extension.firstError + other.errors);
  }
  all().push_back(extension);
}

const std::vector<Extension>& extensions() { return all(); }

void dispatchExtension(const Request& request) {
  size_t index = request.client.major - firstMajor;
  check(index < all().size(), BadRequest);
  request.client.minor = request.data[1];
  all()[index].handle(request);
}

const Extension& extensionOf(const Request& request) { return all()[request.client.major - firstMajor]; }

void addBigRequests() { addExtension({"BIG-REQUESTS", enableBigRequests}); }

void onQueryExtension(const Request& request) {
  auto& wire = request.as<xQueryExtensionReq>();
  auto text = request.after(sizeof(wire), wire.nbytes);
  std::string_view name(reinterpret_cast<const char*>(text.data()), wire.nbytes);
  xQueryExtensionReply answer{};
  for (const Extension& extension : all()) {
    if (name != extension.name) continue;
    answer.present = 1;
    answer.major_opcode = extension.major;
    answer.first_event = extension.events ? extension.firstEvent : 0;
    answer.first_error = extension.errors ? extension.firstError : 0;
  }
  reply(request, answer);
}

void onListExtensions(const Request& request) {
  std::string names;
  for (const Extension& extension : all()) {
    std::string name = extension.name;
    names += char(name.size());
    names += name;
  }
  xListExtensionsReply answer{};
  answer.nExtensions = uint8_t(all().size());
  reply(request, answer, bytesOf(names));
}

}  // namespace xserver
