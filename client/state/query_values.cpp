#include "client/state/query_values.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

std::int32_t toInteger(double value) {
  return value >= -2147483648.0 && value < 2147483648.0 ? std::int32_t(value)
                                                        : std::numeric_limits<std::int32_t>::min();
}

std::int32_t rounded(float value) { return toInteger(value >= 0 ? value + 0.5 : value - 0.5); }

// 1.0 becomes 2147482496: programs may compare with this value.
std::int32_t scaled(float value) { return toInteger(float(std::floor(value * 4294964992.0 * 0.5))); }

template <class Value>
void convert(const Value* source, int resultType, void* destination, int count, std::int32_t (*toInt)(Value)) {
  for (int i = 0; i < count; ++i) {
    const Value value = source[i];
    switch (resultType) {
      case RESULT_FLOAT:
        static_cast<GLfloat*>(destination)[i] = GLfloat(value);
        break;
      case RESULT_DOUBLE:
        static_cast<GLdouble*>(destination)[i] = GLdouble(value);
        break;
      case RESULT_INTEGER:
        static_cast<GLint*>(destination)[i] = toInt(value);
        break;
      case RESULT_BOOLEAN:
        static_cast<GLboolean*>(destination)[i] = value != 0;  // a NaN is true
        break;
    }
  }
}

template <class Value>
std::int32_t same(Value value) {
  return value;
}

}  // namespace

QueryAnswer QueryAnswer::integers_(std::initializer_list<std::int32_t> values) {
  QueryAnswer answer{VALUE_INTEGER, int(values.size())};
  std::copy(values.begin(), values.end(), answer.integers);
  return answer;
}

QueryAnswer QueryAnswer::booleans_(std::initializer_list<bool> values) {
  QueryAnswer answer{VALUE_BOOLEAN, int(values.size())};
  std::copy(values.begin(), values.end(), answer.booleans);
  return answer;
}

QueryAnswer QueryAnswer::floats_(const float* values, int count, QueryValueClass valueClass) {
  QueryAnswer answer{valueClass, count};
  std::copy_n(values, count, answer.floats);
  return answer;
}

extern "C" void __glConvertQueryValues(ContextRecord*, int valueClass, const void* source, int resultType,
                                       void* destination, int count) {
  switch (valueClass) {
    case VALUE_FLOAT:
      return convert(static_cast<const float*>(source), resultType, destination, count, rounded);
    case VALUE_INTEGER:
      return convert(static_cast<const std::int32_t*>(source), resultType, destination, count, same<std::int32_t>);
    case VALUE_BOOLEAN:
      return convert(static_cast<const std::uint8_t*>(source), resultType, destination, count, same<std::uint8_t>);
    case VALUE_NORMALIZED:
    case VALUE_COLOR4:
      return convert(static_cast<const float*>(source), resultType, destination, count, scaled);
  }
}
