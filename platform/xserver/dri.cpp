// The direct-rendering extension: what a GL library asks before its programs talk to the card by themselves.
#include <xf86drm.h>

#include "abi/dri_wire.h"
#include "platform/xserver/direct_device.h"
#include "platform/xserver/extensions.h"

namespace xserver {
namespace {

// The clients are told the driver's version, and take no other.
constexpr uint32_t driverVersion[] = {8, 13, 4};
const std::string driverName = "mirvo";

struct DriContext {
  static constexpr Kind kind = Kind::DriContext;
  static constexpr uint8_t missing = BadValue;
  uint32_t hardware;
  explicit DriContext(uint32_t hardware) : hardware(hardware) {}
  ~DriContext() {
    if (device.sarea) drmDestroyContext(device.screen.fd, hardware);
  }
};

template <class T>
const T& checkedScreen(const Request& request) {
  auto& wire = request.as<T>();
  check(wire.screen == 0, BadValue, wire.screen);
  return wire;
}

std::shared_ptr<Window> windowOf(const DriIdRequest& wire) {
  auto window = findOrNull<Window>(wire.id);
  check(window && !window->inputOnly, BadDrawable, wire.id);
  return window;
}

void answer(const Request& request, uint32_t result) {
  DriResultReply record{};
  record.result = result;
  reply(request, record);
}

void queryCapable(const Request& request) {
  checkedScreen<DriScreenRequest>(request);
  answer(request, 1);
}

void openConnection(const Request& request) {
  checkedScreen<DriScreenRequest>(request);
  DriConnectionReply record{};
  record.sareaHandle = device.sareaHandle;
  record.busIdLength = uint32_t(device.busId.size());
  reply(request, record, bytesOf(device.busId));
}

// What the client made goes when it disconnects, so there is nothing to close.
void closeConnection(const Request& request) { checkedScreen<DriScreenRequest>(request); }

void authenticate(const Request& request) {
  uint32_t magic = checkedScreen<DriAuthRequest>(request).magic;
  answer(request, drmAuthMagic(device.screen.fd, magic) == 0);
}

void getDriverName(const Request& request) {
  checkedScreen<DriScreenRequest>(request);
  DriDriverNameReply record{};
  record.major = driverVersion[0];
  record.minor = driverVersion[1];
  record.patch = driverVersion[2];
  record.nameLength = uint32_t(driverName.size());
  reply(request, record, bytesOf(driverName));
}

void getDeviceInfo(const Request& request) {
  checkedScreen<DriScreenRequest>(request);
  const DriverScreen& screen = device.screen;
  DriDeviceInfoReply record{};
  record.frameBufferHandle = screen.memoryHandle;
  record.size = screen.memorySize;
  record.stride = screen.pitch;
  record.privateSize = sizeof(screen.parameters);
  reply(request, record, {reinterpret_cast<const uint8_t*>(&screen.parameters), sizeof(screen.parameters)});
}

void createContext(const Request& request) {
  auto& wire = checkedScreen<DriCreateContextRequest>(request);
  // The driver adds configurations of its own for pbuffers, whose visuals are unknown here.
  checkNewId(request.client, wire.context);
  drm_context_t hardware;
  check(drmCreateContext(device.screen.fd, &hardware) == 0, BadAlloc);
  addResource(request.client, wire.context, std::make_shared<DriContext>(hardware));
  answer(request, hardware);
}

void destroyContext(const Request& request) {
  Id id = checkedScreen<DriIdRequest>(request).id;
  find<DriContext>(id);
  server.resources.erase(id);
}

void createDrawable(const Request& request) {
  answer(request, useDirectly(*windowOf(checkedScreen<DriIdRequest>(request)), request.client));
}

void destroyDrawable(const Request& request) {
  stopUsing(*windowOf(checkedScreen<DriIdRequest>(request)), request.client);
}

void getDrawableInfo(const Request& request) {
  auto window = windowOf(checkedScreen<DriIdRequest>(request));
  DirectPlace place = describeDirectWindow(*window);
  DriDrawableInfoReply record{};
  record.head.detail = uint8_t(place.index);
  record.stamp = place.stamp;
  record.x = record.backX = int16_t(place.x);
  record.y = record.backY = int16_t(place.y);
  record.width = int16_t(window->width);
  record.height = int16_t(window->height);
  std::vector<WireClip> clips = wireClips(place.clip);
  record.clipCount = uint32_t(clips.size());
  reply(request, record, bytesOf(clips));
}

void openFullScreen(const Request& request) {
  auto window = windowOf(checkedScreen<DriIdRequest>(request));
  bool whole = window->direct.drawable && window->place.clip == Region(server.screen.surface.bounds());
  if (whole) {
    device.fullScreen = window.get();
    device.sarea->fullScreenOpen = 1;
  }
  answer(request, whole);
}

void closeFullScreen(const Request& request) {
  bool own = device.fullScreen == windowOf(checkedScreen<DriIdRequest>(request)).get();
  if (own) leaveFullScreen();
  answer(request, own);
}

const Procedure table[DriRequestCodes] = {
    {queryCapable, sizeof(DriScreenRequest)},         {openConnection, sizeof(DriScreenRequest)},
    {closeConnection, sizeof(DriScreenRequest)},      {authenticate, sizeof(DriAuthRequest)},
    {getDriverName, sizeof(DriScreenRequest)},        {getDeviceInfo, sizeof(DriScreenRequest)},
    {createContext, sizeof(DriCreateContextRequest)}, {destroyContext, sizeof(DriIdRequest)},
    {createDrawable, sizeof(DriIdRequest)},           {destroyDrawable, sizeof(DriIdRequest)},
    {getDrawableInfo, sizeof(DriIdRequest)},          {openFullScreen, sizeof(DriIdRequest)},
    {closeFullScreen, sizeof(DriIdRequest)},
};

void handle(const Request& request) {
  check(request.client.minor < DriRequestCodes, BadRequest);
  call(table[request.client.minor], request);
}

}  // namespace

std::vector<WireClip> wireClips(const Region& region) {
  std::vector<WireClip> clips;
  for (const Box& box : region.boxes)
    clips.push_back({uint16_t(box.x1), uint16_t(box.y1), uint16_t(box.x2), uint16_t(box.y2)});
  return clips;
}

void addDirectRendering() { addExtension({driExtensionName, handle}); }

}  // namespace xserver
