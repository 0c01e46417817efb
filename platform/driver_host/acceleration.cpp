// The server's acceleration and cursor layers, and the clipping of lines for drivers.
#include <cstdlib>
#include <cstring>

#include "platform/driver_host/driver_host.h"
#include "platform/driver_host/driver_regions.h"

namespace {

// Finds a screen's host data by its index in the list. `at` throws if the index lies outside it.
HostScreen& hostOf(const XServerScreen* screen) {
  return *DriverHost::now().screens.at(static_cast<std::size_t>(screen->index));
}

// Stands in for a driver's own FillSolidRects. A single setup serves all boxes, so colour,
// operation and planes hold for the whole call. A box's right and lower edges are exclusive: x1 =
// 10 and x2 = 30 make a width of 20.
void fillRectangles(XScreen* screen, int colour, int rop, unsigned planes, int count, const XBox* boxes) {
  const XAccel* draw = hostOf(screen->running).accel;
  draw->SetupForSolidFill(screen, colour, rop, planes);
  for (const XBox* box = boxes; box != boxes + count; box++)
    draw->SubsequentSolidFillRect(screen, box->x1, box->y1, box->x2 - box->x1, box->y2 - box->y1);
}

}  // namespace

// `target` is the destination, and each source box lies at its place minus (dx, dy). Returns
// false, with nothing drawn, if the driver has set no screen copy.
bool copyOnScreen(HostScreen& host, const xserver::Region& target, int dx, int dy, int operation, unsigned planes) {
  const XAccel* draw = host.accel;
  if (!draw || !draw->SetupForScreenToScreenCopy) return false;
  constexpr int opaque = -1;
  // Source and destination may overlap, so a move to the right runs from right to left and a move
  // down from the bottom up; otherwise pixels would be overwritten before they are read. For dx =
  // 5 the horizontal direction is -1.
  draw->SetupForScreenToScreenCopy(&host.screen, dx > 0 ? -1 : 1, dy > 0 ? -1 : 1, operation, planes, opaque);
  // A box may also cover the source of another one, so the order of the boxes matters as well as
  // the direction inside each.
  for (const xserver::Box& box : inCopyOrder(target, dx, dy))
    draw->SubsequentScreenToScreenCopy(&host.screen, box.x1 - dx, box.y1 - dy, box.x1, box.y1, box.x2 - box.x1,
                                       box.y2 - box.y1);
  return true;
}

extern "C" {

XCursorLayer* xf86CreateCursorInfoRec() { return new XCursorLayer{}; }
void xf86DestroyCursorInfoRec(XCursorLayer* record) { delete record; }
// The record is kept by pointer, even when the result is 0. The driver must have set the maximum
// size before this call.
int xf86InitCursor(XServerScreen* screen, XCursorLayer* record) {
  hostOf(screen).cursor = record;
  return record->MaxWidth > 0 && record->MaxHeight > 0;
}

XAccel* XAACreateInfoRec() { return new XAccel{}; }
void XAADestroyInfoRec(XAccel* record) { delete record; }
// The driver fills in its hooks first, as they are examined here. A FillSolidRects of its own is
// kept; without Sync the result is 0.
int XAAInit(XServerScreen* screen, XAccel* record) {
  hostOf(screen).accel = record;
  if (record->SetupForSolidFill && !record->FillSolidRects) record->FillSolidRects = fillRectangles;
  return record->Sync != nullptr;
}

void XAACopyWindow(XWindow* window, XPoint oldOrigin, XRegion* source) {
  constexpr int copy = 3;
  // The window already has its new position here, while `source` still describes the old one. A
  // window moved from x = 10 to x = 40 gives dx = 30; the region is shifted by that and cut to
  // what the window may show now.
  const int dx = window->x - oldOrigin.x, dy = window->y - oldOrigin.y;
  copyOnScreen(hostOf(window->screen), intersect(regionOf(window->borderClip), moved(regionOf(*source), dx, dy)), dx,
               dy, copy, ~0u);
}
// Paints with the CPU. Patterns are a single pixel here.
void XAAPaintWindow(XWindow* window, XRegion* region, int what) {
  const XPixmap& pixmap = *window->screen->pixmap;
  const std::uint32_t colour = what ? window->borderPixel : window->backgroundPixel;
  // Copies this many bytes of the 32-bit colour per pixel, so depths must be whole bytes and at
  // most 32 bits. On a little-endian CPU these are the low bytes.
  const auto bytes = static_cast<std::size_t>(pixmap.bitsPerPixel / 8);
  for (const XBox* box = region->boxes; box != region->boxes + region->count; box++)
    for (int y = box->y1; y < box->y2; y++)
      for (int x = box->x1; x < box->x2; x++)
        std::memcpy(static_cast<char*>(pixmap.data) + y * pixmap.pitch + x * static_cast<int>(bytes), &colour, bytes);
}

int DGAInit(XServerScreen* screen, XDgaFunctions* functions, XDgaMode* modes, int count) {
  HostScreen& host = hostOf(screen);
  host.dga = functions;
  host.dgaModes = modes;
  host.dgaModeCount = count;
  return 1;
}

// The bias has one bit for each octant; miClipZeroLine takes it as an argument and picks the bit
// of its line.
void miSetZeroLineBias(XServerScreen* screen, unsigned bias) { hostOf(screen).lineBias = bias; }
unsigned miGetZeroLineBias(XServerScreen* screen) { return hostOf(screen).lineBias; }

// Walks the line pixel by pixel rather than computing intersections, so the clipped ends are
// pixels of the unclipped line. The box includes its x2 and y2 here. Returns -1, with the line
// unchanged, if no pixel is inside. The time grows with the length of the line.
int miClipZeroLine(const XBox* box, XLine* line, int octant, unsigned bias, int* startClipped, int* endClipped) {
  const bool yMajor = octant & X_Y_MAJOR;
  const int dx = std::abs(line->x2 - line->x1), dy = std::abs(line->y2 - line->y1);
  const std::int64_t steps = yMajor ? dy : dx, minor = yMajor ? dx : dy;
  const int right = octant & X_X_DECREASING ? -1 : 1, down = octant & X_Y_DECREASING ? -1 : 1;
  const int tie = static_cast<int>(bias >> octant & 1);
  // The loop overwrites the ends of `line`, but positions must still be counted from the original
  // start.
  const XLine whole = *line;
  bool any = false;
  std::int64_t first = 0, last = 0;
  for (std::int64_t i = 0; i <= steps; i++) {
    const int major = static_cast<int>(i);
    // Rounds the minor offset to the nearest pixel; `tie` decides exact halves. With 4 steps and a
    // minor distance of 2, step 1 gives (4 + 4) / 8 = 1 without bias and 7 / 8 = 0 with it. A line
    // of one pixel has no steps and must not divide by zero.
    const int side = steps ? static_cast<int>((2 * minor * i + steps - tie) / (2 * steps)) : 0;
    const int x = whole.x1 + right * (yMajor ? side : major), y = whole.y1 + down * (yMajor ? major : side);
    if (x < box->x1 || x > box->x2 || y < box->y1 || y > box->y2) {
      // Both coordinates move in one direction only, so a line that has left the box cannot come
      // back.
      if (any) break;
      continue;
    }
    if (!any) {
      line->x1 = x, line->y1 = y;
      first = i;
    }
    any = true;
    last = i;
    line->x2 = x, line->y2 = y;
  }
  *startClipped = any && first > 0;
  *endClipped = any && last < steps;
  return any ? 0 : -1;
}
}
