#include "platform/driver_host/region.h"

#include <algorithm>
#include <climits>

namespace xserver {
namespace {

struct Span {
  int x1, x2;
  bool operator==(const Span&) const = default;
};

// Reads a region band by band; between bands and after the last one there are no spans.
struct BandReader {
  const std::vector<Box>& boxes;
  size_t at = 0;

  // The spans on line y, and the next line where they change.
  void spans(int y, std::vector<Span>& out, int& nextY) {
    out.clear();
    while (at < boxes.size() && boxes[at].y2 <= y) ++at;
    if (at == boxes.size()) return;
    if (boxes[at].y1 > y) {
      nextY = std::min(nextY, boxes[at].y1);
      return;
    }
    nextY = std::min(nextY, boxes[at].y2);
    for (size_t i = at; i < boxes.size() && boxes[i].y1 == boxes[at].y1; ++i) out.push_back({boxes[i].x1, boxes[i].x2});
  }
};

// Combines two sorted span lists: the result holds where keep(inA, inB) is true.
template <class Keep>
void combine(const std::vector<Span>& a, const std::vector<Span>& b, Keep keep, std::vector<Span>& out) {
  out.clear();
  size_t i = 0, j = 0;
  bool inA = false, inB = false, in = false;
  int start = 0;
  while (i < a.size() || j < b.size()) {
    int nextA = i < a.size() ? (inA ? a[i].x2 : a[i].x1) : INT_MAX;
    int nextB = j < b.size() ? (inB ? b[j].x2 : b[j].x1) : INT_MAX;
    int x = std::min(nextA, nextB);
    if (nextA == x) {
      if (inA) ++i;
      inA = !inA;
    }
    if (nextB == x) {
      if (inB) ++j;
      inB = !inB;
    }
    bool now = keep(inA, inB);
    if (now == in) continue;
    if (now) {
      if (!out.empty() && out.back().x2 == x) {  // touching spans become one
        start = out.back().x1;
        out.pop_back();
      } else {
        start = x;
      }
    } else if (x > start) {
      out.push_back({start, x});
    }
    in = now;
  }
}

void appendBand(std::vector<Box>& boxes, size_t& lastBand, const std::vector<Span>& spans, int y1, int y2) {
  if (spans.empty()) return;
  size_t count = boxes.size() - lastBand;
  bool same = count == spans.size() && count && boxes[lastBand].y2 == y1;
  for (size_t i = 0; same && i < count; ++i)
    same = boxes[lastBand + i].x1 == spans[i].x1 && boxes[lastBand + i].x2 == spans[i].x2;
  if (same) {
    for (size_t i = lastBand; i < boxes.size(); ++i) boxes[i].y2 = y2;
    return;
  }
  lastBand = boxes.size();
  for (const Span& span : spans) boxes.push_back({span.x1, y1, span.x2, y2});
}

template <class Keep>
Region combine(const Region& a, const Region& b, Keep keep) {
  Region result;
  if (a.empty() && b.empty()) return result;
  int y = INT_MAX;
  if (!a.empty()) y = a.boxes[0].y1;
  if (!b.empty()) y = std::min(y, b.boxes[0].y1);
  BandReader readA{a.boxes}, readB{b.boxes};
  std::vector<Span> spansA, spansB, spans;
  size_t lastBand = 0;
  for (;;) {
    int nextY = INT_MAX;
    readA.spans(y, spansA, nextY);
    readB.spans(y, spansB, nextY);
    if (nextY == INT_MAX) return result;
    combine(spansA, spansB, keep, spans);
    appendBand(result.boxes, lastBand, spans, y, nextY);
    y = nextY;
  }
}

}  // namespace

Box intersect(const Box& a, const Box& b) {
  return {std::max(a.x1, b.x1), std::max(a.y1, b.y1), std::min(a.x2, b.x2), std::min(a.y2, b.y2)};
}

Region::Region(const std::vector<Box>& any) {
  // Unites them in pairs, so that n boxes cost n log n.
  std::vector<Region> parts;
  for (const Box& box : any)
    if (!box.empty()) parts.emplace_back(box);
  while (parts.size() > 1) {
    size_t half = (parts.size() + 1) / 2;
    for (size_t i = 0; i + half < parts.size(); ++i) parts[i] = unite(parts[i], parts[i + half]);
    parts.resize(half);
  }
  if (!parts.empty()) boxes = std::move(parts[0].boxes);
}

long Region::area() const {
  long sum = 0;
  for (const Box& box : boxes) sum += long(box.x2 - box.x1) * (box.y2 - box.y1);
  return sum;
}

Box Region::bounds() const {
  if (boxes.empty()) return {};
  Box all = boxes[0];
  for (const Box& box : boxes) {
    all.x1 = std::min(all.x1, box.x1);
    all.x2 = std::max(all.x2, box.x2);
    all.y2 = std::max(all.y2, box.y2);
  }
  return all;
}

bool Region::contains(int x, int y) const {
  return std::any_of(boxes.begin(), boxes.end(),
                     [&](const Box& box) { return x >= box.x1 && x < box.x2 && y >= box.y1 && y < box.y2; });
}

Region unite(const Region& a, const Region& b) {
  if (a.empty()) return b;
  if (b.empty()) return a;
  return combine(a, b, [](bool inA, bool inB) { return inA || inB; });
}

Region intersect(const Region& a, const Region& b) {
  if (a.empty() || b.empty()) return {};
  return combine(a, b, [](bool inA, bool inB) { return inA && inB; });
}

Region subtract(const Region& a, const Region& b) {
  if (a.empty() || b.empty()) return a;
  return combine(a, b, [](bool inA, bool inB) { return inA && !inB; });
}

Region moved(Region region, int dx, int dy) {
  for (Box& box : region.boxes) box = {box.x1 + dx, box.y1 + dy, box.x2 + dx, box.y2 + dy};
  return region;
}

std::vector<Box> inCopyOrder(const Region& target, int dx, int dy) {
  std::vector<Box> boxes = target.boxes;
  std::sort(boxes.begin(), boxes.end(), [=](const Box& a, const Box& b) {
    if (a.y1 != b.y1) return dy > 0 ? a.y1 > b.y1 : a.y1 < b.y1;
    return dx > 0 ? a.x1 > b.x1 : a.x1 < b.x1;
  });
  return boxes;
}

}  // namespace xserver
