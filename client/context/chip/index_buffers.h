// Indices that the chip reads where they lie, in buffer objects. The processor has to know which vertices they name,
// and reads them back once for each range that is drawn.
#pragma once

#include <cstdint>

#include "client/core/gl_zox.h"

struct ContextRecord;
struct ObjectBuffer;

struct IndexRange {
  std::uint32_t first, last;
};
IndexRange __TavikTCLGetIndexRange(const void* indices, GLenum type, GLsizei count);

struct IndexRangeCache {
  struct Entry {
    std::uint64_t contents;  // of the buffer, by their number
    std::uint64_t offset;
    GLsizei count;
    GLenum type;
    IndexRange range;
  };
  Entry entries[64];
};

// False: nothing is drawn, and the processor must read the indices.
bool drawIndexBuffer(ContextRecord* ctx, GLenum mode, GLsizei count, GLenum type, ObjectBuffer* buffer,
                     std::uint64_t offset);
