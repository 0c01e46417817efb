// Allocation of the memory controller's 32-bit address space. The ranges are sorted from the highest address down; one
// of size 0 ends them.
#include <algorithm>

#include "display/dolm/memory_sizing.h"

namespace {

constexpr std::uint64_t spaceEnd = 1ull << 32;

std::uint64_t endOf(const DolmRange& range) { return std::uint64_t{range.start} + range.size; }

DolmRange* endOfSlots(DolmContext* context) {
  return std::find_if(std::begin(context->ranges), std::end(context->ranges),
                      [](const DolmRange& range) { return range.size == 0; });
}

DolmRange* findRange(DolmContext* context, std::uint32_t id) {
  DolmRange* const end = endOfSlots(context);
  DolmRange* const found = std::find_if(context->ranges, end, [id](const DolmRange& range) { return range.id == id; });
  return found == end ? nullptr : found;
}

bool fitsAsGiven(DolmContext* context, const DolmRange& wanted, std::uint64_t alignment) {
  if (wanted.start % alignment || endOf(wanted) > spaceEnd) return false;
  return std::all_of(context->ranges, endOfSlots(context), [&](const DolmRange& range) {
    return endOf(wanted) <= range.start || endOf(range) <= wanted.start;
  });
}

// Searches from the top down: above each range, then below the lowest. False: no space.
bool findRoom(DolmContext* context, DolmRange& wanted, std::uint64_t alignment) {
  std::uint64_t top = spaceEnd;
  for (const DolmRange* range = context->ranges; range != endOfSlots(context); range++) {
    const std::uint64_t start = (endOf(*range) + alignment - 1) / alignment * alignment;
    if (start + wanted.size <= top) {
      wanted.start = static_cast<std::uint32_t>(start);
      return true;
    }
    top = range->start;
  }
  if (top < wanted.size) return false;
  wanted.start = static_cast<std::uint32_t>((top - wanted.size) / alignment * alignment);
  return true;
}

}  // namespace

extern "C" {

void InsertMCAddressRange(DolmContext* context, const DolmRange* request) {
  DolmRange* const end = endOfSlots(context);
  if (end == std::end(context->ranges)) return;
  DolmRange* const place =
      std::find_if(context->ranges, end, [=](const DolmRange& range) { return range.start < request->start; });
  std::move_backward(place, end, end + 1);
  *place = *request;
}

std::uint32_t ReserveMCAddressRange(DolmContext* context, DolmRange* request, std::uint32_t flags) {
  if (request->id >= std::size(context->ranges) || request->size == 0) return DOLM_TOO_SMALL;
  if (findRange(context, request->id)) return DOLM_RANGE_PRESENT;
  const std::uint64_t alignment = std::max(request->alignment, 1u);
  const bool asGiven = flags & (RANGE_PREFER_START | RANGE_ONLY_START) && fitsAsGiven(context, *request, alignment);
  if (!asGiven && flags & RANGE_ONLY_START) return DOLM_RANGE_TAKEN;
  if (!asGiven && !findRoom(context, *request, alignment)) return DOLM_FAILURE;
  InsertMCAddressRange(context, request);
  return DOLM_SUCCESS;
}

std::uint32_t QueryMCAddressRange(DolmContext* context, DolmRange* request, std::uint32_t id) {
  if (id >= std::size(context->ranges)) return DOLM_TOO_SMALL;
  const DolmRange* const range = findRange(context, id);
  if (!range) return DOLM_RANGE_ABSENT;
  *request = *range;
  return DOLM_SUCCESS;
}

std::uint32_t RemapFBAddressRange(DolmContext* context, std::uint32_t size, const std::uint32_t frameBuffer[2]) {
  constexpr std::uint32_t none = ~0u, mebibyte = 1 << 20;
  if (const DolmRange* const range = findRange(context, RANGE_FRAME_BUFFER)) return range->start;
  const bool alignedToSize = DolmCapsEnabled(&context->asic, CAP_ALIGNED_MEMORY);
  DolmRange range = {RANGE_FRAME_BUFFER, frameBuffer[0], size, alignedToSize ? size : mebibyte};
  // The chip should use the CPU's address of the frame buffer too, if that is below 4 GiB.
  const std::uint32_t flags = frameBuffer[1] == 0 ? std::uint32_t{RANGE_PREFER_START} : 0;
  return ReserveMCAddressRange(context, &range, flags) ? none : range.start;
}
}
