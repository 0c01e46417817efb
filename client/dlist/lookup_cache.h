// Finds lists by name, with the help of ListLookupCache.
#pragma once

#include "client/core/forward.h"

struct DisplayList;

extern "C" {
DisplayList* __glLookupList(ContextRecord* ctx, GLuint name);
}
