#include "platform/driver_host/driver_regions.h"

#include "platform/driver_host/driver_host.h"

using xserver::Box;
using xserver::Region;

Region regionOf(const XRegion& region) {
  std::vector<Box> boxes;
  for (const XBox* box = region.boxes; box != region.boxes + region.count; box++)
    boxes.push_back({box->x1, box->y1, box->x2, box->y2});
  return Region(boxes);
}

void storeRegion(XRegion& target, const Region& region) {
  xf86RegionRelease(&target);
  if (region.empty()) return;
  target.boxes = static_cast<XBox*>(xf86NeverFail(region.boxes.size() * sizeof(XBox)));
  for (const Box& box : region.boxes)
    target.boxes[target.count++] = {static_cast<std::int16_t>(box.x1), static_cast<std::int16_t>(box.y1),
                                    static_cast<std::int16_t>(box.x2), static_cast<std::int16_t>(box.y2)};
}

extern "C" {

void xf86RegionUnion(XRegion* target, const XRegion* first, const XRegion* second) {
  storeRegion(*target, unite(regionOf(*first), regionOf(*second)));
}
void xf86RegionIntersect(XRegion* target, const XRegion* first, const XRegion* second) {
  storeRegion(*target, intersect(regionOf(*first), regionOf(*second)));
}
void xf86RegionSubtract(XRegion* target, const XRegion* from, const XRegion* what) {
  storeRegion(*target, subtract(regionOf(*from), regionOf(*what)));
}
void xf86RegionTranslate(XRegion* region, int x, int y) {
  const auto moved = [](int value, int by) { return static_cast<std::int16_t>(value + by); };
  for (XBox* box = region->boxes; box != region->boxes + region->count; box++)
    *box = {moved(box->x1, x), moved(box->y1, y), moved(box->x2, x), moved(box->y2, y)};
}
void xf86RegionRelease(XRegion* region) {
  xf86free(region->boxes);
  *region = {};
}

int xf86TraverseTree(XWindow* top, int (*visit)(XWindow* window, void* data), void* data) {
  if (visit(top, data) != X_WALK_CHILDREN) return 0;
  for (XWindow* child = top->firstChild; child; child = child->nextSibling) xf86TraverseTree(child, visit, data);
  return 1;
}
}
