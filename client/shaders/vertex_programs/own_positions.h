// Vertex programs that place their vertices by themselves. A viewport that reaches further than the rasteriser is cut,
// and a matrix behind the projection makes up for that (vertex/viewport.cpp). These programs know nothing of it: they
// run on the processor then, which corrects their positions.
#pragma once

#include "client/context/context.h"

bool ownPositionsNeedCorrection(const ContextRecord* ctx);

// From object space to clip space, as programs read it.
Matrix modelviewProjection(const ContextRecord* ctx);
