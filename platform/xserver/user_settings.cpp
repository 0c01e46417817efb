// Requests for user settings and for devices that the machine lacks. Values are checked and stored for queries, but
// have no other effect.
#include "platform/xserver/requests.h"

namespace xserver {
namespace {

struct Settings {
  int accelerationNumerator = 2, accelerationDenominator = 1, threshold = 4;
  int bellPercent = 50, bellPitch = 400, bellDuration = 100, keyClick = 0;
  uint8_t autoRepeat = 1;
} settings;

}  // namespace

void onChangeKeyboardControl(const Request& request) {
  auto& wire = request.as<xChangeKeyboardControlReq>();
  auto values = request.rows<uint32_t>(sizeof(wire));
  check(!(wire.mask & ~0xFFu), BadValue, wire.mask);
  size_t next = 0;
  for (uint32_t bit = 1; bit <= KBAutoRepeatMode; bit <<= 1) {
    if (!(wire.mask & bit)) continue;
    check(next < values.size(), BadLength);
    int value = int16_t(values[next++]);
    switch (bit) {
      case KBKeyClickPercent:
        settings.keyClick = value < 0 ? 0 : value;
        break;
      case KBBellPercent:
        settings.bellPercent = value < 0 ? 50 : value;
        break;
      case KBBellPitch:
        settings.bellPitch = value < 0 ? 400 : value;
        break;
      case KBBellDuration:
        settings.bellDuration = value < 0 ? 100 : value;
        break;
      case KBAutoRepeatMode:
        settings.autoRepeat = value != AutoRepeatModeOff;
        break;
    }
  }
  check(next == values.size(), BadLength);
}

void onGetKeyboardControl(const Request& request) {
  xGetKeyboardControlReply answer{};
  answer.globalAutoRepeat = settings.autoRepeat;
  answer.keyClickPercent = uint8_t(settings.keyClick);
  answer.bellPercent = uint8_t(settings.bellPercent);
  answer.bellPitch = uint16_t(settings.bellPitch);
  answer.bellDuration = uint16_t(settings.bellDuration);
  reply(request, answer);
}

void onBell(const Request& request) {
  int percent = request.as<xBellReq>().percent;
  check(percent >= -100 && percent <= 100, BadValue, uint32_t(percent));
}

void onChangePointerControl(const Request& request) {
  auto& wire = request.as<xChangePointerControlReq>();
  if (wire.doAccel) {
    check(wire.accelDenum != 0, BadValue);
    settings.accelerationNumerator = wire.accelNum < 0 ? 2 : wire.accelNum;
    settings.accelerationDenominator = wire.accelDenum < 0 ? 1 : wire.accelDenum;
  }
  if (wire.doThresh) settings.threshold = wire.threshold < 0 ? 4 : wire.threshold;
}

void onGetPointerControl(const Request& request) {
  xGetPointerControlReply answer{};
  answer.accelNumerator = uint16_t(settings.accelerationNumerator);
  answer.accelDenominator = uint16_t(settings.accelerationDenominator);
  answer.threshold = uint16_t(settings.threshold);
  reply(request, answer);
}

// The socket's mode controls access: only programs of the same user can connect, and no request can change that.
void onChangeHosts(const Request&) { throw ProtocolError{BadAccess}; }
void onSetAccessControl(const Request&) { throw ProtocolError{BadAccess}; }

void onListHosts(const Request& request) {
  xListHostsReply answer{};
  answer.enabled = xTrue;
  reply(request, answer);
}

}  // namespace xserver
