// Query results: collected in the type of the state, then converted to the type that the caller requests.
#pragma once

#include <initializer_list>
#include <optional>

#include "client/core/forward.h"

enum QueryResultType : int { RESULT_FLOAT = 1, RESULT_DOUBLE = 2, RESULT_INTEGER = 3, RESULT_BOOLEAN = 4 };

enum QueryValueClass : int {
  VALUE_FLOAT = 0,
  VALUE_INTEGER = 3,
  VALUE_BOOLEAN = 4,
  VALUE_NORMALIZED = 5,  // colours, normals and depths: as integers they fill the whole range
  VALUE_COLOR4 = 6,
};

struct QueryAnswer {
  QueryValueClass valueClass;
  int count = 0;  // 0: nothing is written
  union {
    float floats[16];
    std::int32_t integers[16];
    std::uint8_t booleans[16];
  };

  static QueryAnswer none() { return {VALUE_INTEGER}; }
  static QueryAnswer integer(std::int64_t value) { return integers_({std::int32_t(value)}); }
  static QueryAnswer integers_(std::initializer_list<std::int32_t> values);
  static QueryAnswer boolean(bool value) { return booleans_({value}); }
  static QueryAnswer booleans_(std::initializer_list<bool> values);
  static QueryAnswer real(float value) { return floats_(&value, 1); }
  static QueryAnswer floats_(const float* values, int count, QueryValueClass valueClass = VALUE_FLOAT);
  static QueryAnswer normalized(const float* values, int count) { return floats_(values, count, VALUE_NORMALIZED); }
  static QueryAnswer color(const float* values) { return floats_(values, 4, VALUE_COLOR4); }
};

// State of vertex shaders. Empty: the name is not one of theirs.
std::optional<std::int32_t> vertexShaderValue(const ContextRecord* ctx, GLenum name);

extern "C" {
void __glConvertQueryValues(ContextRecord* ctx, int valueClass, const void* source, int resultType, void* destination,
                            int count);
}

inline void writeAnswer(ContextRecord* ctx, const QueryAnswer& answer, int resultType, void* destination) {
  __glConvertQueryValues(ctx, answer.valueClass, answer.floats, resultType, destination, answer.count);
}
