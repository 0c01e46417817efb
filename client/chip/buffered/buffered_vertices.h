// Buffers vertices until their primitive is complete: the path of glBegin for PN triangles, and for vertices that are
// sent as streams.
#pragma once

#include "client/context/state/procs.h"
#include "client/context/vertex/current.h"
#include "client/core/forward.h"

constexpr std::uint32_t maxBuffered = 72;  // a multiple of 2, 3 and 4: lists are split between two primitives
constexpr std::uint32_t bufferedSlots = maxBuffered + 1;  // the last one holds the first vertex of a split line loop
constexpr std::uint32_t patchSlots = 48;                  // the finest patch has 45 vertices
constexpr std::uint32_t patchIndices = 192;

// One array for each attribute: first the vectors, then the scalars.
enum BufferedArray : int {
  BUFFERED_POSITION,
  BUFFERED_COLOR,
  BUFFERED_SECONDARY,
  BUFFERED_NORMAL,
  BUFFERED_TEX_COORD,
  BUFFERED_WEIGHTS = BUFFERED_TEX_COORD + 16,
  BUFFERED_STREAM_POSITION,
  BUFFERED_STREAM_NORMAL,
  BUFFERED_MATERIAL,  // emission, ambient, diffuse and specular colour of the front, then of the back
  BUFFERED_SHININESS = BUFFERED_MATERIAL + 8,  // front, back
  BUFFERED_FOG_COORD = BUFFERED_SHININESS + 2,
  BUFFERED_EDGE,
  BUFFERED_ARRAY_COUNT,
  BUFFERED_VECTOR_COUNT = BUFFERED_SHININESS
};

constexpr std::uint32_t elementFloats(int array) { return array < BUFFERED_VECTOR_COUNT ? 4 : 1; }

template <std::uint32_t slots>
struct AttributeArrays {
  float vectors[BUFFERED_VECTOR_COUNT][slots][4];
  float scalars[BUFFERED_ARRAY_COUNT - BUFFERED_VECTOR_COUNT][slots];

  float* operator[](int array) {
    return array < BUFFERED_VECTOR_COUNT ? vectors[array][0] : scalars[array - BUFFERED_VECTOR_COUNT];
  }
};
using HosVertexCache = AttributeArrays<patchSlots>;

// Attributes that are stored for each vertex only once a program has changed them inside a primitive.
enum BufferedExtra : std::uint32_t { EXTRA_MATERIAL = 1, EXTRA_EDGE = 2 };

enum class LoopClosing : std::uint8_t { none, saveFirst, firstSaved };

using SaveVertexProc = void (*)(ContextRecord* ctx, const CurrentAttributes* current);

struct TCLVertexCache {
  GLenum primitive;
  std::uint32_t count;  // also the slot of the next vertex
  LoopClosing closing;
  std::uint32_t extras;
  std::uint64_t read;         // arrays that the current state reads, one bit each
  std::uint8_t texCoordSets;  // coordinate sets that a program reads, one bit each

  // The vertices to draw: the i-th one is vertex order[i] of these arrays. They are the cache's own, except while a
  // tessellated patch is drawn.
  float* arrays[BUFFERED_ARRAY_COUNT];
  const std::uint32_t* order;

  SaveVertexProc saveVertex = nop, savePlain = nop, saveWithMaterial = nop;
  const ContextProc* endPrimitive;  // indexed by primitive
  const ContextProc* drawPatches;   // the same, for tessellated PN triangles
  const ContextProc* drawStreams;   // null: endPrimitive draws
  std::uint32_t streamDwords;       // total of all streams

  const std::uint32_t* runEnd;  // end of the last triangles, where the next ones continue
  HosVertexCache* patch;        // null until PN triangles are first enabled
  AttributeArrays<bufferedSlots> own;
  std::uint32_t inOrder[patchIndices];
};

// Selects the routines that store and draw the vertices in the current state.
void pickBufferedProcs(ContextRecord* ctx);

extern "C" {
void __TavikTCLInitVertexCache(ContextRecord* ctx);
void __glZOXTCLInitHosVertexCache(ContextRecord* ctx);
void __glZOXTCLFreeVertexCache(ContextRecord* ctx);

extern const SaveVertexProc __glZOXTCLSaveProcTable[76];
extern const SaveVertexProc __glZOXTCLSaveMaterialsProcTable[2];
void __glZOXTCLSaveGLSLBoundState(ContextRecord* ctx, const CurrentAttributes* current);
void __TavikTCLVcacheStoreFogCoord(ContextRecord* ctx, float coordinate);

// Indexed by primitive: rounds the vertex count down to complete primitives. 0: nothing to draw.
extern std::uint8_t (*const __glFixPrimVertexCountTable[10])(TCLVertexCache* cache);

// Which colours and normals a row of TavikVcacheEndPrimTable sends.
enum SentColors : int {
  SENDS_COLOR = 0,
  SENDS_BOTH_COLORS_AND_NORMAL = 1,
  SENDS_NORMAL = 2,
  SENDS_COLOR_AND_NORMAL = 3,
};
constexpr int programRow = 32;
extern const ContextProc TavikVcacheEndPrimTable[33][10];
extern const ContextProc __glZOXTCLSwPNTriangleSubdivideProcs[8][10];
extern const ContextProc TavikVcacheMeshEndPrimTable[10], TavikVcacheMeshDrawTable[10];
}
