// Clamps colours, and converts them between integers and floats.
#include <algorithm>
#include <cmath>

#include "client/context/context.h"

namespace {

// 2 / (2^32 - 1) and 1 / (2^32 - 1), so that the largest integer is about 1 and the smallest about -1.
constexpr float integerScale = 0x1.000008p-31f, integerOffset = 0x1.000008p-32f;

float clampTo(float value, float limit) { return value < 0 ? 0 : value > limit ? limit : value; }

}  // namespace

extern "C" {

void __glClampColorf(ContextRecord*, float out[4], const float in[4]) {
  for (int i = 0; i < 4; ++i) out[i] = clampTo(in[i], 1);
}

// Nothing calls it.
void __glClampRGBColor(ContextRecord*, float out[4], const float in[4]) {
  for (int i = 0; i < 4; ++i) out[i] = clampTo(in[i], 255);
}

void __glScaleColori(ContextRecord*, float out[4], const GLint in[4]) {
  for (int i = 0; i < 4; ++i) out[i] = float(in[i]) * integerScale + integerOffset;
}

void __glClampAndScaleColori(ContextRecord* ctx, float out[4], const GLint in[4]) {
  __glScaleColori(ctx, out, in);
  __glClampColorf(ctx, out, out);
}

// Nothing calls it.
void __glUnScaleColori(ContextRecord*, GLint out[4], const float in[4]) {
  for (int i = 0; i < 4; ++i) out[i] = __glFloatToInt(float(std::floor(in[i] * 4294964992.0 * 0.5)));
}

void __glClampAndScaleColor(ContextRecord* ctx) {
  CurrentAttributes& current = ctx->attribs.current;
  __glClampColorf(ctx, current.appliedColor, current.color);
}

void __glClampAndScaleSecondary(ContextRecord* ctx) {
  CurrentAttributes& current = ctx->attribs.current;
  for (int i = 0; i < 3; ++i) current.appliedSecondaryColor[i] = clampTo(current.secondaryColor[i], 1);
  current.appliedSecondaryColor[3] = 1;
}

}  // extern "C"
