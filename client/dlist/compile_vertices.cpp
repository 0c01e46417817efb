// Records vertices and attributes: every type and form of a command becomes the same record.
#include "client/dlist/compile_vertices.h"

#include "client/context/dlist/compile.h"
#include "client/context/vertex/conversions.h"
#include "client/dispatch/gl_routines.h"
#include "client/vertex/attribute_forms.h"

namespace {

template <std::uint32_t opcode, int size, class Conversion, auto slot>
struct Vector {
  template <class T>
  static void call(const T* v) {
    float values[size];
    for (int i = 0; i < size; ++i) values[i] = Conversion::of(v[i]);
    compileRecord<opcode, slot>(sizeof values,
                                [&](std::uint8_t* payload) { std::memcpy(payload, values, sizeof values); });
  }
};

// The same with a texture unit, a stream or an attribute as the first argument.
template <std::uint32_t opcode, int size, class Conversion, auto slot>
struct IndexedVector {
  template <class T>
  static void call(GLuint which, const T* v) {
    struct {
      GLuint which;
      float values[size];
    } data = {which, {}};
    for (int i = 0; i < size; ++i) data.values[i] = Conversion::of(v[i]);
    compileRecord<opcode, slot>(sizeof data, [&](std::uint8_t* payload) { std::memcpy(payload, &data, sizeof data); });
  }
};

// The first unit or stream is recorded as the plain command.
template <GLuint first, class Plain, class Indexed>
struct FirstIsPlain {
  template <class T>
  static void call(GLuint which, const T* v) {
    which == first ? Plain::call(v) : Indexed::call(which, v);
  }
};

#define VECTOR(opcode, size, conversion) Vector<LIST_##opcode, size, conversion, &DispatchTable::opcode>
#define INDEXED(opcode, size, conversion) IndexedVector<LIST_##opcode, size, conversion, &DispatchTable::opcode>

using Color3 = VECTOR(Color3fv, 3, AsFraction);
using Color4 = VECTOR(Color4fv, 4, AsFraction);
using SecondaryColor3 = VECTOR(SecondaryColor3fvEXT, 3, AsFraction);
using Normal3 = VECTOR(Normal3fv, 3, AsFraction);
using Index = VECTOR(Indexfv, 1, AsNumber);
using FogCoord = VECTOR(FogCoordfvEXT, 1, AsNumber);
using EvalCoord1 = VECTOR(EvalCoord1fv, 1, AsNumber);
using EvalCoord2 = VECTOR(EvalCoord2fv, 2, AsNumber);
using RasterPos2 = VECTOR(RasterPos2fv, 2, AsNumber);
using RasterPos3 = VECTOR(RasterPos3fv, 3, AsNumber);
using RasterPos4 = VECTOR(RasterPos4fv, 4, AsNumber);
using WindowPos2 = VECTOR(WindowPos2fvARB, 2, AsNumber);
using WindowPos3 = VECTOR(WindowPos3fvARB, 3, AsNumber);
using TexCoord1 = VECTOR(TexCoord1fv, 1, AsNumber);
using TexCoord2 = VECTOR(TexCoord2fv, 2, AsNumber);
using TexCoord3 = VECTOR(TexCoord3fv, 3, AsNumber);
using TexCoord4 = VECTOR(TexCoord4fv, 4, AsNumber);
using Vertex2 = VECTOR(Vertex2fv, 2, AsNumber);
using Vertex3 = VECTOR(Vertex3fv, 3, AsNumber);
using Vertex4 = VECTOR(Vertex4fv, 4, AsNumber);
using MultiTexCoord1 = FirstIsPlain<GL_TEXTURE0, TexCoord1, INDEXED(MultiTexCoord1fvARB, 1, AsNumber)>;
using MultiTexCoord2 = FirstIsPlain<GL_TEXTURE0, TexCoord2, INDEXED(MultiTexCoord2fvARB, 2, AsNumber)>;
using MultiTexCoord3 = FirstIsPlain<GL_TEXTURE0, TexCoord3, INDEXED(MultiTexCoord3fvARB, 3, AsNumber)>;
using MultiTexCoord4 = FirstIsPlain<GL_TEXTURE0, TexCoord4, INDEXED(MultiTexCoord4fvARB, 4, AsNumber)>;
using VertexStream2 = FirstIsPlain<GL_VERTEX_STREAM0_ZOX, Vertex2, INDEXED(VertexStream2fvZOX, 2, AsNumber)>;
using VertexStream3 = FirstIsPlain<GL_VERTEX_STREAM0_ZOX, Vertex3, INDEXED(VertexStream3fvZOX, 3, AsNumber)>;
using VertexStream4 = FirstIsPlain<GL_VERTEX_STREAM0_ZOX, Vertex4, INDEXED(VertexStream4fvZOX, 4, AsNumber)>;
using NormalStream3 = FirstIsPlain<GL_VERTEX_STREAM0_ZOX, Normal3, INDEXED(NormalStream3fvZOX, 3, AsFraction)>;
template <class Conversion>
using Attribute1 = INDEXED(VertexAttrib1fvARB, 1, Conversion);
template <class Conversion>
using Attribute2 = INDEXED(VertexAttrib2fvARB, 2, Conversion);
template <class Conversion>
using Attribute3 = INDEXED(VertexAttrib3fvARB, 3, Conversion);
template <class Conversion>
using Attribute4 = INDEXED(VertexAttrib4fvARB, 4, Conversion);

}  // namespace

