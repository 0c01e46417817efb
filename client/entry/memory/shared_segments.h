// How the surface records of all processes hang together in a segment of shared memory. Any process may have written
// nonsense there, or died while it wrote: a link counts only after a look at where it leads.
#pragma once

#include "client/entry/memory/managed_surface.h"

constexpr std::uint32_t noOffset = 0xFFFFFF;

struct SegmentHeader {
  std::uint32_t newest, oldest;  // links to surfaces
  std::uint32_t nextFree;        // the first free block, which stays where it is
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

// Null for a link that leads nowhere.
template <class Record>
Record* follow(const SharedSegment* segment, std::uint32_t link) {
  const std::uint32_t offset = link & noOffset;
  if (offset == noOffset || offset < 8 || offset % 4 || offset + sizeof(Record) > segment->length) return nullptr;
  return reinterpret_cast<Record*>(segment->base + offset);
}

SharedSegment* segmentOf(const SurfaceManager* manager, const void* place);  // or null

// From the surface that was used least recently to the newest. `visit` may delete the surface that it gets; it returns
// false to end the walk.
template <class Visit>
void eachSurface(const SurfaceManager* manager, Visit visit) {
  for (SharedSegment* segment = manager->segments; segment; segment = segment->next) {
    std::uint32_t link = headerOf(segment).oldest;
    for (std::size_t most = segment->length / sizeof(ManagedSurface); most; --most) {
      auto* surface = follow<ManagedSurface>(segment, link);
      if (!surface) break;
      link = surface->newer;
      if (!visit(segment, surface)) return;
    }
  }
}
