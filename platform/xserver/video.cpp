#include "platform/xserver/video.h"

#include <X11/X.h>
#include <X11/extensions/Xv.h>
#include <X11/extensions/Xvproto.h>

#include <algorithm>

#include "platform/driver_host/driver_regions.h"
#include "platform/xserver/atoms.h"
#include "platform/xserver/connection.h"
#include "platform/xserver/display.h"
#include "platform/xserver/paint.h"
#include "platform/xserver/visuals.h"
#include "platform/xserver/x_extensions.h"

namespace xserver {
namespace {

constexpr Id firstPort = 0x500;  // in the server's own range, like the encodings after them
constexpr Id encodingOffset = 0x40;

struct Port {
  XVideoAdaptor* adaptor;
  Client* grabber = nullptr;
  const Window* window = nullptr;  // that shows the video; null: none
};
std::vector<Port> ports;
uint32_t watchedUntil = 0;  // until then the main loop wakes up, so that the driver can free its scaler and memory

Port& portOf(const Request& request, Id id) {
  checkOwn(request, id - firstPort < ports.size(), XvBadPort, id);
  return ports[id - firstPort];
}
XScreen* screen() { return &display()->screen; }

void stop(Port& port) {
  if (!port.window) return;
  port.window = nullptr;
  port.adaptor->StopVideo(screen(), port.adaptor->port, 0);
  constexpr uint32_t longest = 20'000;  // milliseconds
  watchedUntil = now() + longest;
}

// ---- adaptors and formats

void append(std::vector<uint8_t>& to, const void* data, size_t size, size_t room) {
  const auto* first = static_cast<const uint8_t*>(data);
  to.insert(to.end(), first, first + size);
  to.resize(to.size() + room - size);
}
template <class T>
void append(std::vector<uint8_t>& to, const T& record) {
  append(to, &record, sizeof(T), sizeof(T));
}
void appendText(std::vector<uint8_t>& to, const char* text, size_t size) {
  append(to, text, size, (size + 3) & ~size_t{3});
}

void queryAdaptors(const Request& request) {
  find<Window>(request.as<xvQueryAdaptorsReq>().window);
  std::vector<uint8_t> more;
  for (size_t i = 0; i < ports.size(); ++i) {
    const XVideoAdaptor& adaptor = *ports[i].adaptor;
    std::vector<xvFormat> formats;
    for (int f = 0; f < adaptor.formatCount; ++f)
      for (const Visual& visual : visuals())
        if (visual.depth == adaptor.formats[f].depth && adaptor.formats[f].visualClass == visual.visualClass)
          formats.push_back({.visual = visual.id, .depth = uint8_t(visual.depth)});
    xvAdaptorInfo info{};
    info.base_id = firstPort + Id(i);
    info.name_size = uint16_t(strlen(adaptor.name));
    info.num_ports = 1;
    info.num_formats = uint16_t(formats.size());
    info.type = uint8_t(adaptor.type);
    append(more, info);
    appendText(more, adaptor.name, info.name_size);
    for (const xvFormat& format : formats) append(more, format);
  }
  xvQueryAdaptorsReply answer{};
  answer.num_adaptors = uint16_t(ports.size());
  reply(request, answer, more);
}

void queryEncodings(const Request& request) {
  const Id id = request.as<xvQueryEncodingsReq>().port;
  const XVideoAdaptor& adaptor = *portOf(request, id).adaptor;
  xvEncodingInfo info{};
  info.encoding = id + encodingOffset;
  info.name_size = uint16_t(strlen(adaptor.encoding));
  info.width = uint16_t(adaptor.maxWidth);
  info.height = uint16_t(adaptor.maxHeight);
  info.rate = {.numerator = 1, .denominator = 1};
  std::vector<uint8_t> more;
  append(more, info);
  appendText(more, adaptor.encoding, info.name_size);
  xvQueryEncodingsReply answer{};
  answer.num_encodings = 1;
  reply(request, answer, more);
}

struct ImageKind {
  const char* order;
  uint8_t bits, planes;
  uint32_t chromaRows;  // rows of pixels per row of chroma samples
};
ImageKind kindOf(uint32_t id) {
  switch (id) {
    case X_IMAGE_YV12:
      return {"YVU", 12, 3, 2};
    case X_IMAGE_I420:
      return {"YUV", 12, 3, 2};
    case X_IMAGE_UYVY:
      return {"UYVY", 16, 1, 1};
    default:
      return {"YUYV", 16, 1, 1};
  }
}

void listFormats(const Request& request) {
  const XVideoAdaptor& adaptor = *portOf(request, request.as<xvListImageFormatsReq>().port).adaptor;
  std::vector<uint8_t> more;
  for (int i = 0; i < adaptor.imageCount; ++i) {
    // The GUIDs of these formats differ only in their first 4 bytes.
    constexpr uint8_t tail[12] = {0, 0, 0x10, 0, 0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71};
    const ImageKind kind = kindOf(adaptor.images[i]);
    xvImageFormatInfo info{};
    info.id = adaptor.images[i];
    info.type = XvYUV;
    info.byte_order = LSBFirst;
    memcpy(info.guid, &info.id, 4);
    memcpy(info.guid + 4, tail, sizeof(tail));
    info.bpp = kind.bits;
    info.num_planes = kind.planes;
    info.format = kind.planes > 1 ? XvPlanar : XvPacked;
    info.y_sample_bits = info.u_sample_bits = info.v_sample_bits = 8;
    info.horz_y_period = info.vert_y_period = 1;
    info.horz_u_period = info.horz_v_period = 2;
    info.vert_u_period = info.vert_v_period = kind.chromaRows;
    memcpy(info.comp_order, kind.order, strlen(kind.order));
    info.scanline_order = XvTopToBottom;
    append(more, info);
  }
  xvListImageFormatsReply answer{};
  answer.num_formats = uint32_t(adaptor.imageCount);
  reply(request, answer, more);
}

struct ImageLayout {
  int width, height, planes, size;
  int pitches[3] = {}, offsets[3] = {};
};
ImageLayout layoutOf(const XVideoAdaptor& adaptor, uint32_t id, int width, int height) {
  check(std::find(adaptor.images, adaptor.images + adaptor.imageCount, id) != adaptor.images + adaptor.imageCount,
        BadMatch, id);
  ImageLayout layout{width, height, kindOf(id).planes, 0};
  layout.size =
      adaptor.QueryImageAttributes(screen(), id, &layout.width, &layout.height, layout.pitches, layout.offsets);
  return layout;
}

void queryImage(const Request& request) {
  auto& wire = request.as<xvQueryImageAttributesReq>();
  const ImageLayout layout = layoutOf(*portOf(request, wire.port).adaptor, wire.id, wire.width, wire.height);
  std::vector<uint32_t> words;
  for (const auto& list : {layout.pitches, layout.offsets})
    for (int i = 0; i < layout.planes; ++i) words.push_back(uint32_t(list[i]));
  xvQueryImageAttributesReply answer{};
  answer.num_planes = uint32_t(layout.planes);
  answer.data_size = uint32_t(layout.size);
  answer.width = uint16_t(layout.width);
  answer.height = uint16_t(layout.height);
  reply(request, answer, bytesOf(words));
}

void queryBestSize(const Request& request) {
  auto& wire = request.as<xvQueryBestSizeReq>();
  int width = wire.drw_w, height = wire.drw_h;
  portOf(request, wire.port)
      .adaptor->QueryBestSize(screen(), wire.motion, wire.vid_w, wire.vid_h, wire.drw_w, wire.drw_h, &width, &height);
  xvQueryBestSizeReply answer{};
  answer.actual_width = uint16_t(width);
  answer.actual_height = uint16_t(height);
  reply(request, answer);
}

// ---- attributes

void queryAttributes(const Request& request) {
  const XVideoAdaptor& adaptor = *portOf(request, request.as<xvQueryPortAttributesReq>().port).adaptor;
  std::vector<uint8_t> more;
  xvQueryPortAttributesReply answer{};
  answer.num_attributes = uint32_t(adaptor.attributeCount);
  for (int i = 0; i < adaptor.attributeCount; ++i) {
    const XVideoAttribute& attribute = adaptor.attributes[i];
    internAtom(attribute.name);
    const size_t size = strlen(attribute.name) + 1;
    xvAttributeInfo info{};
    info.flags = uint32_t((attribute.flags & X_VIDEO_SETTABLE ? XvSettable : 0) |
                          (attribute.flags & X_VIDEO_GETTABLE ? XvGettable : 0));
    info.min = attribute.minimum;
    info.max = attribute.maximum;
    info.size = uint32_t((size + 3) & ~size_t{3});
    answer.text_size += info.size;
    append(more, info);
    appendText(more, attribute.name, size);
  }
  reply(request, answer, more);
}

const XVideoAttribute& attributeOf(const Port& port, uint32_t atom, int need) {
  const std::string& name = atomName(atom);
  const XVideoAttribute *first = port.adaptor->attributes, *end = first + port.adaptor->attributeCount;
  const auto* found = std::find_if(first, end, [&](const XVideoAttribute& one) { return name == one.name; });
  check(found != end && found->flags & need, BadMatch, atom);
  return *found;
}

void setAttribute(const Request& request) {
  auto& wire = request.as<xvSetPortAttributeReq>();
  const Port& port = portOf(request, wire.port);
  const XVideoAttribute& attribute = attributeOf(port, wire.attribute, X_VIDEO_SETTABLE);
  // The driver clamps the value to the attribute's range.
  const int status =
      port.adaptor->SetPortAttribute(screen(), xf86InternName(attribute.name), wire.value, port.adaptor->port);
  check(status == X_VIDEO_SUCCESS, uint8_t(status));
}

void getAttribute(const Request& request) {
  auto& wire = request.as<xvGetPortAttributeReq>();
  const Port& port = portOf(request, wire.port);
  const XVideoAttribute& attribute = attributeOf(port, wire.attribute, X_VIDEO_GETTABLE);
  int value = 0;
  const int status =
      port.adaptor->GetPortAttribute(screen(), xf86InternName(attribute.name), &value, port.adaptor->port);
  check(status == X_VIDEO_SUCCESS, uint8_t(status));
  xvGetPortAttributeReply answer{};
  answer.value = value;
  reply(request, answer);
}

// ---- images

void grab(const Request& request) {
  Port& port = portOf(request, request.as<xvGrabPortReq>().port);
  xvGrabPortReply answer{};
  if (port.grabber && port.grabber != &request.client)
    answer.result = XvAlreadyGrabbed;
  else
    port.grabber = &request.client;
  reply(request, answer);
}
void ungrab(const Request& request) {
  Port& port = portOf(request, request.as<xvUngrabPortReq>().port);
  if (port.grabber == &request.client) port.grabber = nullptr;
}

void stopVideo(const Request& request) {
  auto& wire = request.as<xvStopVideoReq>();
  Port& port = portOf(request, wire.port);
  if (port.window && port.window->id == wire.drawable) stop(port);
}

void putImage(const Request& request) {
  auto& wire = request.as<xvPutImageReq>();
  Port& port = portOf(request, wire.port);
  const Canvas canvas = canvasFor(wire.drawable, *find<Gc>(wire.gc));
  check(canvas.window, BadMatch, wire.drawable);
  const ImageLayout image = layoutOf(*port.adaptor, wire.id, wire.width, wire.height);
  const auto pixels = request.after(sizeof(wire), size_t(image.size));
  check(wire.src_x >= 0 && wire.src_y >= 0 && wire.src_x + wire.src_w <= image.width &&
            wire.src_y + wire.src_h <= image.height,
        BadValue);
  if (port.grabber && port.grabber != &request.client) return;
  if (consoleIsActive() || !wire.src_w || !wire.src_h || !wire.drw_w || !wire.drw_h) return;
  const XVideoRectangle source{wire.src_x, wire.src_y, wire.src_w, wire.src_h},
      target{canvas.x + wire.drw_x, canvas.y + wire.drw_y, wire.drw_w, wire.drw_h};
  const Region shown =
      intersect(canvas.clip, Region(Box{target.x, target.y, target.x + target.width, target.y + target.height}));
  if (port.window && port.window != canvas.window) stop(port);
  if (shown.empty()) return stop(port);
  XRegion clip{};
  storeRegion(clip, shown);
  const int status = port.adaptor->PutImage(screen(), &source, &target, wire.id, pixels.data(), image.width,
                                            image.height, 0, &clip, port.adaptor->port);
  xf86RegionRelease(&clip);
  check(status == X_VIDEO_SUCCESS, uint8_t(status));
  port.window = canvas.window;
}

void queryExtension(const Request& request) {
  xvQueryExtensionReply answer{};
  answer.version = XvVersion;
  answer.revision = XvRevision;
  reply(request, answer);
}
void selectNotify(const Request&) {}  // no events: video only stops if its window changes, which has its own events

void handle(const Request& request) {
  constexpr struct {
    int minor;
    void (*serve)(const Request&);
  } table[] = {
      {xv_QueryExtension, queryExtension},
      {xv_QueryAdaptors, queryAdaptors},
      {xv_QueryEncodings, queryEncodings},
      {xv_GrabPort, grab},
      {xv_UngrabPort, ungrab},
      {xv_StopVideo, stopVideo},
      {xv_SelectVideoNotify, selectNotify},
      {xv_SelectPortNotify, selectNotify},
      {xv_QueryBestSize, queryBestSize},
      {xv_SetPortAttribute, setAttribute},
      {xv_GetPortAttribute, getAttribute},
      {xv_QueryPortAttributes, queryAttributes},
      {xv_ListImageFormats, listFormats},
      {xv_QueryImageAttributes, queryImage},
      {xv_PutImage, putImage},
  };
  for (const auto& row : table)
    if (row.minor == request.client.minor) return row.serve(request);
  throw ProtocolError{BadRequest};
}

}  // namespace

void stopVideoIn(const Window& window) {
  for (Port& port : ports)
    if (port.window == &window) stop(port);
}

void releaseVideoPorts(const Client& client) {
  for (Port& port : ports)
    if (port.grabber == &client) port.grabber = nullptr;
}

void addVideo() {
  if (!display()) return;
  for (XVideoAdaptor* adaptor : DriverHost::now().adaptors) ports.push_back({adaptor});
  if (ports.empty()) return;
  addExtension({XvName, handle, XvNumEvents, XvNumErrors});
  constexpr int often = 100;  // milliseconds
  addWatch({[] { return -1; }, [] {}, [] { return int32_t(watchedUntil - now()) > 0 ? often : -1; }, [] {}});
}

}  // namespace xserver
