// Curved triangles: how the points and normals between the corners are found, and how finely.
#pragma once

#include "client/core/forward.h"

struct PNTriangleState {
  GLenum pointMode = GL_PN_TRIANGLES_POINT_MODE_CUBIC_ZOX;
  GLenum normalMode = GL_PN_TRIANGLES_NORMAL_MODE_QUADRATIC_ZOX;
  float tessellationLevel = 1;
};
