#include "platform/xserver/idle.h"

#include <X11/X.h>
#include <X11/Xmd.h>
//
#include <X11/extensions/dpmsproto.h>

#include <algorithm>

#include "platform/xserver/connection.h"
#include "platform/xserver/display.h"
#include "platform/xserver/requests.h"
#include "platform/xserver/x_extensions.h"

namespace xserver {
namespace {

uint32_t lastActivity = 0;

// Timeouts are off by default, because screenshots are taken long after the last input.
struct Saver {
  int timeout = 0, interval = 0;  // seconds
  uint8_t preferBlanking = 1, allowExposures = 1;
  bool active = false;
} saver;

struct PowerSaving {
  bool enabled = true;
  uint16_t timeouts[3] = {};  // seconds until standby, suspend, off; 0: never
  uint16_t level = DPMSModeOn;
} power;

bool canSleep() { return display() && display()->setPower; }

void activateSaver(bool on) {
  if (saver.active == on) return;
  saver.active = on;
  if (!display()) return;
  XServerScreen& running = display()->running;
  if (running.SaveScreen && !consoleIsActive()) running.SaveScreen(&running, !on);
}

void setLevel(uint16_t level) {
  if (power.level == level || !canSleep()) return;
  power.level = level;
  if (!consoleIsActive()) display()->setPower(&display()->screen, level, 0);
}

// The deepest level whose timeout has passed.
uint16_t levelAfter(uint32_t seconds) {
  for (int i = 2; i >= 0; --i)
    if (power.enabled && power.timeouts[i] && seconds >= power.timeouts[i]) return uint16_t(i + 1);
  return DPMSModeOn;
}

int untilNext() {
  const auto rest = int64_t(now() - lastActivity);
  int64_t next = -1;
  const auto add = [&](int seconds) {
    const int64_t left = seconds * int64_t{1000} - rest;
    if (seconds && (next < 0 || left < next)) next = std::max<int64_t>(left, 0);
  };
  if (!saver.active) add(saver.timeout);
  if (power.enabled && canSleep())
    for (int i = power.level; i < 3; ++i) add(power.timeouts[i]);
  return int(std::min<int64_t>(next, 3'600'000));
}

void checkTimeouts() {
  const uint32_t seconds = (now() - lastActivity) / 1000;
  if (saver.timeout && seconds >= uint32_t(saver.timeout)) activateSaver(true);
  if (const uint16_t level = levelAfter(seconds); level > power.level) setLevel(level);
}

// ---- the DPMS extension

void getTimeouts(const Request& request) {
  xDPMSGetTimeoutsReply answer{};
  answer.standby = power.timeouts[0];
  answer.suspend = power.timeouts[1];
  answer.off = power.timeouts[2];
  reply(request, answer);
}

void setTimeouts(const Request& request) {
  auto& wire = request.as<xDPMSSetTimeoutsReq>();
  // A deeper level must not have a shorter timeout.
  check(!wire.off || wire.off >= std::max(wire.suspend, wire.standby), BadValue, wire.off);
  check(!wire.suspend || wire.suspend >= wire.standby, BadValue, wire.suspend);
  power.timeouts[0] = wire.standby;
  power.timeouts[1] = wire.suspend;
  power.timeouts[2] = wire.off;
}

void handle(const Request& request) {
  switch (request.client.minor) {
    case X_DPMSGetVersion: {
      request.as<xDPMSGetVersionReq>();
      xDPMSGetVersionReply answer{};
      answer.majorVersion = 1;
      answer.minorVersion = 1;
      return reply(request, answer);
    }
    case X_DPMSCapable: {
      xDPMSCapableReply answer{};
      answer.capable = canSleep();
      return reply(request, answer);
    }
    case X_DPMSGetTimeouts:
      return getTimeouts(request);
    case X_DPMSSetTimeouts:
      return setTimeouts(request);
    case X_DPMSEnable:
      power.enabled = true;
      return;
    case X_DPMSDisable:
      setLevel(DPMSModeOn);
      power.enabled = false;
      return;
    case X_DPMSForceLevel: {
      const uint16_t level = request.as<xDPMSForceLevelReq>().level;
      check(power.enabled, BadMatch);
      check(level <= DPMSModeOff, BadValue, level);
      if (level == DPMSModeOn) lastActivity = now();
      return setLevel(level);
    }
    case X_DPMSInfo: {
      xDPMSInfoReply answer{};
      answer.power_level = power.level;
      answer.state = power.enabled;
      return reply(request, answer);
    }
    default:
      throw ProtocolError{BadRequest};
  }
}

}  // namespace

void startIdleTimers() {
  lastActivity = now();
  addWatch({[] { return -1; }, [] {}, untilNext, checkTimeouts});
}

void wakeDisplay() {
  setLevel(DPMSModeOn);
  activateSaver(false);
}

void noteActivity() {
  lastActivity = now();
  wakeDisplay();
}

void addPowerSaving() {
  if (canSleep()) addExtension({DPMSExtensionName, handle});
}

void onSetScreenSaver(const Request& request) {
  auto& wire = request.as<xSetScreenSaverReq>();
  check(wire.preferBlank <= DefaultBlanking, BadValue, wire.preferBlank);
  check(wire.allowExpose <= DefaultExposures, BadValue, wire.allowExpose);
  saver.timeout = std::max<int>(wire.timeout, 0);
  saver.interval = std::max<int>(wire.interval, 0);
  saver.preferBlanking = wire.preferBlank == DefaultBlanking ? 1 : wire.preferBlank;
  saver.allowExposures = wire.allowExpose == DefaultExposures ? 1 : wire.allowExpose;
}

void onGetScreenSaver(const Request& request) {
  xGetScreenSaverReply answer{};
  answer.timeout = uint16_t(saver.timeout);
  answer.interval = uint16_t(saver.interval);
  answer.preferBlanking = saver.preferBlanking;
  answer.allowExposures = saver.allowExposures;
  reply(request, answer);
}

void onForceScreenSaver(const Request& request) {
  const uint8_t mode = request.as<xForceScreenSaverReq>().mode;
  check(mode <= ScreenSaverActive, BadValue, mode);
  if (mode == ScreenSaverReset) lastActivity = now();
  activateSaver(mode == ScreenSaverActive);
}

}  // namespace xserver
