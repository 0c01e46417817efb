// Named objects of the core: buffers and queries.
#pragma once

#include "client/context/state/buffers.h"
#include "client/context/state/queries.h"

struct ObjectState {
  BufferObjectShare* bufferShare;
  int bufferLocks;      // how often this context has the lock of the buffers in its hands
  bool buffersDeleted;  // by another context: arrays and bindings may still name them
  QueryState queries;
};
