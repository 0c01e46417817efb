// Named objects of the core: buffers and queries.
#pragma once

#include "client/state/buffers.h"
#include "client/state/queries.h"

struct ObjectState {
  BufferObjectShare* bufferShare;
  QueryState queries;
};
