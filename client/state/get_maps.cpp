// glGetMap and glGetPixelMap.
#include <algorithm>
#include <limits>
#include <type_traits>

#include "client/context/state/setter.h"
#include "client/dispatch/gl_routines.h"
#include "client/state/query_values.h"

namespace {

void getMap(GLenum target, GLenum query, int resultType, void* params) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  const EvaluatorState& eval = ctx->vertex.eval;
  const GLenum one = target - GL_MAP1_COLOR_4, two = target - GL_MAP2_COLOR_4;
  if (one >= evalMapCount && two >= evalMapCount) {
    __glSetError(GL_INVALID_ENUM);
    return;
  }
  const bool flat = one < evalMapCount;
  const EvalMap1Desc& map1 = eval.map1[flat ? one : 0];
  const EvalMap2Desc& map2 = eval.map2[flat ? 0 : two];
  const auto write = [&](QueryValueClass valueClass, const void* values, int count) {
    __glConvertQueryValues(ctx, valueClass, values, resultType, params, count);
  };
  switch (query) {
    case GL_COEFF:
      if (flat)
        write(VALUE_FLOAT, eval.map1Points[one], map1.k * map1.order);
      else
        write(VALUE_FLOAT, eval.map2Points[two], map2.k * map2.uOrder * map2.vOrder);
      return;
    case GL_ORDER: {
      const std::int32_t orders[2] = {flat ? map1.order : map2.uOrder, map2.vOrder};
      return write(VALUE_INTEGER, orders, flat ? 1 : 2);
    }
    case GL_DOMAIN: {
      const float domain[4] = {flat ? map1.u1 : map2.u1, flat ? map1.u2 : map2.u2, map2.v1, map2.v2};
      return write(VALUE_FLOAT, domain, flat ? 2 : 4);
    }
    default:
      __glSetError(GL_INVALID_ENUM);
  }
}

// Scaled like glPixelMap's values: 1.0 is the largest integer.
template <class Value>
Value colorAs(float color) {
  if constexpr (std::is_floating_point_v<Value>) return color;
  return Value(std::min(color, 1.0f) * double{std::numeric_limits<Value>::max()} + 0.5);
}

template <class Value>
void getPixelMap(GLenum name, Value* values) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  const GLenum index = name - GL_PIXEL_MAP_I_TO_I;
  if (index >= std::size(ctx->pixel.maps)) {
    __glSetError(GL_INVALID_ENUM);
    return;
  }
  const PixelMap& map = ctx->pixel.maps[index];
  const bool integers = name == GL_PIXEL_MAP_I_TO_I || name == GL_PIXEL_MAP_S_TO_S;
  for (int i = 0; i < map.size; ++i) values[i] = integers ? Value(map.indexes[i]) : colorAs<Value>(map.values[i]);
}

}  // namespace

extern "C" {
void __glim_GetMapfv(GLenum target, GLenum query, GLfloat* v) { getMap(target, query, RESULT_FLOAT, v); }
void __glim_GetMapdv(GLenum target, GLenum query, GLdouble* v) { getMap(target, query, RESULT_DOUBLE, v); }
void __glim_GetMapiv(GLenum target, GLenum query, GLint* v) { getMap(target, query, RESULT_INTEGER, v); }
void __glim_GetPixelMapfv(GLenum map, GLfloat* values) { getPixelMap(map, values); }
void __glim_GetPixelMapuiv(GLenum map, GLuint* values) { getPixelMap(map, values); }
void __glim_GetPixelMapusv(GLenum map, GLushort* values) { getPixelMap(map, values); }
}