extern "C" {

TYPES_ALL(__gllc_, FORM_3, Color3, , Color3)
TYPES_ALL(__gllc_, FORM_4, Color4, , Color4)
TYPES_ALL(__gllc_, FORM_3, SecondaryColor3, EXT, SecondaryColor3)
TYPES_BSIFD(__gllc_, FORM_3, Normal3, , Normal3)
TYPES_SIFD(__gllc_, FORM_1, Index, , Index)
FORM_1(__gllc_, Index, ub, GLubyte, , Index)
TYPES_FD(__gllc_, FORM_1, FogCoord, EXT, FogCoord)
TYPES_FD(__gllc_, FORM_1, EvalCoord1, , EvalCoord1)
TYPES_FD(__gllc_, FORM_2, EvalCoord2, , EvalCoord2)
TYPES_SIFD(__gllc_, FORM_2, RasterPos2, , RasterPos2)
TYPES_SIFD(__gllc_, FORM_3, RasterPos3, , RasterPos3)
TYPES_SIFD(__gllc_, FORM_4, RasterPos4, , RasterPos4)
TYPES_SIFD(__gllc_, FORM_2, WindowPos2, ARB, WindowPos2)
TYPES_SIFD(__gllc_, FORM_3, WindowPos3, ARB, WindowPos3)
TYPES_SIFD(__gllc_, FORM_1, TexCoord1, , TexCoord1)
TYPES_SIFD(__gllc_, FORM_2, TexCoord2, , TexCoord2)
TYPES_SIFD(__gllc_, FORM_3, TexCoord3, , TexCoord3)
TYPES_SIFD(__gllc_, FORM_4, TexCoord4, , TexCoord4)
TYPES_SIFD(__gllc_, FORM_2, Vertex2, , Vertex2)
TYPES_SIFD(__gllc_, FORM_3, Vertex3, , Vertex3)
TYPES_SIFD(__gllc_, FORM_4, Vertex4, , Vertex4)
TYPES_SIFD(__gllc_, INDEXED_FORM_1, MultiTexCoord1, ARB, MultiTexCoord1)
TYPES_SIFD(__gllc_, INDEXED_FORM_2, MultiTexCoord2, ARB, MultiTexCoord2)
TYPES_SIFD(__gllc_, INDEXED_FORM_3, MultiTexCoord3, ARB, MultiTexCoord3)
TYPES_SIFD(__gllc_, INDEXED_FORM_4, MultiTexCoord4, ARB, MultiTexCoord4)
TYPES_SIFD(__gllc_, INDEXED_FORM_2, VertexStream2, ZOX, VertexStream2)
TYPES_SIFD(__gllc_, INDEXED_FORM_3, VertexStream3, ZOX, VertexStream3)
TYPES_SIFD(__gllc_, INDEXED_FORM_4, VertexStream4, ZOX, VertexStream4)
TYPES_BSIFD(__gllc_, INDEXED_FORM_3, NormalStream3, ZOX, NormalStream3)
TYPES_SFD(__gllc_, INDEXED_FORM_1, VertexAttrib1, ARB, Attribute1<AsNumber>)
TYPES_SFD(__gllc_, INDEXED_FORM_2, VertexAttrib2, ARB, Attribute2<AsNumber>)
TYPES_SFD(__gllc_, INDEXED_FORM_3, VertexAttrib3, ARB, Attribute3<AsNumber>)
TYPES_SFD(__gllc_, INDEXED_FORM_4, VertexAttrib4, ARB, Attribute4<AsNumber>)
TYPES_INTEGER_V(__gllc_, VertexAttrib1, ARB, Attribute1<AsNumber>)
TYPES_INTEGER_V(__gllc_, VertexAttrib2, ARB, Attribute2<AsNumber>)
TYPES_INTEGER_V(__gllc_, VertexAttrib3, ARB, Attribute3<AsNumber>)
TYPES_INTEGER_V(__gllc_, VertexAttrib4, ARB, Attribute4<AsNumber>)
TYPES_ALL(__gllc_, INDEXED_FORM_V, VertexAttrib1N, ARB, Attribute1<AsFraction>)
TYPES_ALL(__gllc_, INDEXED_FORM_V, VertexAttrib2N, ARB, Attribute2<AsFraction>)
TYPES_ALL(__gllc_, INDEXED_FORM_V, VertexAttrib3N, ARB, Attribute3<AsFraction>)
TYPES_ALL(__gllc_, INDEXED_FORM_V, VertexAttrib4N, ARB, Attribute4<AsFraction>)

void __gllc_VertexAttrib4NubARB(GLuint index, GLubyte x, GLubyte y, GLubyte z, GLubyte w) {
  const GLubyte v[] = {x, y, z, w};
  __gllc_VertexAttrib4NubvARB(index, v);
}

void __gllc_EdgeFlagv(const GLboolean* flag) {
  compileRecord<LIST_EdgeFlagv, &DispatchTable::EdgeFlagv>(4, [=](std::uint8_t* payload) { *payload = *flag; });
}
void __gllc_EdgeFlag(GLboolean flag) { __gllc_EdgeFlagv(&flag); }

}  // extern "C"
