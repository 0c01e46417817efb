// A batch of software vertices with its bookkeeping, and the procedures that take it through the pipeline.
#pragma once

#include "client/vertex/software_vertex.h"

struct VertexCacheRecord {
  SoftwareVertex* vertices;  // inside block
  std::uint32_t capacity;
  void* block;
  std::uint32_t alignment;
  std::uint32_t granule;  // the capacity is a multiple of this
  int count;
  int step;          // 1 inside glBegin/glEnd; 0 outside, where a vertex overwrites the last
  int start;         // the first whose stages have not run
  int processCount;  // how many the stages process
  int base;
  int total;
  std::uint32_t clipOr, clipAnd;
  std::uint32_t userClipOr, userClipAnd;
  std::uint32_t batchFlags;
  std::uint8_t initialised;
  GLenum primitive;
  int materialMark;  // vertices that are done with the material in force
  std::uint32_t sizeMask;
  void (*saveProc)(ContextRecord* ctx, SoftwareVertex* vertex);
  void* loaderTable;
  int saveForm;
  int unitCount;
  int units[16];
  int outputCount;
  int outputs[32];
  struct {
    std::uint32_t count;
    void* block;
    bool pending;
  } auxiliary[3];
};

using VertexStageProc = void (*)(ContextRecord* ctx, VertexCacheRecord* cache);
using IndexedDrawProc = void (*)(ContextRecord* ctx, VertexCacheRecord* cache, int count, const std::uint32_t* indices);

constexpr int primitiveCount = 10;

struct VertexCacheProcs {
  VertexStageProc eye[3];  // by position size 2, 3, 4
  VertexStageProc window;
  VertexStageProc userClip;
  VertexStageProc normal;
  VertexStageProc fog;
  VertexStageProc transform[8];  // by size mask
  VertexStageProc validate[8];
  VertexStageProc draw[primitiveCount];
  VertexStageProc drawClipped[primitiveCount];
  IndexedDrawProc drawIndexed[primitiveCount];
  IndexedDrawProc drawIndexedClipped[primitiveCount];
  const VertexStageProc* flush;  // by primitive
};

extern "C" {
void __glMatValidateVcache(ContextRecord* ctx);
void __glInitVertexCacheState(ContextRecord* ctx);
void __glFreeVertexCacheState(ContextRecord* ctx);
}
