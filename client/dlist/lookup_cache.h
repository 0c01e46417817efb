// Finds lists by their names.
#pragma once

#include "client/core/forward.h"

struct DisplayList;

extern "C" {
DisplayList* __glLookupList(ContextRecord* ctx, GLuint name);
}
