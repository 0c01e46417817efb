// The extension by which programs ask for the screen's size and change it. The picture that the display driver set stays,
// so there is one size, one rotation and one refresh rate to choose.
#include <X11/extensions/randr.h>
#include <X11/extensions/randrproto.h>

#include "platform/xserver/extensions.h"
#include "platform/xserver/records.h"

namespace xserver {
namespace {

constexpr uint16_t refreshRate = 60;

void queryVersion(const Request& request) {
  request.as<xRRQueryVersionReq>();
  xRRQueryVersionReply answer{};
  answer.majorVersion = 1;
  answer.minorVersion = 1;
  reply(request, answer);
}

void getScreenInfo(const Request& request) {
  find<Window>(request.as<xRRGetScreenInfoReq>().window);
  const Screen& screen = server.screen;
  xRRGetScreenInfoReply answer{};
  answer.setOfRotations = RR_Rotate_0;
  answer.root = screen.root->id;
  answer.nSizes = 1;
  answer.rotation = RR_Rotate_0;
  answer.rate = refreshRate;
  answer.nrateEnts = 2;  // how many there are, and each
  const std::vector<uint16_t> sizesAndRates = {uint16_t(screen.surface.width),    uint16_t(screen.surface.height),
                                               uint16_t(screen.widthMillimetres), uint16_t(screen.heightMillimetres),
                                               uint16_t(1),                       refreshRate};
  reply(request, answer, bytesOf(sizesAndRates));
}

void setScreenConfig(const Request& request) {
  auto& wire = request.as<xRR1_0SetScreenConfigReq>();
  check(wire.sizeID == 0, BadValue, wire.sizeID);
  check(wire.rotation == RR_Rotate_0, BadMatch, wire.rotation);
  xRRSetScreenConfigReply answer{};
  answer.status = RRSetConfigSuccess;
  answer.newTimestamp = now();
  answer.root = server.screen.root->id;
  reply(request, answer);
}

void handle(const Request& request) {
  switch (request.client.minor) {
    case X_RRQueryVersion:
      return queryVersion(request);
    case X_RRSetScreenConfig:
      return setScreenConfig(request);
    case X_RRSelectInput:  // nothing ever changes
      find<Window>(request.as<xRRSelectInputReq>().window);
      return;
    case X_RRGetScreenInfo:
      return getScreenInfo(request);
    default:
      throw ProtocolError{BadRequest};
  }
}

}  // namespace

void addScreenSizes() { addExtension({RANDR_NAME, handle, 1, 0}); }

}  // namespace xserver
