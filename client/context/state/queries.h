// Occlusion and visibility queries.
#pragma once

#include "client/context/state/names.h"

struct QueryRecord : NamedObject {
  bool active;           // between begin and end
  bool isArbQuery;       // occlusion queries: which family made it
  bool defined;          // visibility queries: a definition is complete
  bool resultCollected;  // no result is waiting
  void* hwQuery;         // the chip's own record
};

struct QueryState {
  NameArray* occlusionQueryNames;  // each made with the first name
  NameArray* queryObjectNames;
  NameArray* visibilityQueryNames;
  QueryRecord* runningQuery;  // the one that counts, of either family: there is one counter
  std::uint32_t currentOcclusionQuery;
  std::uint32_t currentQuery;
  std::uint32_t currentVisibilityQuery;
  QueryRecord occlusionTest;    // of GL_OCCLUSION_TEST_HP
  std::uint32_t sampleCounter;  // of the software rasteriser; stays at its largest value
};

extern "C" {
void __glInitOcclusionQuery(ContextRecord* ctx);
void __glFreeOcclusionQuery(ContextRecord* ctx);
void __glDisposeOccQuery(ContextRecord* ctx, NamedObject* query);
void __glDisposeVisQuery(ContextRecord* ctx, NamedObject* query);
}
