// Initialises and frees client arrays, sets their buffer objects, and implements glLockArrays.
#include <cstddef>
#include <memory>

#include "client/context/entry/locks.h"
#include "client/context/state/buffer_references.h"
#include "client/context/state/setter.h"
#include "client/context/vertex/array_formats.h"
#include "client/dispatch/entry_points.h"
#include "client/dispatch/gl_routines.h"

namespace {

// Initial state of an array.
struct ArrayDefault {
  // Place in VertexArrayState::arrays; up to ARRAY_EDGE_FLAG it also picks the procedure that
  // supplies the current value.
  int index;
  int size;
  GLenum type;
  // Null here or in copyProc keeps the procedure the descriptor already has.
  ArrayCallProc callProc;
  ArrayFetchProc copyProc;
  ArrayBatchProc batchProc;
  // Byte offset of the destination field in SoftwareVertex.
  std::size_t vertexSlot;
  bool normalized;
};

// Detaches the buffer through __glZOXUseObjectBufferForArray, which keeps its counts and surface
// locks in step, so the caller must hold the lock of the shared buffers. On entry the descriptor's
// buffer must be null or one it really holds, because that call releases it.
void reset(ContextRecord* ctx, const ArrayDefault& from) {
  VertexArrayDescriptor& array = ctx->vertex.arrays.arrays[from.index];
  __glZOXUseObjectBufferForArray(ctx, &array, nullptr);
  array.address = nullptr;
  array.size = from.size;
  array.type = from.type;
  // Elements start tightly packed: a normal of three floats gives 3 * 4 = 12 bytes. The size table
  // begins at GL_BYTE, hence the subtraction.
  array.stride = from.size * __vaTypeSize[from.type - GL_BYTE];
  if (from.callProc) array.callProc = from.callProc;
  if (from.copyProc) array.copyProc = from.copyProc;
  // Generic attributes start at place 74, past the range looked up here, so their currentProc is
  // left alone.
  if (from.index <= ARRAY_EDGE_FLAG) array.currentProc = __glCopyCurrentProcTable[from.index];
  array.batchProc = from.batchProc;
  array.vertexSlot = static_cast<std::uint32_t>(from.vertexSlot);
  array.normalized = from.normalized;
}

// Texture and generic attribute fields are four floats wide, 16 bytes, so texture unit 3 lies 48
// bytes past unit 0.
constexpr std::size_t fieldSize = 4 * sizeof(float);
#define FIELD(name) offsetof(SoftwareVertex, name)

void resetArrays(ContextRecord* ctx) {
  constexpr auto format = [](const ArrayFetchTable& table, int size) { return table[arrayFormat(GL_FLOAT, size)]; };
  constexpr auto call = [](const ArrayCallTable& table, int size) { return table[arrayFormat(GL_FLOAT, size)]; };
  const ArrayFetchProc generic = format(__vaGenericCopyTable, 4);

  reset(ctx,
        {ARRAY_VERTEX, 4, GL_FLOAT, call(__vaVertexCallTable, 4), generic, BatchCopyVertexGeneric, FIELD(obj), false});
  reset(ctx, {ARRAY_VERTEX + 1, 4, GL_FLOAT, call(__vaVertexStreamCallTable, 4), generic, BatchCopyGeneric, FIELD(obj1),
              false});
  // The normals of the two streams are separate fields, so their offsets are listed instead of
  // computed.
  constexpr std::size_t normals[maxVertexStreams] = {FIELD(normal), FIELD(normal1)};
  for (int stream = 0; stream < maxVertexStreams; stream++)
    reset(ctx, {ARRAY_NORMAL + stream, 3, GL_FLOAT, call(__vaNormalCallTable, 3), format(__vaNormalCopyTable, 3),
                BatchCopyGeneric, normals[stream], true});
  for (int unit = 0; unit < maxTextureCoords; unit++)
    reset(ctx, {ARRAY_TEX_COORD + unit, 4, GL_FLOAT, call(__vaTexCoordCallTable, 4), generic, BatchCopyGeneric,
                FIELD(texture) + static_cast<std::size_t>(unit) * fieldSize, false});
  reset(ctx, {ARRAY_WEIGHT, 1, GL_FLOAT, call(__vaWeightCallTable, 1), format(__vaWeightCopyTable, 1),
              BatchCopyWeightGeneric, FIELD(weights), true});
  reset(ctx, {ARRAY_COLOR, 4, GL_FLOAT, call(__vaPrimaryCallTable, 4), format(__vaColorCopyTable, 4), BatchCopyGeneric,
              FIELD(frontColor), true});
  reset(ctx, {ARRAY_SECONDARY_COLOR, 3, GL_FLOAT, call(__vaSecondaryCallTable, 3), format(__vaColorCopyTable, 3),
              BatchCopyGeneric, FIELD(secondaryColor), true});
  reset(ctx, {ARRAY_FOG_COORD, 1, GL_FLOAT, call(__vaFogCoordCallTable, 1), format(__vaFogCoordCopyTable, 1),
              BatchCopyGeneric, FIELD(fogCoord), true});
  reset(ctx, {ARRAY_EDGE_FLAG, 1, GL_UNSIGNED_BYTE, callEdgeFlag, nullptr, BatchCopyGeneric, FIELD(flags), false});
  for (int i = 0; i < maxGenericAttribs; i++) {
    // Must run before reset, which gets null procedures here and so keeps whatever callProc and
    // copyProc the descriptor has after this call.
    __glInitVertexAttrib(ctx, &ctx->vertex.arrays.arrays[ARRAY_GENERIC + i], i);
    reset(ctx, {ARRAY_GENERIC + i, 4, GL_FLOAT, nullptr, nullptr, BatchCopyGeneric,
                FIELD(attrib) + static_cast<std::size_t>(i) * fieldSize, false});
  }
  ctx->vertex.arrays.indexArray.type = GL_FLOAT;
}

// Allocates the vertices and indices of one tessellated PN triangle.
void allocateTessellation(ContextRecord* ctx) {
  VertexArrayState& arrays = ctx->vertex.arrays;
  const int level = ctx->limits.pnTessellation;
  // Level 1 gives 3 * 4 / 2 = 6 vertices and room for 3 * 9 = 27 indices.
  const int vertices = (level + 2) * (level + 3) / 2, indices = (level + 2) * (3 * level + 6);
  // The spare alignof bytes let the start move up to an aligned address with room left for all the
  // vertices.
  std::size_t room = static_cast<std::size_t>(vertices) * sizeof(SoftwareVertex) + alignof(SoftwareVertex);
  // Kept exactly as returned, since this pointer, not the aligned one, goes back to free. If the
  // allocation fails, the aligned pointer is null too.
  arrays.pnVertexBlock = ctx->imports.malloc(room);
  void* start = arrays.pnVertexBlock;
  if (start)
    std::align(alignof(SoftwareVertex), static_cast<std::size_t>(vertices) * sizeof(SoftwareVertex), start, room);
  arrays.pnVertexBuffer = static_cast<SoftwareVertex*>(start);
  arrays.pnIndexBuffer =
      static_cast<std::uint32_t*>(ctx->imports.malloc(static_cast<std::size_t>(indices) * sizeof(std::uint32_t)));
}

bool mayHaveVideoMemory(const ObjectBuffer* buffer) { return buffer && !buffer->systemOnly; }

}  // namespace

