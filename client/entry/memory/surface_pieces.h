// Suballocates small surfaces from shared kernel buffers. With a buffer for each, a program with thousands of textures
// would need as many system calls to allocate, map, unmap and free them, and the kernel would have as many entries to
// search.
#pragma once

#include <cstdint>
#include <vector>

#include "client/context/entry/cmm_surface.h"

struct PieceBuffer {
  CMMMemory memory;
  std::uint64_t usedPages;  // one bit each
};

// Sorted by handle. A piece's handle is that of the buffer plus its offset: handles are offsets on the device, so that
// no other buffer's handle lies in between.
using PieceBuffers = std::vector<PieceBuffer>;

// Like tnxX11CMMAllocTexSurface and tnxX11CMMReleaseTexSurface; large surfaces get a buffer of their own.
bool allocateSurfaceMemory(QSConnection* qs, PieceBuffers& buffers, CMMMemory* memory);
void releaseSurfaceMemory(QSConnection* qs, PieceBuffers& buffers, CMMMemory* memory);

// The buffer that contains this piece. Null: the handle is not a piece. Pieces stay mapped as long as their buffer.
PieceBuffer* bufferOfPiece(PieceBuffers& buffers, Word handle);
// Null: the memory cannot be mapped.
void* addressOfPiece(QSConnection* qs, PieceBuffer& buffer, Word handle);
