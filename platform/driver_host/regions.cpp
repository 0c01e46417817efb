// Regions, worked out band by band.
#include <algorithm>

#include "platform/driver_host/driver_host.h"

namespace {

bool covers(const XRegion* region, int x, int y) {
  return std::any_of(region->boxes, region->boxes + region->count,
                     [=](const XBox& box) { return x >= box.x1 && x < box.x2 && y >= box.y1 && y < box.y2; });
}

template <class Inside>
void combine(XRegion* target, const XRegion* first, const XRegion* second, Inside inside) {
  std::vector<std::int16_t> xs, ys;
  for (const XRegion* region : {first, second})
    for (int i = 0; i < region->count; i++) {
      const XBox& box = region->boxes[i];
      xs.insert(xs.end(), {box.x1, box.x2});
      ys.insert(ys.end(), {box.y1, box.y2});
    }
  for (auto* edges : {&xs, &ys}) {
    std::ranges::sort(*edges);
    edges->erase(std::unique(edges->begin(), edges->end()), edges->end());
  }
  std::vector<XBox> boxes;
  for (std::size_t j = 0; j + 1 < ys.size(); j++)
    for (std::size_t i = 0; i + 1 < xs.size(); i++) {
      if (!inside(covers(first, xs[i], ys[j]), covers(second, xs[i], ys[j]))) continue;
      if (!boxes.empty() && boxes.back().y1 == ys[j] && boxes.back().x2 == xs[i])
        boxes.back().x2 = xs[i + 1];
      else
        boxes.push_back({xs[i], ys[j], xs[i + 1], ys[j + 1]});
    }
  xf86RegionRelease(target);
  if (boxes.empty()) return;
  target->boxes = static_cast<XBox*>(xf86NeverFail(boxes.size() * sizeof(XBox)));
  target->count = static_cast<int>(boxes.size());
  std::ranges::copy(boxes, target->boxes);
}

}  // namespace

extern "C" {

void xf86RegionUnion(XRegion* target, const XRegion* first, const XRegion* second) {
  combine(target, first, second, [](bool a, bool b) { return a || b; });
}
void xf86RegionIntersect(XRegion* target, const XRegion* first, const XRegion* second) {
  combine(target, first, second, [](bool a, bool b) { return a && b; });
}
void xf86RegionSubtract(XRegion* target, const XRegion* from, const XRegion* what) {
  combine(target, from, what, [](bool a, bool b) { return a && !b; });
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