extern "C" {

// Takes hold of the new buffer before letting go of the old one, so the array never points at a
// buffer it does not hold. Setting the buffer it already has changes nothing, counts included.
void __glZOXUseObjectBufferForArray(ContextRecord* ctx, VertexArrayDescriptor* array, ObjectBuffer* buffer) {
  ObjectBuffer* const previous = array->buffer;
  if (buffer == previous) return;
  if (buffer) buffer->useCount++;
  holdBuffer(buffer);
  array->buffer = buffer;
  array->bufferName = buffer ? buffer->name : 0;
  // Moving between client memory and a system-only buffer involves no surface, so the hardware
  // lock is not taken.
  if (mayHaveVideoMemory(previous) || mayHaveVideoMemory(buffer)) {
    const HardwareLockGuard lock(ctx);  // the surfaces must not be freed meanwhile
    ctx->imports.switchSurfaceLocks(ctx, previous ? previous->storage.video : nullptr,
                                    ctx->chipContext.commands.tracker, buffer ? buffer->storage.video : nullptr);
  }
  // Comes after the surface switch, which still reads previous->storage, and before the release,
  // after which the record may be gone.
  if (previous) previous->useCount--;
  releaseBuffer(ctx, previous);
}

void __glInitVertexArrayState(ContextRecord* ctx) {
  // Held to the end because resetting the arrays may detach buffers that are counted under this
  // lock.
  const SharedBuffersLock lock(ctx);
  // Drops the blocks of an earlier initialisation, so that a second call does not leak them. The
  // block pointers are read here, so they must already be null or valid.
  __glFreeVertexArrayState(ctx);
  VertexArrayState& arrays = ctx->vertex.arrays;
  arrays.clientActiveTexture = arrays.clientActiveStream = 0;
  arrays.fastFormatMask = 0;
  arrays.compileT0CVProc = CompileElementsT0CV;
  arrays.compileT0T1CVProc = CompileElementsT0T1CV;
  resetArrays(ctx);
  arrays.arrayCache.alignment = 32;
  arrays.arrayCache.granule = 12;
  allocateTessellation(ctx);
}

void __glFreeVertexArrayState(ContextRecord* ctx) {
  VertexArrayState& arrays = ctx->vertex.arrays;
  // pnVertexBuffer points into pnVertexBlock, so it is cleared below but not freed itself.
  // Clearing the pointers keeps a later call from freeing the same blocks twice.
  for (void* block : {arrays.arrayCache.block, arrays.pnVertexBlock, static_cast<void*>(arrays.pnIndexBuffer)})
    ctx->imports.free(block);
  arrays.arrayCache.block = arrays.pnVertexBlock = nullptr;
  arrays.arrayCache.vertices = arrays.pnVertexBuffer = nullptr;
  arrays.pnIndexBuffer = nullptr;
  arrays.arrayCache.capacity = 0;
}

// After a change of matrices, the transformed vertices of locked arrays are out of date.
void __glUpdateLockedVertexArray(ContextRecord* ctx) {
  std::uint32_t& flags = ctx->vertex.arrays.lockFlags;
  // While ARRAYS_COMPILE is set nothing has been transformed yet, so nothing can be stale.
  if (flags & ARRAYS_LOCKED && !(flags & ARRAYS_COMPILE)) flags |= ARRAYS_NO_CACHE;
}

void __glim_LockArraysEXT(GLint first, GLsizei count) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  VertexArrayState& arrays = ctx->vertex.arrays;
  // A negative argument takes precedence over an existing lock: (-1, 3) while locked gives
  // GL_INVALID_VALUE. Either error leaves the range in force as it was.
  if (first < 0 || count < 0 || arrays.lockFlags & ARRAYS_LOCKED) {
    __glSetError(first < 0 || count < 0 ? GL_INVALID_VALUE : GL_INVALID_OPERATION);
    return;
  }
  arrays.lockFlags |= ARRAYS_LOCKED;
  arrays.lockFirst = first;
  arrays.lockCount = count;
}

void __glim_UnlockArraysEXT() {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  VertexArrayState& arrays = ctx->vertex.arrays;
  if (!(arrays.lockFlags & ARRAYS_LOCKED)) {
    __glSetError(GL_INVALID_OPERATION);
    return;
  }
  // ARRAYS_COMPILE stays set through the next lock, which adds only its own bit, and so marks that
  // new range as not yet transformed.
  arrays.lockFlags = (arrays.lockFlags & ~ARRAYS_LOCKED) | ARRAYS_COMPILE;
  arrays.lockFirst = arrays.lockCount = 0;
}

}  // extern "C"
