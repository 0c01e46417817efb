// Images in requests and replies. In the protocol, bitmaps have one bit per pixel, the leftmost in the lowest bit, and
// rows are padded to 32 bits.
#include <algorithm>

#include "platform/xserver/paint.h"
#include "platform/xserver/requests.h"
#include "platform/xserver/visuals.h"

namespace xserver {
namespace {

size_t rowBytes(int pixels, int bits) { return (size_t(pixels) * size_t(bits) + 31) / 32 * 4; }

int wireBits(int depth) {
  for (const PixmapFormat& format : pixmapFormats())
    if (format.depth == depth) return format.bits;
  throw ProtocolError{BadMatch};
}

uint32_t readWire(const uint8_t* row, int x, int bits) {
  switch (bits) {
    case 1:
      return row[x / 8] >> (x % 8) & 1;
    case 8:
      return row[x];
    case 16:
      return reinterpret_cast<const uint16_t*>(row)[x];
    default:
      return reinterpret_cast<const uint32_t*>(row)[x];
  }
}

void writeWire(uint8_t* row, int x, int bits, uint32_t pixel) {
  switch (bits) {
    case 1:
      row[x / 8] |= uint8_t((pixel & 1) << (x % 8));
      break;
    case 8:
      row[x] = uint8_t(pixel);
      break;
    case 16:
      reinterpret_cast<uint16_t*>(row)[x] = uint16_t(pixel);
      break;
    default:
      reinterpret_cast<uint32_t*>(row)[x] = pixel;
      break;
  }
}

}  // namespace

void onPutImage(const Request& request) {
  auto& wire = request.as<xPutImageReq>();
  auto gc = find<Gc>(wire.gc);
  Canvas canvas = canvasFor(wire.drawable, *gc);
  int bits = 1, planes = 1;
  switch (wire.format) {
    case XYBitmap:
      check(wire.depth == 1, BadMatch);
      break;
    case XYPixmap:
      check(wire.depth == canvas.surface.depth, BadMatch);
      planes = wire.depth;
      break;
    case ZPixmap:
      check(wire.depth == canvas.surface.depth && !wire.leftPad, BadMatch);
      bits = wireBits(wire.depth);
      break;
    default:
      throw ProtocolError{BadValue, wire.format};
  }
  check(wire.leftPad < 32, BadMatch, wire.leftPad);
  size_t row = rowBytes(wire.width + wire.leftPad, bits), plane = row * wire.height;
  auto data = request.after(sizeof(wire));
  check(data.size() == plane * size_t(planes), BadLength);

  // Only converts rows that the clip region can show.
  Box open = canvas.clip.bounds();
  int first = std::max(0, open.y1 - canvas.y - wire.dstY);
  int end = std::min<int>(wire.height, open.y2 - canvas.y - wire.dstY);
  if (first >= end || !wire.width) return;
  Image image(wire.width, end - first);
  for (int p = 0; p < planes; ++p)
    for (int y = first; y < end; ++y) {
      const uint8_t* from = data.data() + plane * size_t(p) + row * size_t(y);
      uint32_t* to = image.row(y - first);
      // The highest plane comes first.
      for (int x = 0; x < wire.width; ++x) to[x] = to[x] << 1 | readWire(from, x + wire.leftPad, bits);
    }
  if (wire.format == XYBitmap)
    for (uint32_t& pixel : image.pixels) pixel = pixel ? gc->foreground : gc->background;
  putImage(canvas, *gc, image, wire.dstX, wire.dstY + first);
}

void onGetImage(const Request& request) {
  auto& wire = request.as<xGetImageReq>();
  check(wire.format == XYPixmap || wire.format == ZPixmap, BadValue, wire.format);
  Surface surface;
  Box area{wire.x, wire.y, wire.x + wire.width, wire.y + wire.height};
  xGetImageReply answer{};
  std::shared_ptr<Pixmap> pixmap = findOrNull<Pixmap>(wire.drawable);
  if (pixmap) {
    surface = pixmap->surface;
  } else {
    auto window = findOrNull<Window>(wire.drawable);
    check(window != nullptr, BadDrawable, wire.drawable);
    check(!window->inputOnly && window->place.viewable, BadMatch, wire.drawable);
    int edge = window->border;
    check(area.x1 >= -edge && area.y1 >= -edge && area.x2 <= window->width + edge && area.y2 <= window->height + edge,
          BadMatch);
    surface = surfaceOf(*window);
    area = {area.x1 + window->place.x, area.y1 + window->place.y, area.x2 + window->place.x, area.y2 + window->place.y};
    answer.visual = window->visual->id;
  }
  check(wire.width && wire.height && intersect(area, surface.bounds()) == area, BadMatch);
  int depth = surface.depth, bits = wire.format == ZPixmap ? wireBits(depth) : 1;
  Image image = readImage(surface, area);
  std::vector<uint32_t> planes;  // the mask of each plane; in a ZPixmap a single mask for all of them
  if (wire.format == ZPixmap)
    planes.push_back(wire.planeMask & depthMask(depth));
  else
    for (int p = depth; p-- > 0;)
      if (wire.planeMask >> p & 1) planes.push_back(1u << p);
  size_t row = rowBytes(wire.width, bits), plane = row * wire.height;
  std::vector<uint8_t> data(plane * planes.size());
  for (size_t p = 0; p < planes.size(); ++p)
    for (int y = 0; y < wire.height; ++y)
      for (int x = 0; x < wire.width; ++x) {
        uint32_t pixel = image.row(y)[x] & planes[p];
        writeWire(&data[plane * p + row * size_t(y)], x, bits, wire.format == ZPixmap ? pixel : pixel != 0);
      }
  answer.depth = uint8_t(depth);
  reply(request, answer, data);
}

}  // namespace xserver
