// Records commands with a few numeric arguments. These are not checked: errors are raised when the list runs.
#include "client/context/dlist/compile.h"
#include "client/context/vertex/conversions.h"
#include "client/dispatch/gl_routines.h"

namespace {

// Matrices, and the corners of rectangles, are stored as floats.
template <std::uint32_t opcode, auto slot, class T>
void compileMatrix(const T* m) {
  float values[16];
  for (int i = 0; i < 16; ++i) values[i] = static_cast<float>(m[i]);
  compileRecord<opcode, slot>(sizeof values,
                              [&](std::uint8_t* payload) { std::memcpy(payload, values, sizeof values); });
}

template <class T>
void compileRect(T x1, T y1, T x2, T y2) {
  ContextRecord* const ctx = currentContext();
  const float corners[] = {float(x1), float(y1), float(x2), float(y2)};
  std::uint8_t* const payload = beginRecord(ctx, LIST_Rectfv, sizeof corners);
  if (!payload) return;
  std::memcpy(payload, corners, sizeof corners);
  if (compileAndExecute(ctx)) ctx->dispatch.immediateDispatch.Rectfv(corners, corners + 2);
  endRecord(ctx);
}

template <std::uint32_t opcode, auto slot, class T>
void compileProgramParameter(GLenum target, GLuint index, const T* v) {
  struct {
    GLuint target, index;
    float values[4];
  } const data = {target, index, {float(v[0]), float(v[1]), float(v[2]), float(v[3])}};
  compileRecord<opcode, slot>(sizeof data, [&](std::uint8_t* payload) { std::memcpy(payload, &data, sizeof data); });
}

}  // namespace

#define ARGUMENTS_0(name) \
  void __gllc_##name() { compileCommand<LIST_##name, &DispatchTable::name>(); }
#define ARGUMENTS_1(name, A) \
  void __gllc_##name(A a) { compileCommand<LIST_##name, &DispatchTable::name>(a); }
#define ARGUMENTS_2(name, A, B) \
  void __gllc_##name(A a, B b) { compileCommand<LIST_##name, &DispatchTable::name>(a, b); }
#define ARGUMENTS_3(name, A, B, C) \
  void __gllc_##name(A a, B b, C c) { compileCommand<LIST_##name, &DispatchTable::name>(a, b, c); }
#define ARGUMENTS_4(name, A, B, C, D) \
  void __gllc_##name(A a, B b, C c, D d) { compileCommand<LIST_##name, &DispatchTable::name>(a, b, c, d); }
#define ARGUMENTS_5(name, A, B, C, D, E) \
  void __gllc_##name(A a, B b, C c, D d, E e) { compileCommand<LIST_##name, &DispatchTable::name>(a, b, c, d, e); }
#define ARGUMENTS_6(name, A, B, C, D, E, F)                              \
  void __gllc_##name(A a, B b, C c, D d, E e, F f) {                     \
    compileCommand<LIST_##name, &DispatchTable::name>(a, b, c, d, e, f); \
  }
#define ARGUMENTS_7(name, A, B, C, D, E, F, G)                              \
  void __gllc_##name(A a, B b, C c, D d, E e, F f, G g) {                   \
    compileCommand<LIST_##name, &DispatchTable::name>(a, b, c, d, e, f, g); \
  }
#define ARGUMENTS_8(name, A, B, C, D, E, F, G, H)                              \
  void __gllc_##name(A a, B b, C c, D d, E e, F f, G g, H h) {                 \
    compileCommand<LIST_##name, &DispatchTable::name>(a, b, c, d, e, f, g, h); \
  }
#define ARGUMENTS_9(name, A, B, C, D, E, F, G, H, I)                              \
  void __gllc_##name(A a, B b, C c, D d, E e, F f, G g, H h, I i) {               \
    compileCommand<LIST_##name, &DispatchTable::name>(a, b, c, d, e, f, g, h, i); \
  }

