// Elements of client arrays as the vertex fetcher takes them: whole dwords, and floats for the types that it has not.
#pragma once

#include <array>
#include <cstdint>

#include "client/context/vertex/array_formats.h"

// `stride` bytes lie between two elements of the source, nothing between those written. The answer is the end.
using AttributeCopy = std::uint32_t* (*)(std::uint32_t* out, const void* source, std::uint32_t count,
                                         std::int32_t stride);

constexpr int attributeCopyHalf = 55;  // the second half is for arrays that are normalised
constexpr int attributeCopyIndex(bool normalised, GLenum type, int size) {
  return attributeCopyHalf * normalised + arrayFormat(type, size);
}

// Variants of vertex shaders with a normalised range take no number beyond 1, not even as a float. Null: no number of
// the type lies there.
AttributeCopy clampingCopy(GLenum type, int size);

extern "C" {
extern const std::array<AttributeCopy, 2 * attributeCopyHalf> __TavikPscCopyProcTable;
void* Cmemcopy(void* destination, const void* source, std::size_t bytes);
}
