// glArrayElement and its kin hand elements to the functions that a program would call itself.
#include "client/dispatch/entry_points.h"
#include "client/vertex/array_formats.h"

namespace {

template <class Component>
constexpr GLenum typeOf = GL_DOUBLE;
template <>
constexpr GLenum typeOf<GLbyte> = GL_BYTE;
template <>
constexpr GLenum typeOf<GLubyte> = GL_UNSIGNED_BYTE;
template <>
constexpr GLenum typeOf<GLshort> = GL_SHORT;
template <>
constexpr GLenum typeOf<GLushort> = GL_UNSIGNED_SHORT;
template <>
constexpr GLenum typeOf<GLint> = GL_INT;
template <>
constexpr GLenum typeOf<GLuint> = GL_UNSIGNED_INT;
template <>
constexpr GLenum typeOf<GLfloat> = GL_FLOAT;

// Each function is called with the arguments of its own prototype.
template <auto function>
struct Call;
template <class Component, void (*function)(const Component*)>
struct Call<function> {
  static constexpr GLenum type = typeOf<Component>;
  static void run(GLuint, const void* element) { function(static_cast<const Component*>(element)); }
};
template <class Which, class Component, void (*function)(Which, const Component*)>
struct Call<function> {
  static constexpr GLenum type = typeOf<Component>;
  static void run(GLuint which, const void* element) {
    function(static_cast<Which>(which), static_cast<const Component*>(element));
  }
};

template <int size, auto... functions>
struct Sized {
  static constexpr void enter(ArrayCallTable& table) {
    ((table[arrayFormat(Call<functions>::type, size)] = Call<functions>::run), ...);
  }
};
template <class... Entries>
constexpr ArrayCallTable tableOf() {
  ArrayCallTable table = {};
  (Entries::enter(table), ...);
  return table;
}

#define FOUR_TYPES(name, suffix) \
  glim##name##sv##suffix, glim##name##iv##suffix, glim##name##fv##suffix, glim##name##dv##suffix
#define EIGHT_TYPES(name, suffix)                                                                     \
  FOUR_TYPES(name, suffix), glim##name##bv##suffix, glim##name##ubv##suffix, glim##name##usv##suffix, \
      glim##name##uiv##suffix

}  // namespace

extern "C" {

constinit const ArrayCallTable __vaVertexCallTable =
    tableOf<Sized<2, FOUR_TYPES(Vertex2, )>, Sized<3, FOUR_TYPES(Vertex3, )>, Sized<4, FOUR_TYPES(Vertex4, )>>();
constinit const ArrayCallTable __vaVertexStreamCallTable =
    tableOf<Sized<2, FOUR_TYPES(VertexStream2, ZOX)>, Sized<3, FOUR_TYPES(VertexStream3, ZOX)>,
            Sized<4, FOUR_TYPES(VertexStream4, ZOX)>>();
constinit const ArrayCallTable __vaNormalCallTable =
    tableOf<Sized<3, FOUR_TYPES(NormalStream3, ZOX), glimNormalStream3bvZOX>>();
constinit const ArrayCallTable __vaTexCoordCallTable =
    tableOf<Sized<1, FOUR_TYPES(MultiTexCoord1, ARB)>, Sized<2, FOUR_TYPES(MultiTexCoord2, ARB)>,
            Sized<3, FOUR_TYPES(MultiTexCoord3, ARB)>, Sized<4, FOUR_TYPES(MultiTexCoord4, ARB)>>();
constinit const ArrayCallTable __vaPrimaryCallTable =
    tableOf<Sized<3, EIGHT_TYPES(Color3, )>, Sized<4, EIGHT_TYPES(Color4, )>>();
constinit const ArrayCallTable __vaSecondaryCallTable = tableOf<Sized<3, EIGHT_TYPES(SecondaryColor3, EXT)>>();
constinit const ArrayCallTable __vaFogCoordCallTable = tableOf<Sized<1, glimFogCoordfvEXT, glimFogCoorddvEXT>>();
constinit const ArrayCallTable __vaWeightCallTable = tableOf<Sized<1, EIGHT_TYPES(Weight, ARB)>>();

void callEdgeFlag(GLuint, const void* element) { glimEdgeFlagv(static_cast<const GLboolean*>(element)); }

}  // extern "C"
