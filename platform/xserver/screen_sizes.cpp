// The RANDR extension, with which programs choose the desktop's size and the display's mode: from a list of sizes or,
// since version 1.2, through controllers and outputs. This server has one of each.
#include <X11/extensions/randr.h>
#include <X11/extensions/randrproto.h>

#include <algorithm>
#include <utility>

#include "platform/xserver/display.h"
#include "platform/xserver/events.h"
#include "platform/xserver/modes.h"
#include "platform/xserver/records.h"
#include "platform/xserver/x_extensions.h"

namespace xserver {
namespace {

constexpr Id controllerId = 0x400, outputId = 0x401, firstModeId = 0x410;  // in the server's own range
constexpr std::string_view outputName = "VGA-0";

struct Watcher {
  Client* client;
  Id window;
  uint16_t mask;
};
std::vector<Watcher> watchers;
uint8_t firstEvent = 0;
uint32_t changed = 0;        // time of the last change
bool controllerOff = false;  // switched off by a program, usually before it sets another mode
bool isPrimary = true;

Id idOf(const XMode& mode) {
  const auto& modes = displayModes();
  return firstModeId + Id(std::find(modes.begin(), modes.end(), &mode) - modes.begin());
}
Id shownMode() { return controllerOff ? Id(None) : idOf(currentMode()); }

struct Size {
  int width, height;
  std::vector<const XMode*> modes;
};
std::vector<Size> sizes() {
  std::vector<Size> all;
  for (const XMode* mode : displayModes()) {
    auto same = std::find_if(all.begin(), all.end(), [&](const Size& size) {
      return size.width == mode->HDisplay && size.height == mode->VDisplay;
    });
    if (same == all.end()) same = all.insert(all.end(), {mode->HDisplay, mode->VDisplay, {}});
    same->modes.push_back(mode);
  }
  return all;
}
size_t sizeIndex() {
  const std::vector<Size> all = sizes();
  for (size_t i = 0; i < all.size(); ++i)
    if (all[i].width == server.screen.surface.width && all[i].height == server.screen.surface.height) return i;
  return 0;
}
uint16_t millimetres(int pixels) { return uint16_t(pixels * 254 / 960); }

void notifyWatchers() {
  changed = now();
  const Screen& screen = server.screen;
  for (const Watcher& watcher : std::vector(watchers)) {
    const auto tell = [&](uint16_t mask, const auto& event) {
      static_assert(sizeof(event) == sizeof(xEvent));
      if (watcher.mask & mask) sendEvent(*watcher.client, reinterpret_cast<const xEvent&>(event));
    };
    xRRScreenChangeNotifyEvent size{};
    size.type = uint8_t(firstEvent + RRScreenChangeNotify);
    size.rotation = RR_Rotate_0;
    size.timestamp = size.configTimestamp = changed;
    size.root = screen.root->id;
    size.window = watcher.window;
    size.sizeID = uint16_t(sizeIndex());
    size.widthInPixels = uint16_t(screen.surface.width);
    size.heightInPixels = uint16_t(screen.surface.height);
    size.widthInMillimeters = uint16_t(screen.widthMillimetres);
    size.heightInMillimeters = uint16_t(screen.heightMillimetres);
    tell(RRScreenChangeNotifyMask, size);
    const Box shown = viewport();
    xRRCrtcChangeNotifyEvent controller{};
    controller.type = uint8_t(firstEvent + RRNotify);
    controller.subCode = RRNotify_CrtcChange;
    controller.timestamp = changed;
    controller.window = watcher.window;
    controller.crtc = controllerId;
    controller.mode = shownMode();
    controller.rotation = RR_Rotate_0;
    controller.x = int16_t(shown.x1);
    controller.y = int16_t(shown.y1);
    controller.width = uint16_t(shown.x2 - shown.x1);
    controller.height = uint16_t(shown.y2 - shown.y1);
    tell(RRCrtcChangeNotifyMask, controller);
  }
}

// ---- sizes

void queryVersion(const Request& request) {
  request.as<xRRQueryVersionReq>();
  xRRQueryVersionReply answer{};
  answer.majorVersion = 1;
  answer.minorVersion = 3;
  reply(request, answer);
}

void getScreenInfo(const Request& request) {
  find<Window>(request.as<xRRGetScreenInfoReq>().window);
  const std::vector<Size> all = sizes();
  std::vector<uint16_t> words;
  for (const Size& size : all)
    for (const int value : {size.width, size.height, int(millimetres(size.width)), int(millimetres(size.height))})
      words.push_back(uint16_t(value));
  const size_t rates = words.size();
  for (const Size& size : all) {
    words.push_back(uint16_t(size.modes.size()));
    for (const XMode* mode : size.modes) words.push_back(uint16_t(refreshRate(*mode)));
  }
  xRRGetScreenInfoReply answer{};
  answer.setOfRotations = answer.rotation = RR_Rotate_0;
  answer.root = server.screen.root->id;
  answer.timestamp = answer.configTimestamp = changed;
  answer.nSizes = uint16_t(all.size());
  answer.sizeID = uint16_t(sizeIndex());
  answer.rate = uint16_t(refreshRate(currentMode()));
  answer.nrateEnts = uint16_t(words.size() - rates);
  reply(request, answer, bytesOf(words));
}

void darken(bool on) {
  if (std::exchange(controllerOff, on) == on || !display() || !display()->running.SaveScreen) return;
  display()->running.SaveScreen(&display()->running, !on);
}

bool setModeAndSize(const Client& client, const XMode& mode) {
  saveModeBefore(client);
  if (!switchMode(mode)) return false;
  darken(false);
  setPanning(false);
  moveViewport(0, 0);
  return resizeDesktop(mode.HDisplay, mode.VDisplay);
}

void setScreenConfig(const Request& request) {
  auto& wire = request.as<xRR1_0SetScreenConfigReq>();
  const std::vector<Size> all = sizes();
  check(wire.sizeID < all.size(), BadValue, wire.sizeID);
  check(wire.rotation == RR_Rotate_0, BadMatch, wire.rotation);
  const int rate = request.data.size() >= sizeof(xRRSetScreenConfigReq) ? request.as<xRRSetScreenConfigReq>().rate : 0;
  const auto& modes = all[wire.sizeID].modes;
  auto wanted = rate ? std::find_if(modes.begin(), modes.end(), [&](auto* mode) { return refreshRate(*mode) == rate; })
                     : modes.begin();
  check(wanted != modes.end(), BadValue, uint32_t(rate));
  const bool done = setModeAndSize(request.client, **wanted);
  if (done) notifyWatchers();
  xRRSetScreenConfigReply answer{};
  answer.status = done ? RRSetConfigSuccess : RRSetConfigFailed;
  answer.newTimestamp = answer.newConfigTimestamp = changed;
  answer.root = server.screen.root->id;
  reply(request, answer);
}

void selectInput(const Request& request) {
  auto& wire = request.as<xRRSelectInputReq>();
  find<Window>(wire.window);
  std::erase_if(watchers,
                [&](const Watcher& one) { return one.client == &request.client && one.window == wire.window; });
  if (wire.enable) watchers.push_back({&request.client, wire.window, wire.enable});
}

// ---- controller and output

// Programs shrink the desktop to the minimum while the display is off, and calculate with its size.
Box smallestDesktop() { return {0, 0, std::min(320, largestDesktop().x2), std::min(200, largestDesktop().y2)}; }

void getSizeRange(const Request& request) {
  find<Window>(request.as<xRRGetScreenSizeRangeReq>().window);
  xRRGetScreenSizeRangeReply answer{};
  answer.minWidth = uint16_t(smallestDesktop().x2);
  answer.minHeight = uint16_t(smallestDesktop().y2);
  answer.maxWidth = uint16_t(largestDesktop().x2);
  answer.maxHeight = uint16_t(largestDesktop().y2);
  reply(request, answer);
}

void setSize(const Request& request) {
  auto& wire = request.as<xRRSetScreenSizeReq>();
  find<Window>(wire.window);
  const Box shown = viewport();
  check(wire.width >= smallestDesktop().x2 && wire.width <= largestDesktop().x2, BadValue, wire.width);
  check(wire.height >= smallestDesktop().y2 && wire.height <= largestDesktop().y2, BadValue, wire.height);
  check(controllerOff || (shown.x2 <= wire.width && shown.y2 <= wire.height), BadMatch);
  saveModeBefore(request.client);
  resizeDesktop(wire.width, wire.height);
  server.screen.widthMillimetres = int(wire.widthInMillimeters);
  server.screen.heightMillimetres = int(wire.heightInMillimeters);
  notifyWatchers();
}

void getResources(const Request& request) {
  find<Window>(request.as<xRRGetScreenResourcesReq>().window);
  std::string names;
  std::vector<xRRModeInfo> modes;
  for (const XMode* mode : displayModes()) {
    xRRModeInfo& info = modes.emplace_back();
    info.id = idOf(*mode);
    info.width = uint16_t(mode->HDisplay);
    info.height = uint16_t(mode->VDisplay);
    info.dotClock = uint32_t(mode->Clock) * 1000;
    info.hSyncStart = uint16_t(mode->HSyncStart);
    info.hSyncEnd = uint16_t(mode->HSyncEnd);
    info.hTotal = uint16_t(mode->HTotal);
    info.vSyncStart = uint16_t(mode->VSyncStart);
    info.vSyncEnd = uint16_t(mode->VSyncEnd);
    info.vTotal = uint16_t(mode->VTotal);
    info.modeFlags = mode->Flags & 0x3F;
    const std::string name = std::to_string(mode->HDisplay) + "x" + std::to_string(mode->VDisplay);
    info.nameLength = uint16_t(name.size());
    names += name;
  }
  const std::vector<Id> parts{controllerId, outputId};
  std::vector<uint8_t> more;
  for (const auto part : {bytesOf(parts), bytesOf(modes), bytesOf(names)})
    more.insert(more.end(), part.begin(), part.end());
  xRRGetScreenResourcesReply answer{};
  answer.timestamp = answer.configTimestamp = changed;
  answer.nCrtcs = answer.nOutputs = 1;
  answer.nModes = uint16_t(modes.size());
  answer.nbytesNames = uint16_t(names.size());
  reply(request, answer, more);
}

template <class T>
void checkOutput(const Request& request) {
  const Id id = request.as<T>().output;
  checkOwn(request, id == outputId, BadRROutput, id);
}
template <class T>
const T& ofController(const Request& request) {
  const T& wire = request.as<T>();
  checkOwn(request, wire.crtc == controllerId, BadRRCrtc, wire.crtc);
  return wire;
}

void getOutput(const Request& request) {
  checkOutput<xRRGetOutputInfoReq>(request);
  std::vector<Id> words{controllerId};
  for (const XMode* mode : displayModes()) words.push_back(idOf(*mode));
  std::vector<uint8_t> more(bytesOf(words).begin(), bytesOf(words).end());
  more.insert(more.end(), outputName.begin(), outputName.end());
  xRRGetOutputInfoReply answer{};
  answer.timestamp = changed;
  answer.crtc = controllerOff ? Id(None) : controllerId;
  answer.mmWidth = millimetres(largestDesktop().x2);
  answer.mmHeight = millimetres(largestDesktop().y2);
  answer.connection = RR_Connected;
  answer.nCrtcs = answer.nPreferred = 1;
  answer.nModes = uint16_t(displayModes().size());
  answer.nameLength = uint16_t(outputName.size());
  reply(request, answer, more);
}

void getController(const Request& request) {
  ofController<xRRGetCrtcInfoReq>(request);
  const std::vector<Id> outputs(controllerOff ? 1 : 2, outputId);  // the current outputs, then the possible ones
  xRRGetCrtcInfoReply answer{};
  answer.timestamp = changed;
  if (!controllerOff) {
    const Box shown = viewport();
    answer.x = int16_t(shown.x1);
    answer.y = int16_t(shown.y1);
    answer.width = uint16_t(shown.x2 - shown.x1);
    answer.height = uint16_t(shown.y2 - shown.y1);
    answer.mode = shownMode();
  }
  answer.rotation = answer.rotations = RR_Rotate_0;
  answer.nOutput = uint16_t(outputs.size() - 1);
  answer.nPossibleOutput = 1;
  reply(request, answer, bytesOf(outputs));
}

bool configure(const xRRSetCrtcConfigReq& wire, const XMode* mode) {
  if (!mode) return darken(true), true;
  if (!switchMode(*mode)) return false;
  darken(false);
  setPanning(false);
  moveViewport(wire.x, wire.y);
  return true;
}

void setController(const Request& request) {
  auto& wire = ofController<xRRSetCrtcConfigReq>(request);
  const auto outputs = request.rows<Id>(sizeof(wire));
  const XMode* mode = nullptr;
  if (wire.mode != None) {
    checkOwn(request, wire.mode - firstModeId < displayModes().size(), BadRRMode, wire.mode);
    mode = displayModes()[wire.mode - firstModeId];
    check(wire.x >= 0 && wire.y >= 0 && wire.x + mode->HDisplay <= server.screen.surface.width &&
              wire.y + mode->VDisplay <= server.screen.surface.height,
          BadValue);
  }
  check(outputs.size() == (mode ? 1 : 0), BadMatch);
  for (const Id output : outputs) checkOwn(request, output == outputId, BadRROutput, output);
  check(wire.rotation == RR_Rotate_0, BadMatch, wire.rotation);
  saveModeBefore(request.client);
  const bool done = configure(wire, mode);
  if (done) notifyWatchers();
  xRRSetCrtcConfigReply answer{};
  answer.status = done ? RRSetConfigSuccess : RRSetConfigFailed;
  answer.newTimestamp = changed;
  reply(request, answer);
}

// ---- gamma

std::vector<XColor> ramp() { return display() ? colourRamp(*display()) : std::vector<XColor>(); }

void getGammaSize(const Request& request) {
  ofController<xRRGetCrtcGammaSizeReq>(request);
  xRRGetCrtcGammaSizeReply answer{};
  answer.size = uint16_t(ramp().size());
  reply(request, answer);
}

constexpr uint16_t XColor::*parts[] = {&XColor::red, &XColor::green, &XColor::blue};

void getGamma(const Request& request) {
  ofController<xRRGetCrtcGammaReq>(request);
  const std::vector<XColor> colours = ramp();
  std::vector<uint16_t> levels;
  for (auto part : parts)
    for (const XColor& colour : colours) levels.push_back(colour.*part);
  xRRGetCrtcGammaReply answer{};
  answer.size = uint16_t(colours.size());
  reply(request, answer, bytesOf(levels));
}

void setGamma(const Request& request) {
  auto& wire = ofController<xRRSetCrtcGammaReq>(request);
  check(wire.size && wire.size == ramp().size(), BadMatch, wire.size);
  request.after(sizeof(wire), size_t{6} * wire.size);
  const auto levels = request.rows<uint16_t>(sizeof(wire));
  std::vector<XColor> colours(wire.size);
  for (size_t i = 0; i < colours.size(); ++i)
    for (size_t part = 0; part < 3; ++part) colours[i].*parts[part] = levels[part * colours.size() + i];
  check(setColourRamp(*display(), colours), BadMatch);
}

// ---- panning

void getPanning(const Request& request) {
  ofController<xRRGetPanningReq>(request);
  xRRGetPanningReply answer{};
  answer.timestamp = changed;
  if (isPanning()) {
    answer.width = uint16_t(server.screen.surface.width);
    answer.height = uint16_t(server.screen.surface.height);
  }
  reply(request, answer);
}

void setPanningArea(const Request& request) {
  auto& wire = ofController<xRRSetPanningReq>(request);
  check(wire.left + wire.width <= server.screen.surface.width && wire.top + wire.height <= server.screen.surface.height,
        BadValue);
  setPanning(wire.width > 0 && wire.height > 0);
  xRRSetPanningReply answer{};
  answer.status = RRSetConfigSuccess;
  answer.newTimestamp = changed;
  reply(request, answer);
}

void getTransform(const Request& request) {
  ofController<xRRGetCrtcTransformReq>(request);
  xRRGetCrtcTransformReply answer{};
  for (xRenderTransform* transform : {&answer.pendingTransform, &answer.currentTransform})
    transform->matrix11 = transform->matrix22 = transform->matrix33 = 1 << 16;
  reply(request, answer);
}

// The output has no properties.
void listProperties(const Request& request) {
  checkOutput<xRRListOutputPropertiesReq>(request);
  xRRListOutputPropertiesReply answer{};
  reply(request, answer);
}
void getProperty(const Request& request) {
  checkOutput<xRRGetOutputPropertyReq>(request);
  xRRGetOutputPropertyReply answer{};
  reply(request, answer);
}

void getPrimary(const Request& request) {
  find<Window>(request.as<xRRGetOutputPrimaryReq>().window);
  xRRGetOutputPrimaryReply answer{};
  answer.output = isPrimary ? outputId : Id(None);
  reply(request, answer);
}
void setPrimary(const Request& request) {
  auto& wire = request.as<xRRSetOutputPrimaryReq>();
  find<Window>(wire.window);
  checkOwn(request, wire.output == None || wire.output == outputId, BadRROutput, wire.output);
  isPrimary = wire.output != None;
}

void handle(const Request& request) {
  constexpr struct {
    int minor;
    void (*serve)(const Request&);
  } table[] = {
      {X_RRQueryVersion, queryVersion},       {X_RRSetScreenConfig, setScreenConfig},
      {X_RRSelectInput, selectInput},         {X_RRGetScreenInfo, getScreenInfo},
      {X_RRGetScreenSizeRange, getSizeRange}, {X_RRSetScreenSize, setSize},
      {X_RRGetScreenResources, getResources}, {X_RRGetScreenResourcesCurrent, getResources},
      {X_RRGetOutputInfo, getOutput},         {X_RRListOutputProperties, listProperties},
      {X_RRGetOutputProperty, getProperty},   {X_RRGetCrtcInfo, getController},
      {X_RRSetCrtcConfig, setController},     {X_RRGetCrtcGammaSize, getGammaSize},
      {X_RRGetCrtcGamma, getGamma},           {X_RRSetCrtcGamma, setGamma},
      {X_RRGetCrtcTransform, getTransform},   {X_RRGetPanning, getPanning},
      {X_RRSetPanning, setPanningArea},       {X_RRSetOutputPrimary, setPrimary},
      {X_RRGetOutputPrimary, getPrimary},
  };
  for (const auto& row : table)
    if (row.minor == request.client.minor) return row.serve(request);
  throw ProtocolError{BadRequest};
}

}  // namespace

void releaseScreen(const Client& client) {
  std::erase_if(watchers, [&](const Watcher& watcher) { return watcher.client == &client; });
  if (!restoreModeAfter(client)) return;
  darken(false);
  notifyWatchers();
}

void addScreenSizes() {
  changed = now();
  addExtension({RANDR_NAME, handle, RRNumberEvents, RRNumberErrors});
  firstEvent = extensions().back().firstEvent;
}

}  // namespace xserver
