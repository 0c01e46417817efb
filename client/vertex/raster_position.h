// Shared by glRasterPos and glWindowPos.
#pragma once

#include "client/core/forward.h"

// Validates the state. False: the current programs are invalid, which raises a GL error.
bool readyForRasterPosition(ContextRecord* ctx);
// Fog distance of the raster position. It stays, even if the source of fog coordinates changes.
float rasterDistance(const ContextRecord* ctx, float eyeZ);
