// The two ways of a vertex into the engine: written into the command buffer, or fetched by the chip. Each has a list of
// its streams, a setting of the engine and, for fixed-function vertices, programs of its own.
#pragma once

#include "client/context/chip/path_state.h"
#include "client/core/forward.h"

// Validates for primitives that come by this route. False: nothing had changed.
bool validateForRoute(ContextRecord* ctx, VertexRoute route, GLenum mode);
// Tells the chip.
void loadRoute(ContextRecord* ctx, VertexRoute route);
// The engine alone, for draws that have a list of streams of their own.
void loadRouteControl(ContextRecord* ctx, VertexRoute route);
// Smooth and stippled primitives need textures of their own.
void prepareEmulation(ContextRecord* ctx, GLenum mode);
