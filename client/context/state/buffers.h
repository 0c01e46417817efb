// Buffer objects, ours and the ARB's: one record, one way to store, one lock for all contexts that share them.
#pragma once

#include "client/context/state/names.h"

// A surface in memory of the chip with a copy in system memory.
struct VirtSurf {
  std::uint32_t handle;        // of the video surface's memory; 0 without
  ManagedSurface* video;       // null without
  std::uint8_t* systemCopy;    // null without
  std::uint32_t size;          // allocated
  bool videoStale, copyStale;  // does not hold the current data
};

enum BufferTarget : int { BUFFER_ARRAY = 0, BUFFER_ELEMENT = 1, BUFFER_PRIVATE = 2, bufferTargetCount = 3 };

struct ObjectBuffer : NamedObject {
  GLenum usage;
  GLenum access;
  std::int32_t size;
  VirtSurf storage;
  std::int32_t useCount;  // vertex arrays that read it
  bool mapped;
  bool mappedInVideo;       // the mapping holds a lock of the surface
  bool systemOnly;          // never gets video memory
  bool contentsUndefined;   // nothing of the application's is in it: no need to wait or copy
  std::int32_t dataOffset;  // of the data in its storage
  std::int32_t usedEnd;     // of the storage that small data calls have used up
  std::uint64_t contents;   // a number that no other contents of any buffer have
};

struct BuffersLockWord;  // context/state/buffer_references.h

struct BufferObjectShare {
  std::int32_t refCount;
  BuffersLockWord* lock;
  NameArray* objectBufferNames;
  NameArray* bufferObjectNames;
  std::int32_t mappedCount;  // atomic: draws read it without the lock
  bool elementsInVideo;

  // The storage manager's.
  int (*allocVideoStorage)(ContextRecord* ctx, ObjectBuffer* buffer);
  void (*freeVideoStorage)(ContextRecord* ctx, ObjectBuffer* buffer);
  int (*mayUploadInPlace)(ContextRecord* ctx, ObjectBuffer* buffer);
  void (*lockForUsers)(ContextRecord* ctx, ObjectBuffer* buffer);
  void (*unlockAll)(ContextRecord* ctx, ObjectBuffer* buffer);
};

extern "C" {
int __glObjectBufferInit(ContextRecord* ctx);  // 0: out of memory
void __glFreeObjectBufferState(ContextRecord* ctx);
void __glShareObjectBuffer(ContextRecord* ctx, ContextRecord* other);
int __glCreateObjectBuffer(ContextRecord* ctx, ObjectBuffer* buffer, std::int32_t size, GLenum usage);
int __glMakeObjectBufferResident(ContextRecord* ctx, ObjectBuffer* buffer);
void __glGenericUpdateObjectBuffer(ContextRecord* ctx, ObjectBuffer* buffer, const void* source, std::int32_t count,
                                   std::int32_t offset);
void* __glMapObjectBuffer(ContextRecord* ctx, ObjectBuffer* buffer);
void __glUnmapObjectBuffer(ContextRecord* ctx, ObjectBuffer* buffer);
void __glDisposeObjBuf(ContextRecord* ctx, NamedObject* buffer);
void __glUnbindBuffer(ContextRecord* ctx, GLuint name);

// Of the array buffer, for a program that is known to use no other.
void __glim_BindBufferARBFastPathDoom3(GLenum target, GLuint name);
void __glim_BufferDataARBFastPathDoom3(GLenum target, GLsizeiptrARB size, const void* data, GLenum usage);
}
