// Vertex programs that compute clip positions themselves. A viewport that exceeds the rasteriser's range is cropped,
// and a matrix after the projection corrects for that (vertex/viewport.cpp). These programs do not apply it, so the
// context falls back to software transform, which corrects their positions.
#pragma once

#include "client/context/context.h"

bool ownPositionsNeedCorrection(const ContextRecord* ctx);

// Modelview-projection matrix as programs read it: without the correction, if that is applied to their positions.
Matrix modelviewProjection(const ContextRecord* ctx);
