// What clipping polygons and clipping lines have in common: the planes of the view volume, and the corners that a plane
// adds.
#pragma once

#include <algorithm>
#include <cmath>

#include "client/context/context.h"
#include "client/vertex/clip_planes.h"

// In clip coordinates. Vertices with a negative distance are outside.
inline constexpr float __gl_frustumClipPlanes[6][4] = {{1, 0, 0, 1},  {-1, 0, 0, 1}, {0, 1, 0, 1},
                                                       {0, -1, 0, 1}, {0, 0, 1, 1},  {0, 0, -1, 1}};
inline constexpr int clipCodeShift = 16;  // first outcode of the frustum; those of user planes follow
inline constexpr int userCodeShift = 22;

// A corner, or the end of a line, while planes clip it. As on the chip, its position is exact until all planes have
// clipped it: it can lie far behind the viewer, where a rounding error would move the next new corner, and tilt the
// depths of the whole triangle.
struct ClipCorner {
  SoftwareVertex* vertex;
  double clip[4];
  double userPoint[4];  // the point that user planes clip
  double distance;      // from the plane that clips now; negative: outside
};

inline ClipCorner cornerAt(const ContextRecord* ctx, SoftwareVertex* vertex) {
  ClipCorner corner;
  corner.vertex = vertex;
  std::ranges::copy(vertex->clip, corner.clip);
  std::ranges::copy(vertex->*pointToClip(ctx), corner.userPoint);
  return corner;
}

template <bool user>
void findDistance(ClipCorner& corner, const float plane[4]) {
  corner.distance = planeDistance(plane, user ? corner.userPoint : corner.clip);
}

// Makes `vertex` the corner where an edge crosses the plane. The direction of the edge makes no difference; with user
// planes, neither does which side of the plane is kept. `vertex` can be that of an end, which it replaces.
template <bool user>
ClipCorner cornerBetween(ContextRecord* ctx, InterpolateProc interpolate, SoftwareVertex* vertex,
                         const ClipCorner& outside, const ClipCorner& inside, const float plane[4]) {
  const bool swaps = user && std::fabs(outside.distance) < std::fabs(inside.distance);
  const ClipCorner &from = swaps ? outside : inside, &to = swaps ? inside : outside;
  const double t = from.distance / (from.distance - to.distance);
  const auto mix = [t](double a, double b) { return a + t * (b - a); };
  ClipCorner corner;
  corner.vertex = vertex;
  float eye[4];
  for (int i = 0; i < 4; ++i) {
    corner.clip[i] = mix(from.clip[i], to.clip[i]);
    corner.userPoint[i] = mix(from.userPoint[i], to.userPoint[i]);
    eye[i] = static_cast<float>(mix(from.vertex->eye[i], to.vertex->eye[i]));
  }
  for (int i = 0; i < 3 && !user; ++i)
    if (plane[i] != 0) corner.clip[i] = -plane[i] * plane[3] * corner.clip[3];
  interpolate(ctx, vertex, to.vertex, from.vertex, static_cast<float>(t));
  for (int i = 0; i < 4; ++i) vertex->clip[i] = static_cast<float>(corner.clip[i]);
  if (user) std::ranges::copy(eye, vertex->eye);
  vertex->color = vertex->frontColor;
  return corner;
}
