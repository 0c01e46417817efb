// Gradient noise over the integer lattice, in one to four dimensions.
#include <array>

#include "client/swrast/il_instructions.h"

namespace {

constexpr std::uint8_t permutation[256] = {
    151, 160, 137, 91,  90,  15,  131, 13,  201, 95,  96,  53,  194, 233, 7,   225, 140, 36,  103, 30,  69,  142,
    8,   99,  37,  240, 21,  10,  23,  190, 6,   148, 247, 120, 234, 75,  0,   26,  197, 62,  94,  252, 219, 203,
    117, 35,  11,  32,  57,  177, 33,  88,  237, 149, 56,  87,  174, 20,  125, 136, 171, 168, 68,  175, 74,  165,
    71,  134, 139, 48,  27,  166, 77,  146, 158, 231, 83,  111, 229, 122, 60,  211, 133, 230, 220, 105, 92,  41,
    55,  46,  245, 40,  244, 102, 143, 54,  65,  25,  63,  161, 1,   216, 80,  73,  209, 76,  132, 187, 208, 89,
    18,  169, 200, 196, 135, 130, 116, 188, 159, 86,  164, 100, 109, 198, 173, 186, 3,   64,  52,  217, 226, 250,
    124, 123, 5,   202, 38,  147, 118, 126, 255, 82,  85,  212, 207, 206, 59,  227, 47,  16,  58,  17,  182, 189,
    28,  42,  223, 183, 170, 213, 119, 248, 152, 2,   44,  154, 163, 70,  221, 153, 101, 155, 167, 43,  172, 9,
    129, 22,  39,  253, 19,  98,  108, 110, 79,  113, 224, 232, 178, 185, 112, 104, 218, 246, 97,  228, 251, 34,
    242, 193, 238, 210, 144, 12,  191, 179, 162, 241, 81,  51,  145, 235, 249, 14,  239, 107, 49,  192, 214, 31,
    181, 199, 106, 157, 184, 84,  204, 176, 115, 121, 50,  45,  127, 4,   150, 254, 138, 236, 205, 93,  222, 114,
    67,  29,  24,  72,  243, 141, 128, 195, 78,  66,  215, 61,  156, 180,
};

// Sums of indices can exceed 255: the table repeats.
constexpr unsigned p(unsigned i) { return permutation[i & 255]; }

struct Axis {
  unsigned cell;
  double fraction, weight;
};

Axis axis(double t) {
  const double cell = std::floor(t);
  const double f = t - cell;
  // The cell modulo 256. NaN and infinities have none and use cell 0.
  const double inside = cell - 256 * std::floor(cell / 256);
  return {inside >= 0 && inside < 256 ? static_cast<unsigned>(inside) : 0, f, f * f * f * (f * (6 * f - 15) + 10)};
}

double lerp(double t, double a, double b) { return a + t * (b - a); }
double signedBy(unsigned bit, double v) { return bit ? -v : v; }

double gradient1(unsigned h, double x) { return signedBy(h & 1, x); }
double gradient2(unsigned h, double x, double y) { return signedBy(h & 1, h & 2 ? y : x); }
double gradient3(unsigned h, double x, double y, double z) {
  h &= 15;
  const double u = h < 8 || h == 12 || h == 13 ? x : y;
  const double v = h < 4 || h == 12 || h == 13 ? y : z;
  return signedBy(h & 1, u) + signedBy(h & 2, v);
}
double __glILGradient4(unsigned h, double x, double y, double z, double w) {
  const double axes[4][3] = {{y, z, x}, {x, y, w}, {w, x, z}, {z, w, y}};  // f, g, d
  const auto& [f, g, d] = axes[h >> 3 & 3];
  return signedBy(!(h & 1), g) + signedBy(!(h & 2), f) + signedBy(!(h & 4), d);
}

double noise1(double x) {
  const Axis a = axis(x);
  return lerp(a.weight, gradient1(p(a.cell), a.fraction), gradient1(p(a.cell + 1), a.fraction - 1));
}

double __glILNoise2(double x, double y) {
  const Axis a = axis(x), b = axis(y);
  const auto row = [&](unsigned j) {
    const double fy = b.fraction - j;
    return lerp(a.weight, gradient2(p(p(a.cell) + b.cell + j), a.fraction, fy),
                gradient2(p(p(a.cell + 1) + b.cell + j), a.fraction - 1, fy));
  };
  return lerp(b.weight, row(0), row(1));
}

double __glILNoise3(double x, double y, double z) {
  const Axis a = axis(x), b = axis(y), c = axis(z);
  const auto corner = [&](unsigned i, unsigned j, unsigned k) {
    return gradient3(p(p(p(a.cell + i) + b.cell + j) + c.cell + k), a.fraction - i, b.fraction - j, c.fraction - k);
  };
  const auto row = [&](unsigned j, unsigned k) { return lerp(a.weight, corner(0, j, k), corner(1, j, k)); };
  const auto plane = [&](unsigned k) { return lerp(b.weight, row(0, k), row(1, k)); };
  return lerp(c.weight, plane(0), plane(1));
}

double __glILNoise4(double x, double y, double z, double w) {
  const Axis a = axis(x), b = axis(y), c = axis(z), d = axis(w);
  const auto corner = [&](unsigned i, unsigned j, unsigned k, unsigned l) {
    return __glILGradient4(p(p(p(p(a.cell + i) + b.cell + j) + c.cell + k) + d.cell + l), a.fraction - i,
                           b.fraction - j, c.fraction - k, d.fraction - l);
  };
  const auto row = [&](unsigned j, unsigned k, unsigned l) {
    return lerp(a.weight, corner(0, j, k, l), corner(1, j, k, l));
  };
  const auto plane = [&](unsigned k, unsigned l) { return lerp(b.weight, row(0, k, l), row(1, k, l)); };
  const auto cube = [&](unsigned l) { return lerp(c.weight, plane(0, l), plane(1, l)); };
  return lerp(d.weight, cube(0), cube(1));
}

}  // namespace

ILValue ilNoise(const ILValue& at, unsigned dimension) {
  const auto noise = [&](double shift) {
    const double x = at.x + shift;
    switch (dimension) {
      case 0:
        return noise1(x);
      case 1:
        return __glILNoise2(x, at.y);
      case 2:
        return __glILNoise3(x, at.y, at.z);
      case 3:
        return __glILNoise4(x, at.y, at.z, at.w);
      default:
        return 0.0;
    }
  };
  // All four results use the same lattice, some cells apart.
  return {noise(0), noise(26), noise(197), noise(62)};
}