extern "C" {

ARGUMENTS_1(ListBase, GLuint)
ARGUMENTS_1(Begin, GLenum)
ARGUMENTS_0(End)
ARGUMENTS_2(ColorMaterial, GLenum, GLenum)
ARGUMENTS_1(CullFace, GLenum)
ARGUMENTS_1(FrontFace, GLenum)
ARGUMENTS_2(Hint, GLenum, GLenum)
ARGUMENTS_2(LineStipple, GLint, GLushort)
ARGUMENTS_1(LineWidth, GLfloat)
ARGUMENTS_1(PointSize, GLfloat)
ARGUMENTS_2(PolygonMode, GLenum, GLenum)
ARGUMENTS_4(Scissor, GLint, GLint, GLsizei, GLsizei)
ARGUMENTS_1(ShadeModel, GLenum)
ARGUMENTS_0(InitNames)
ARGUMENTS_1(LoadName, GLuint)
ARGUMENTS_1(PassThrough, GLfloat)
ARGUMENTS_0(PopName)
ARGUMENTS_1(PushName, GLuint)
ARGUMENTS_1(DrawBuffer, GLenum)
ARGUMENTS_1(Clear, GLbitfield)
ARGUMENTS_4(ClearAccum, GLfloat, GLfloat, GLfloat, GLfloat)
ARGUMENTS_1(ClearIndex, GLfloat)
ARGUMENTS_4(ClearColor, GLclampf, GLclampf, GLclampf, GLclampf)
ARGUMENTS_1(ClearStencil, GLint)
ARGUMENTS_1(ClearDepth, GLclampd)
ARGUMENTS_1(StencilMask, GLuint)
ARGUMENTS_4(ColorMask, GLboolean, GLboolean, GLboolean, GLboolean)
ARGUMENTS_1(DepthMask, GLboolean)
ARGUMENTS_1(IndexMask, GLuint)
ARGUMENTS_2(Accum, GLenum, GLfloat)
ARGUMENTS_1(Disable, GLenum)
ARGUMENTS_1(Enable, GLenum)
ARGUMENTS_0(PopAttrib)
ARGUMENTS_1(PushAttrib, GLbitfield)
ARGUMENTS_3(MapGrid1f, GLint, GLfloat, GLfloat)
ARGUMENTS_6(MapGrid2f, GLint, GLfloat, GLfloat, GLint, GLfloat, GLfloat)
ARGUMENTS_3(EvalMesh1, GLenum, GLint, GLint)
ARGUMENTS_1(EvalPoint1, GLint)
ARGUMENTS_5(EvalMesh2, GLenum, GLint, GLint, GLint, GLint)
ARGUMENTS_2(EvalPoint2, GLint, GLint)
ARGUMENTS_2(AlphaFunc, GLenum, GLclampf)
ARGUMENTS_2(BlendFunc, GLenum, GLenum)
ARGUMENTS_1(LogicOp, GLenum)
ARGUMENTS_3(StencilFunc, GLenum, GLint, GLuint)
ARGUMENTS_3(StencilOp, GLenum, GLenum, GLenum)
ARGUMENTS_1(DepthFunc, GLenum)
ARGUMENTS_2(PixelZoom, GLfloat, GLfloat)
ARGUMENTS_2(PixelTransferf, GLenum, GLfloat)
ARGUMENTS_1(ReadBuffer, GLenum)
ARGUMENTS_5(CopyPixels, GLint, GLint, GLsizei, GLsizei, GLenum)
ARGUMENTS_2(DepthRange, GLclampd, GLclampd)
ARGUMENTS_6(Frustum, GLdouble, GLdouble, GLdouble, GLdouble, GLdouble, GLdouble)
ARGUMENTS_0(LoadIdentity)
ARGUMENTS_1(MatrixMode, GLenum)
ARGUMENTS_6(Ortho, GLdouble, GLdouble, GLdouble, GLdouble, GLdouble, GLdouble)
ARGUMENTS_0(PopMatrix)
ARGUMENTS_0(PushMatrix)
ARGUMENTS_4(Rotatef, GLfloat, GLfloat, GLfloat, GLfloat)
ARGUMENTS_3(Scalef, GLfloat, GLfloat, GLfloat)
ARGUMENTS_3(Translatef, GLfloat, GLfloat, GLfloat)
ARGUMENTS_4(Viewport, GLint, GLint, GLsizei, GLsizei)
ARGUMENTS_2(BindTexture, GLenum, GLuint)
ARGUMENTS_2(PolygonOffset, GLfloat, GLfloat)
ARGUMENTS_7(CopyTexImage1D, GLenum, GLint, GLenum, GLint, GLint, GLsizei, GLint)
ARGUMENTS_8(CopyTexImage2D, GLenum, GLint, GLenum, GLint, GLint, GLsizei, GLsizei, GLint)
ARGUMENTS_6(CopyTexSubImage1D, GLenum, GLint, GLint, GLint, GLint, GLsizei)
ARGUMENTS_8(CopyTexSubImage2D, GLenum, GLint, GLint, GLint, GLint, GLint, GLsizei, GLsizei)
ARGUMENTS_9(CopyTexSubImage3D, GLenum, GLint, GLint, GLint, GLint, GLint, GLint, GLsizei, GLsizei)
ARGUMENTS_4(BlendColor, GLclampf, GLclampf, GLclampf, GLclampf)
ARGUMENTS_1(BlendEquation, GLenum)
ARGUMENTS_5(CopyColorTable, GLenum, GLenum, GLint, GLint, GLsizei)
ARGUMENTS_5(CopyColorSubTable, GLenum, GLsizei, GLint, GLint, GLsizei)
ARGUMENTS_5(CopyConvolutionFilter1D, GLenum, GLenum, GLint, GLint, GLsizei)
ARGUMENTS_6(CopyConvolutionFilter2D, GLenum, GLenum, GLint, GLint, GLsizei, GLsizei)
ARGUMENTS_4(Histogram, GLenum, GLsizei, GLenum, GLboolean)
ARGUMENTS_3(Minmax, GLenum, GLenum, GLboolean)
ARGUMENTS_1(ResetHistogram, GLenum)
ARGUMENTS_1(ResetMinmax, GLenum)
ARGUMENTS_1(ActiveTextureARB, GLenum)
ARGUMENTS_2(SampleCoverageARB, GLfloat, GLboolean)
ARGUMENTS_2(PolygonOffsetEXT, GLfloat, GLfloat)
ARGUMENTS_4(BlendFuncSeparateEXT, GLenum, GLenum, GLenum, GLenum)
ARGUMENTS_1(SelectTextureSGIS, GLenum)
ARGUMENTS_1(SelectTextureTransformSGIS, GLenum)
ARGUMENTS_2(VertexBlendEnvfZOX, GLenum, GLfloat)
ARGUMENTS_1(VertexBlendARB, GLint)
ARGUMENTS_2(PNTrianglesfZOX, GLenum, GLfloat)
ARGUMENTS_1(BindVertexShaderEXT, GLuint)
ARGUMENTS_2(BindProgramARB, GLenum, GLuint)
ARGUMENTS_1(BindFragmentShaderZOX, GLuint)
ARGUMENTS_1(CurrentPaletteMatrixARB, GLint)
ARGUMENTS_4(StencilOpSeparateZOX, GLenum, GLenum, GLenum, GLenum)
ARGUMENTS_4(StencilFuncSeparateZOX, GLenum, GLenum, GLint, GLuint)
ARGUMENTS_1(BeginOcclusionQueryNV, GLuint)
ARGUMENTS_0(EndOcclusionQueryNV)
ARGUMENTS_2(BeginQueryARB, GLenum, GLuint)
ARGUMENTS_1(EndQueryARB, GLenum)
ARGUMENTS_1(UseProgramObjectARB, GLhandleARB)

// When the outer list runs, __glle_CallList executes this record, not the immediate table: the context already holds
// the reader lock.
void __gllc_CallList(GLuint name) {
  ContextRecord* const ctx = currentContext();
  std::uint8_t* const payload = beginRecord(ctx, LIST_CallList, sizeof name);
  if (!payload) return;
  std::memcpy(payload, &name, sizeof name);
  if (compileAndExecute(ctx)) ctx->dispatch.immediateDispatch.CallList(name);
  endRecord(ctx);
}

void __gllc_MapGrid1d(GLint n, GLdouble u1, GLdouble u2) { __gllc_MapGrid1f(n, float(u1), float(u2)); }
void __gllc_MapGrid2d(GLint nu, GLdouble u1, GLdouble u2, GLint nv, GLdouble v1, GLdouble v2) {
  __gllc_MapGrid2f(nu, float(u1), float(u2), nv, float(v1), float(v2));
}
void __gllc_PixelTransferi(GLenum pname, GLint value) { __gllc_PixelTransferf(pname, float(value)); }
void __gllc_VertexBlendEnviZOX(GLenum pname, GLint value) { __gllc_VertexBlendEnvfZOX(pname, float(value)); }
void __gllc_PNTrianglesiZOX(GLenum pname, GLint value) { __gllc_PNTrianglesfZOX(pname, float(value)); }
void __gllc_Rotated(GLdouble angle, GLdouble x, GLdouble y, GLdouble z) {
  __gllc_Rotatef(float(angle), float(x), float(y), float(z));
}
void __gllc_Scaled(GLdouble x, GLdouble y, GLdouble z) { __gllc_Scalef(float(x), float(y), float(z)); }
void __gllc_Translated(GLdouble x, GLdouble y, GLdouble z) { __gllc_Translatef(float(x), float(y), float(z)); }

#define MATRIX(name, suffix)                                                   \
  void __gllc_##name##f##suffix(const GLfloat* m) {                            \
    compileMatrix<LIST_##name##f##suffix, &DispatchTable::name##f##suffix>(m); \
  }                                                                            \
  void __gllc_##name##d##suffix(const GLdouble* m) {                           \
    compileMatrix<LIST_##name##f##suffix, &DispatchTable::name##f##suffix>(m); \
  }
