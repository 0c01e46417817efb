// Converts elements of client arrays to the floats of a software vertex.
#include <cstring>

#include "client/context/context.h"
#include "client/context/vertex/array_formats.h"
#include "client/context/vertex/normalized.h"

namespace {

enum class Rule { plain, normalized, clamped };

template <class Component, Rule rule>
float convert(Component component) {
  if constexpr (std::is_floating_point_v<Component> || rule == Rule::plain)
    return static_cast<float>(component);
  else
    return normalized(component);
}

// Reads `size` components and writes `width` floats; missing components are 0, 0, 1.
template <class Component, int size, int width, Rule rule>
void fetch(ContextRecord* ctx, const void* element, float* field) {
  constexpr float missing[4] = {0, 0, 0, 1};
  Component components[size];
  std::memcpy(components, element, sizeof components);  // client arrays can be unaligned
  for (int i = 0; i < size; ++i) field[i] = convert<Component, rule>(components[i]);
  for (int i = size; i < width; ++i) field[i] = missing[i];
  if constexpr (rule == Rule::clamped && sizeof(Component) > 1) __glClampColorf(ctx, field, field);
}

template <int size, int width, Rule rule>
constexpr void enterFour(ArrayFetchTable& table) {
  table[arrayFormat(GL_SHORT, size)] = fetch<GLshort, size, width, rule>;
  table[arrayFormat(GL_INT, size)] = fetch<GLint, size, width, rule>;
  table[arrayFormat(GL_FLOAT, size)] = fetch<GLfloat, size, width, rule>;
  table[arrayFormat(GL_DOUBLE, size)] = fetch<GLdouble, size, width, rule>;
}

template <int size, int width, Rule rule>
constexpr void enterEight(ArrayFetchTable& table) {
  enterFour<size, width, rule>(table);
  table[arrayFormat(GL_BYTE, size)] = fetch<GLbyte, size, width, rule>;
  table[arrayFormat(GL_UNSIGNED_BYTE, size)] = fetch<GLubyte, size, width, rule>;
  table[arrayFormat(GL_UNSIGNED_SHORT, size)] = fetch<GLushort, size, width, rule>;
  table[arrayFormat(GL_UNSIGNED_INT, size)] = fetch<GLuint, size, width, rule>;
}

template <auto... enter>
constexpr ArrayFetchTable tableOf() {
  ArrayFetchTable table = {};
  (enter(table), ...);
  return table;
}

constexpr void enterNormals(ArrayFetchTable& table) {
  enterFour<3, 3, Rule::normalized>(table);
  table[arrayFormat(GL_BYTE, 3)] = fetch<GLbyte, 3, 3, Rule::normalized>;
}
constexpr void enterFogCoords(ArrayFetchTable& table) {
  table[arrayFormat(GL_FLOAT, 1)] = fetch<GLfloat, 1, 1, Rule::plain>;
  table[arrayFormat(GL_DOUBLE, 1)] = fetch<GLdouble, 1, 1, Rule::plain>;
}

void copy(float* field, const float* value, int count) { std::memcpy(field, value, sizeof(float) * count); }

void secondStream(ContextRecord*, const void*, float* field) {
  constexpr float origin[4] = {0, 0, 0, 1};
  copy(field, origin, 4);
}
template <int stream>
void currentNormal(ContextRecord* ctx, const void*, float* field) {
  copy(field, ctx->attribs.current.streamNormal[stream], 3);
}
template <int unit>
void currentTexCoord(ContextRecord* ctx, const void*, float* field) {
  copy(field, ctx->attribs.current.texCoord[unit], 4);
}
template <auto value, int count>
void current(ContextRecord* ctx, const void*, float* field) {
  copy(field, ctx->attribs.current.*value, count);
}

}  // namespace

extern "C" {

constinit const std::uint8_t __vaTypeSize[11] = {1, 1, 2, 2, 4, 4, 4, 0, 0, 0, 8};

constinit const ArrayFetchTable __vaGenericCopyTable =
    tableOf<enterFour<1, 4, Rule::plain>, enterFour<2, 4, Rule::plain>, enterFour<3, 4, Rule::plain>,
            enterFour<4, 4, Rule::plain>>();
constinit const ArrayFetchTable __vaNormalCopyTable = tableOf<enterNormals>();
constinit const ArrayFetchTable __vaColorCopyTable =
    tableOf<enterEight<3, 4, Rule::clamped>, enterEight<4, 4, Rule::clamped>>();
constinit const ArrayFetchTable __vaFogCoordCopyTable = tableOf<enterFogCoords>();
constinit const ArrayFetchTable __vaWeightCopyTable =
    tableOf<enterEight<1, 1, Rule::normalized>, enterEight<2, 2, Rule::normalized>, enterEight<3, 3, Rule::normalized>,
            enterEight<4, 4, Rule::normalized>>();

constinit const ArrayFetchProc __glCopyCurrentProcTable[21] = {
    nullptr,
    secondStream,
    currentNormal<0>,
    currentNormal<1>,
    currentTexCoord<0>,
    currentTexCoord<1>,
    currentTexCoord<2>,
    currentTexCoord<3>,
    currentTexCoord<4>,
    currentTexCoord<5>,
    currentTexCoord<6>,
    currentTexCoord<7>,
    current<&CurrentAttributes::weight, 4>,
    nullptr,
    nullptr,
    nullptr,
    current<&CurrentAttributes::appliedColor, 4>,
    current<&CurrentAttributes::appliedSecondaryColor, 4>,
    [](ContextRecord* ctx, const void*, float* field) { *field = ctx->attribs.current.fogCoord; },
    nullptr,
    nullptr,
};

}  // extern "C"
