// Server side of the direct-rendering extension, with which the GL library sets up direct rendering.
#include <xf86drm.h>

#include "abi/dri_wire.h"
#include "platform/xserver/direct_device.h"
#include "platform/xserver/x_extensions.h"

namespace xserver {
namespace {

struct DriContext {
  static constexpr Kind kind = Kind::DriContext;
  static constexpr uint8_t missing = BadValue;
  uint32_t hardware;
  explicit DriContext(uint32_t hardware) : hardware(hardware) {}
  ~DriContext() {
    if (device.dri) drmDestroyContext(device.dri->device, hardware);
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
  const std::string busId = device.dri->info->busId;
  record.sareaHandle = device.dri->sareaHandle;
  record.busIdLength = uint32_t(busId.size());
  reply(request, record, bytesOf(busId));
}

// A client's contexts and drawables are freed when it disconnects, so there is nothing to close.
void closeConnection(const Request& request) { checkedScreen<DriScreenRequest>(request); }

void authenticate(const Request& request) {
  uint32_t magic = checkedScreen<DriAuthRequest>(request).magic;
  answer(request, drmAuthMagic(device.dri->device, magic) == 0);
}

void getDriverName(const Request& request) {
  checkedScreen<DriScreenRequest>(request);
  const XDriInfo& info = *device.dri->info;
  const std::string name = info.clientDriverName;
  DriDriverNameReply record{};
  record.major = uint32_t(info.driverVersion[0]);
  record.minor = uint32_t(info.driverVersion[1]);
  record.patch = uint32_t(info.driverVersion[2]);
  record.nameLength = uint32_t(name.size());
  reply(request, record, bytesOf(name));
}

void getDeviceInfo(const Request& request) {
  checkedScreen<DriScreenRequest>(request);
  const XDriInfo& info = *device.dri->info;
  DriDeviceInfoReply record{};
  record.frameBufferHandle = device.dri->frameBuffer;
  record.size = uint32_t(info.frameBufferSize);
  record.stride = uint32_t(info.frameBufferStride);
  record.privateSize = uint32_t(info.devicePrivateSize);
  reply(request, record, {static_cast<const uint8_t*>(info.devicePrivate), size_t(info.devicePrivateSize)});
}

void createContext(const Request& request) {
  auto& wire = checkedScreen<DriCreateContextRequest>(request);
  // Accepts any visual: the driver's own pbuffer configurations have visuals that the server does not know.
  checkNewId(request.client, wire.context);
  drm_context_t hardware;
  check(drmCreateContext(device.dri->device, &hardware) == 0, BadAlloc);
  addResource(request.client, wire.context, std::make_shared<DriContext>(hardware));
  answer(request, hardware);
}

void destroyContext(const Request& request) {
  Id id = checkedScreen<DriIdRequest>(request).id;
  find<DriContext>(id);
  server.resources.erase(id);
}

void createDrawable(const Request& request) {
  answer(request, addDirectClient(*windowOf(checkedScreen<DriIdRequest>(request)), request.client));
}

void destroyDrawable(const Request& request) {
  removeDirectClient(*windowOf(checkedScreen<DriIdRequest>(request)), request.client);
}

void getDrawableInfo(const Request& request) {
  auto window = windowOf(checkedScreen<DriIdRequest>(request));
  DirectWindowInfo place = describeDirectWindow(*window);
  DriDrawableInfoReply record{};
  record.head.detail = uint8_t(place.index);
  record.stamp = place.stamp;
  record.x = record.backX = int16_t(place.x);
  record.y = record.backY = int16_t(place.y);
  record.width = int16_t(window->width);
  record.height = int16_t(window->height);
  std::vector<WireClip> clips;
  for (const Box& box : place.clip.boxes)
    clips.push_back({uint16_t(box.x1), uint16_t(box.y1), uint16_t(box.x2), uint16_t(box.y2)});
  record.clipCount = uint32_t(clips.size());
  reply(request, record, bytesOf(clips));
}

void openFullScreen(const Request& request) {
  auto window = windowOf(checkedScreen<DriIdRequest>(request));
  bool whole = window->direct.drawable && window->place.clip == Region(server.screen.surface.bounds());
  if (whole) {
    device.fullScreen = window.get();
    device.dri->sarea->fullScreenOpen = 1;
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

void addDirectRendering() { addExtension({driExtensionName, handle}); }

}  // namespace xserver
