// The display driver's own extension, as the client driver asks it.
#include "abi/private_extension.h"
#include "platform/xserver/direct_device.h"
#include "platform/xserver/extensions.h"
#include "platform/xserver/visuals.h"

namespace xserver {
namespace {

constexpr uint32_t patchLevel = 4;

void queryVersion(const Request& request) {
  vavedarivuv::QueryVersionReply answer{};
  answer.major = vavedarivuv::majorVersion;
  answer.minor = vavedarivuv::minorVersion;
  answer.fill[0] = patchLevel;
  reply(request, answer);
}

void getDrawableInfo(const Request& request) {
  auto& wire = request.as<vavedarivuv::GetDrawableInfoRequest>();
  check(wire.screen == 0, BadValue, wire.screen);
  auto window = findOrNull<Window>(wire.drawable);
  check(window != nullptr, BadValue, wire.drawable);
  DirectPlace place = describeDirectWindow(*window);
  std::vector<WireClip> clips = wireClips(place.clip);
  vavedarivuv::GetDrawableInfoReply answer{};
  answer.index = place.index;
  answer.stamp = place.stamp;
  answer.x = int16_t(place.x);
  answer.y = int16_t(place.y);
  answer.width = int16_t(window->width);
  answer.height = int16_t(window->height);
  answer.clipCount = uint32_t(clips.size());
  reply(request, answer, bytesOf(clips));
}

void getVisualConfigPrivates(const Request& request) {
  auto& wire = request.as<vavedarivuv::GetVisualConfigPrivatesRequest>();
  check(wire.screen == 0, BadValue, wire.screen);
  std::vector<vavedarivuv::VisualPrivate> rows;
  for (size_t i = 0; i < visuals().size(); ++i) rows.push_back({visuals()[i].id, bufferConfigs()[i].samples});
  vavedarivuv::GetVisualConfigPrivatesReply answer{};
  answer.count = uint32_t(rows.size());
  reply(request, answer, bytesOf(rows));
}

void handle(const Request& request) {
  switch (request.client.minor) {
    case vavedarivuv::queryVersion:
      return call({queryVersion, 4}, request);
    case vavedarivuv::getDrawableInfo:
      return call({getDrawableInfo, sizeof(vavedarivuv::GetDrawableInfoRequest)}, request);
    case vavedarivuv::getVisualConfigPrivates:
      return call({getVisualConfigPrivates, sizeof(vavedarivuv::GetVisualConfigPrivatesRequest)}, request);
    default:
      throw ProtocolError{BadRequest};
  }
}

}  // namespace

void addDrawableInformation() { addExtension({vavedarivuv::name, handle, 3}); }

}  // namespace xserver
