// Small surfaces share buffers of the kernel. A buffer for each would cost a program with thousands of textures as many
// calls to make, map, unmap and free them, and the kernel as many entries to search.
#pragma once

#include <cstdint>
#include <vector>

#include "client/context/entry/cmm_surface.h"

struct PieceBuffer {
  CMMMemory memory;
  std::uint64_t usedPages;  // a bit each
};

// In the order of their handles. A piece has the handle that the buffer's memory would have from there on: handles are
// offsets on the device, so that no other buffer's lies in between.
using PieceBuffers = std::vector<PieceBuffer>;

// As tnxX11CMMAllocTexSurface and tnxX11CMMReleaseTexSurface, of any size; what is large gets a buffer of its own.
bool allocateSurfaceMemory(QSConnection* qs, PieceBuffers& buffers, CMMMemory* memory);
void releaseSurfaceMemory(QSConnection* qs, PieceBuffers& buffers, CMMMemory* memory);

// The buffer that a handle is a piece of, or null. Such a piece stays mapped as long as its buffer.
PieceBuffer* bufferOfPiece(PieceBuffers& buffers, Word handle);
// Null: the memory cannot be mapped.
void* addressOfPiece(QSConnection* qs, PieceBuffer& buffer, Word handle);
