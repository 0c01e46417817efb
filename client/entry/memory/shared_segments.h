// Layout of a shared memory segment with the surface records of all processes. Any process may have written garbage
// there, or died while it wrote: every link is checked before it is followed.
#pragma once

#include "client/entry/memory/managed_surface.h"

constexpr std::uint32_t noOffset = 0xFFFFFF;

struct SegmentHeader {
  std::uint32_t newest, oldest;  // links to surfaces
  std::uint32_t nextFree;        // with freeSize: header of the first block, which never moves
  std::uint32_t freeSize;
};

inline SegmentHeader& headerOf(const SharedSegment* segment) {
  return *reinterpret_cast<SegmentHeader*>(segment->base);
}
constexpr std::uint32_t linkTo(const SharedSegment* segment, std::uint32_t offset) {
  return segment->number << 24 | offset;
}
inline std::uint32_t linkTo(const SharedSegment* segment, const void* place) {
  return linkTo(segment, static_cast<std::uint32_t>(static_cast<const std::uint8_t*>(place) - segment->base));
}

// Null: the link is null or invalid.
template <class Record>
Record* follow(const SharedSegment* segment, std::uint32_t link) {
  const std::uint32_t offset = link & noOffset;
  if (offset == noOffset || offset < 8 || offset % 4 || offset + sizeof(Record) > segment->length) return nullptr;
  return reinterpret_cast<Record*>(segment->base + offset);
}

SharedSegment* segmentOf(const SurfaceManager* manager, const void* place);  // or null

// Visits the surfaces of each segment from the least to the most recently used. `visit` may delete the surface that it
// gets; it returns false to stop.
template <class Visit>
void eachSurface(const SurfaceManager* manager, Visit visit) {
  for (SharedSegment* segment = manager->segments; segment; segment = segment->next) {
    std::uint32_t link = headerOf(segment).oldest;
    for (std::size_t maximum = segment->length / sizeof(ManagedSurface); maximum; --maximum) {
      auto* surface = follow<ManagedSurface>(segment, link);
      if (!surface) break;
      link = surface->newer;
      if (!visit(segment, surface)) return;
    }
  }
}
