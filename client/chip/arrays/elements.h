// Client arrays as the emitters read them.
#pragma once

#include <cstring>

#include "client/context/context.h"
#include "client/context/vertex/index_types.h"

struct ElementSource {
  const std::uint8_t* address;
  std::ptrdiff_t stride;

  explicit ElementSource(const VertexArrayDescriptor& array)
      : address(static_cast<const std::uint8_t*>(array.address)), stride(array.stride) {}
  const std::uint8_t* operator[](std::int64_t element) const { return address + element * stride; }
};

// Does each array of this format have an address? The numbers of formats are in format_emitters.h.
inline bool hasElements(const VertexArrayState& state, std::uint32_t format) {
  return state.arrays[ARRAY_VERTEX].address && (!(format & 8) || state.arrays[ARRAY_NORMAL].address) &&
         (!(format & 6) || state.arrays[ARRAY_COLOR].address) &&
         (!(format & 16) || state.arrays[ARRAY_TEX_COORD].address);
}

inline std::uint32_t* copyWords(std::uint32_t* out, const void* words, int count) {
  std::memcpy(out, words, 4 * static_cast<std::size_t>(count));
  return out + count;
}
