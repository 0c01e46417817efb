// The vertex streams that the chip fetches: one for each attribute that the present state reads, from the client array
// or, where that is off, the current value for all vertices.
#pragma once

#include "client/context/chip/attribute_copies.h"
#include "client/context/chip/stream_control.h"

struct VertexBuffer;

// An attribute that the present state reads of a vertex.
struct StreamSource {
  int array;  // ArrayIndex
  int input;  // of the vertex program
  const float* current;
  int currentSize;
  bool normalised = false;
  int most = 4;          // components that are read
  bool alsoInY = false;  // a single component
};

struct VertexStream {
  VertexArrayDescriptor* array;
  const float* constant;  // the current value; null: the array is read
  const float* current;   // the same in either case, as many floats as it has
  std::uint32_t currentSize;
  AttributeCopy copy;
  std::uint32_t dwords;  // of an element on its way
  bool inPlace;          // the chip reads the buffer object
};

constexpr std::uint32_t noVertexFormat = 32;  // the arrays have none of those with emitters of their own

struct AosStreamState {
  VertexStream streams[maxStreams];
  std::uint32_t count;
  std::uint32_t constantDwords;                // together
  bool available;                              // the streams can carry the vertices; else they go one by one
  StreamSource sources[maxStreams];            // of all streams, whatever arrays are on
  std::uint32_t sourceCount;                   // 0: the vertex program has inputs that streams cannot bring
  bool usesBuffers;                            // some array reads a buffer object
  std::uint32_t copiedDwords;                  // of a vertex, by the draw that is being written
  std::uint32_t first, range;                  // the elements that it reads
  std::uint32_t format = noVertexFormat;       // 0 to 31, or noVertexFormat
  std::uint32_t elementForm = noVertexFormat;  // the same for glArrayElement, which all arrays that are on go through
};

// Indices on their way: `bytes` to each, less the smallest one.
struct IndexCopy {
  void* (*copy)(void* destination, const void* source, std::uint32_t base, std::uint32_t n);
  std::uint32_t bytes;
};
// 16 bits do for a range of vertices that is not larger.
IndexCopy indexCopyFor(GLenum type, std::uint32_t range);

// Do vertices bring the coordinate that fog depends on?
bool readsFogCoordinate(const ContextRecord* ctx);
// Finds out where the arrays lie, for elements up to `last`. False: a buffer object ends before it.
bool settleStreams(ContextRecord* ctx, std::uint32_t last);
// Dwords of the vertex buffer that a draw may fill.
std::uint32_t vertexRoom(const ContextRecord* ctx);
// One vertex for each index, for those that lie far apart in client memory.
int drawGathered(ContextRecord* ctx, GLenum mode, const void* indices, GLenum type, std::uint32_t count);

extern "C" {
// All draw the elements from state.first on, `range` of them, which settleStreams has looked at. 0: there was no room.
int __TavikTCLProcessArrayPrimitive(ContextRecord* ctx, GLenum mode, std::uint32_t count);
int __TavikTCLProcessArrayPrimitiveWithIndices(ContextRecord* ctx, GLenum mode, const void* indices, GLenum type,
                                               std::uint32_t count);
// Indices that lie in a buffer object, `offset` bytes into its data.
int __TavikTCLProcessIndexBufferPrimitive(ContextRecord* ctx, GLenum mode, std::uint32_t count, GLenum type,
                                          ObjectBuffer* elements, std::uint32_t offset);
std::uint32_t* __TavikTCLWriteStreamSetup(ContextRecord* ctx, std::uint32_t* out, const std::uint32_t* block,
                                          std::uint32_t dwords, std::uint32_t count);
std::uint32_t* __TavikTCLWriteStreamSetupIndexed(ContextRecord* ctx, std::uint32_t* out, const std::uint32_t* block,
                                                 std::uint32_t dwords, std::uint32_t count);

void __TavikTCLPickVertexArrayProcs(ContextRecord* ctx);
void __TavikGLSLPickVertexArrayProcs(ContextRecord* ctx);
void __TavikTCLILVSPickVertexArrayProcs(ContextRecord* ctx);
void __TavikTCLAddNormalArrayNode(ContextRecord* ctx, int input);
void __TavikTCLAddColorArrayNode(ContextRecord* ctx, int input);
void __TavikTCLPickFastFormat(ContextRecord* ctx);
void __TavikTCLPickFastVertexArrayProcs(ContextRecord* ctx);
}
