// Converts directions to coordinates on the faces of a cube map.
#include <cmath>

#include "client/context/texture/texture_procs.h"

namespace {

// Faces in GL's order: the positive and the negative one of each axis.
enum Face { PX, NX, PY, NY, PZ, NZ };

// Difference of a coordinate across an edge: a constant, and the factors of s0, t0, s1 and t1.
struct Sum {
  std::int8_t one, s0, t0, s1, t1;
  float of(const float (&v)[4]) const {
    return static_cast<float>(one) + static_cast<float>(s0) * v[0] + static_cast<float>(t0) * v[1] +
           static_cast<float>(s1) * v[2] + static_cast<float>(t1) * v[3];
  }
};
struct Edge {
  Face from, to;
  Sum ds, dt;
};
constexpr Edge edges[] = {
    {PX, PY, {1, 0, 1, -1, 0}, {1, -1, 0, 0, -1}}, {PX, NY, {2, 0, -1, -1, 0}, {0, -1, 0, 0, 1}},
    {PX, PZ, {1, 1, 0, -1, 0}, {0, 0, -1, 0, 1}},  {PX, NZ, {1, -1, 0, 1, 0}, {0, 0, -1, 0, 1}},
    {NX, PY, {0, 0, 1, 1, 0}, {0, -1, 0, 0, 1}},   {NX, NY, {1, 0, -1, 1, 0}, {1, -1, 0, 0, -1}},
    {NX, PZ, {1, -1, 0, 1, 0}, {0, 0, -1, 0, 1}},  {NX, NZ, {1, 1, 0, -1, 0}, {0, 0, -1, 0, 1}},
    {PY, PX, {1, -1, 0, 0, 1}, {1, 0, -1, -1, 0}}, {PY, NX, {0, 1, 0, 0, 1}, {0, 0, -1, 1, 0}},
    {PY, PZ, {0, -1, 0, 1, 0}, {1, 0, -1, 0, 1}},  {PY, NZ, {1, -1, 0, -1, 0}, {0, 0, 1, 0, 1}},
    {NY, PX, {2, -1, 0, 0, -1}, {0, 0, -1, 1, 0}}, {NY, NX, {1, 1, 0, 0, -1}, {1, 0, -1, -1, 0}},
    {NY, PZ, {0, -1, 0, 1, 0}, {1, 0, 1, 0, -1}},  {NY, NZ, {1, -1, 0, -1, 0}, {2, 0, -1, 0, -1}},
    {PZ, PX, {1, -1, 0, 1, 0}, {0, 0, -1, 0, 1}},  {PZ, NX, {1, 1, 0, -1, 0}, {0, 0, -1, 0, 1}},
    {PZ, PY, {0, -1, 0, 1, 0}, {1, 0, 1, 0, -1}},  {PZ, NY, {0, -1, 0, 1, 0}, {1, 0, -1, 0, 1}},
    {NZ, PX, {1, 1, 0, -1, 0}, {0, 0, -1, 0, 1}},  {NZ, NX, {1, -1, 0, 1, 0}, {0, 0, -1, 0, 1}},
    {NZ, PY, {1, -1, 0, -1, 0}, {0, 0, 1, 0, 1}},  {NZ, NY, {1, -1, 0, -1, 0}, {2, 0, -1, 0, -1}}};

}  // namespace

extern "C" {

int __glSetCubeMapCoords(TextureObject* texture, float s, float t, float r, float* outS, float* outT) {
  const float x = std::fabs(s), y = std::fabs(t), z = std::fabs(r);
  float along, across, size;
  Face face;
  if (z >= x && z >= y) {
    face = r >= 0 ? PZ : NZ;
    along = r >= 0 ? s : -s, across = -t, size = z;
  } else if (x >= y) {
    face = s >= 0 ? PX : NX;
    along = s >= 0 ? -r : r, across = -t, size = x;
  } else {
    face = t >= 0 ? PY : NY;
    along = s, across = t >= 0 ? r : -r, size = y;
  }
  texture->levels = texture->faces[face + 1];
  *outS = size == 0 ? 0 : (along / size + 1) / 2;
  *outT = size == 0 ? 0 : (across / size + 1) / 2;
  return face;
}

void __glTweakCubeMapCoords(float s0, float t0, int face0, float s1, float t1, int face1, float* difference) {
  for (const Edge& edge : edges) {
    if (edge.from != face0 || edge.to != face1) continue;
    difference[0] = edge.ds.of({s0, t0, s1, t1});
    difference[1] = edge.dt.of({s0, t0, s1, t1});
  }
}

}  // extern "C"
