// Client vertex arrays.
#pragma once

#include "client/state/buffers.h"
#include "client/vertex/vertex_cache.h"

// Places in VertexArrayState::arrays; the first 21 are also the bits of enableMask.
enum ArrayIndex : int {
  ARRAY_VERTEX = 0,  // and one for each further stream
  ARRAY_NORMAL = 2,
  ARRAY_TEX_COORD = 4,  // one for each coordinate unit
  ARRAY_WEIGHT = 12,
  ARRAY_COLOR = 16,
  ARRAY_SECONDARY_COLOR = 17,
  ARRAY_FOG_COORD = 18,
  ARRAY_EDGE_FLAG = 19,
  ARRAY_ELEMENT = 20,
  ARRAY_VARIANT = 22,  // of vertex shaders; bit k of variantMask
  ARRAY_GENERIC = 74,  // bit i of genericMask
  ARRAY_COUNT = 106,
};

constexpr std::uint32_t ARRAY_MASK_ELEMENT_BUFFER = 0x200000;  // in enableMask: an element buffer is bound

enum : std::uint32_t {   // VertexArrayState::lockFlags
  ARRAYS_COMPILE = 0x2,  // the locked range has not been transformed yet
  ARRAYS_LOCKED = 0x4,
  ARRAYS_NO_CACHE = 0x20,
  ARRAYS_NO_VERTEX = 0x40,  // the vertex array is off
};

using ArrayCallProc = void (*)(const void* element);
using ArrayCopyProc = void (*)(float* destination, const void* element);
using ArrayCurrentProc = void (*)(ContextRecord* ctx, SoftwareVertex* vertex);
using ArrayBatchProc = void (*)(ContextRecord* ctx, VertexArrayDescriptor* array, VertexCacheRecord* cache, int first,
                                int count);

struct VertexArrayDescriptor {
  const void* address;          // of element 0, for the processor; null while a buffer is bound and not mapped
  std::uint32_t gpuAddress;     // the same for the chip; 0 for client memory
  std::uintptr_t bufferOffset;  // the pointer as passed while a buffer was bound
  ObjectBuffer* buffer;         // counted; set by __glZOXUseObjectBufferForArray alone
  std::int32_t size;
  GLenum type;
  std::int32_t userStride;  // as passed
  ArrayCopyProc copyProc;
  ArrayCurrentProc currentProc;
  ArrayCallProc callProc;
  std::int32_t stride;  // in effect
  ArrayCopyProc fetchProc;
  ArrayBatchProc batchProc;
  std::uint32_t vertexSlot;
  std::int32_t count;  // of the EXT pointer calls
  std::int32_t attribSlot, attribIndex;
  std::uint8_t normalized;
  std::uint8_t directFetch;  // the chip can read the buffer as it is
  std::uint32_t bufferName;  // 0: client memory
  std::int32_t sourceKind;   // of generic attributes: 0 client memory, 1 array object, 2 buffer object
  float* currentValue;
  std::int32_t currentSize;
  VertexArrayDescriptor* next;
  std::uint32_t storageWord;
};

struct IndexArray {
  const void* pointer;
  GLenum type;
  std::int32_t stride;
  bool enabled;
  std::int32_t count;
  std::uint32_t gpuAddress;
  ObjectBuffer* buffer;
};

// What glPushClientAttrib saves.
struct ClientArrayAttribs {
  std::int32_t clientActiveTexture;
  VertexArrayDescriptor arrays[ARRAY_COUNT];
  IndexArray indexArray;
  std::uint32_t enableMask;
  std::uint64_t variantMask;  // 52 arrays
  std::uint32_t genericMask;
  std::uint32_t lockFlags;
  std::int32_t lockFirst, lockCount;
  ObjectBuffer* bufferBindings[bufferTargetCount];  // never null: a default buffer stands for none
};

struct VertexArrayState : ClientArrayAttribs {
  std::int32_t clientActiveStream;
  std::uint32_t fastFormatMask;
  std::int32_t enabledCount;
  VertexArrayDescriptor* enabledArrays;
  void* pnVertexBlock;
  SoftwareVertex* pnVertexBuffer;
  std::uint32_t* pnIndexBuffer;
  std::uint16_t pnVertexCount, pnIndexCount;
  std::uint32_t sizeCode;
  std::int32_t fetchList[ARRAY_COUNT];
  std::int32_t fetchCount;
  std::uint32_t fetchMask;
  void (*compileElementsProc)(ContextRecord* ctx, int first, int count);
  void (*compileT0CVProc)(ContextRecord* ctx, int first, int count);
  void (*compileT0T1CVProc)(ContextRecord* ctx, int first, int count);
  VertexCacheRecord arrayCache;
  std::uint32_t cacheGranule;
  ObjectBuffer defaultBuffers[bufferTargetCount];  // name 0
  std::uint8_t directFormat[55];                   // (type - GL_BYTE) * 5 + size: the chip can fetch it
  std::uint8_t bufferResident;                     // some enabled array reads a buffer that has storage
};

extern "C" {
// The only way to change which buffer an array reads: moves use counts, references and surface locks. Null: none. Under
// the lock of the shared buffers.
void __glZOXUseObjectBufferForArray(ContextRecord* ctx, VertexArrayDescriptor* array, ObjectBuffer* buffer);
void __glInitVertexArrayState(ContextRecord* ctx);
void __glFreeVertexArrayState(ContextRecord* ctx);
void __glUpdateLockedVertexArray(ContextRecord* ctx);
void __glGenericPickVertexArrayProcs(ContextRecord* ctx);
void __glGenericPickVertexArrayEnables(ContextRecord* ctx);
void __glGenericPickMultiVertexArrayEnables(ContextRecord* ctx);
}
