// Call tables for immediate mode: glArrayElement and replayed draws pass each element to the function that a program
// would call itself.
#include "client/vertex/array_calls.h"

#include "client/dispatch/entry_points.h"

using namespace array_calls;

#define CALL(name) glim##name
#define TABLE(kind) __va##kind##CallTable
#include "client/vertex/array_call_tables.inc"

extern "C" void callEdgeFlag(GLuint, const void* element) { glimEdgeFlagv(static_cast<const GLboolean*>(element)); }