MATRIX(LoadMatrix, )
MATRIX(MultMatrix, )
MATRIX(LoadTransposeMatrix, ARB)
MATRIX(MultTransposeMatrix, ARB)

#define RECT(letter, type)                                                                      \
  void __gllc_Rect##letter(type x1, type y1, type x2, type y2) { compileRect(x1, y1, x2, y2); } \
  void __gllc_Rect##letter##v(const type* a, const type* b) { compileRect(a[0], a[1], b[0], b[1]); }
RECT(s, GLshort)
RECT(i, GLint)
RECT(f, GLfloat)
RECT(d, GLdouble)

#define PROGRAM_PARAMETER(name, letter, type)                                                       \
  void __gllc_##name##4##letter##vARB(GLenum target, GLuint index, const type* v) {                 \
    compileProgramParameter<LIST_##name##4fvARB, &DispatchTable::name##4fvARB>(target, index, v);   \
  }                                                                                                 \
  void __gllc_##name##4##letter##ARB(GLenum target, GLuint index, type x, type y, type z, type w) { \
    const type v[] = {x, y, z, w};                                                                  \
    __gllc_##name##4##letter##vARB(target, index, v);                                               \
  }
PROGRAM_PARAMETER(ProgramEnvParameter, f, GLfloat)
PROGRAM_PARAMETER(ProgramEnvParameter, d, GLdouble)
PROGRAM_PARAMETER(ProgramLocalParameter, f, GLfloat)
PROGRAM_PARAMETER(ProgramLocalParameter, d, GLdouble)

void __gllc_Error(GLenum error) {
  ContextRecord* const ctx = currentContext();
  std::uint8_t* const payload = beginRecord(ctx, LIST_Error, sizeof error);
  if (!payload) return;
  std::memcpy(payload, &error, sizeof error);
  if (compileAndExecute(ctx)) __glSetError(error);
  endRecord(ctx);
}

}  // extern "C"
