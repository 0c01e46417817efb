// GL functions for uniforms, executed immediately or compiled into a display list.
#include <cstring>

#include "client/context/dlist/compile.h"
#include "client/context/state/setter.h"
#include "client/context/state/shared_objects.h"
#include "client/dispatch/gl_routines.h"
#include "client/shaders/programs/uniforms.h"

namespace {

// Location -1 is returned for names without a uniform; setting it does nothing.
template <class Set>
void withProgram(GLint location, Set set) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx) return;
  const SharedObjects shared(ctx);
  if (location >= 0 && ctx->glsl.currentProgram)
    set(ctx);
  else if (location != -1)
    __glSetError(GL_INVALID_OPERATION);
}

// Records a call in a list: the location, the number of elements and, for matrices, the transpose flag, followed by
// `values`.
template <std::uint32_t opcode, auto slot, class T, class... Leading>
void compileValues(std::uint64_t numbers, GLsizei count, const T* values, Leading... leading) {
  using Record = ListCommand<slot>;
  constexpr std::uint32_t offset = Record::layout.offsets[sizeof...(Leading)];
  if (count < 0 || numbers * sizeof(T) > 0x7F00) return __gllc_Error(GL_INVALID_VALUE);
  const auto bytes = static_cast<std::uint32_t>(numbers * sizeof(T));
  compileRecord<opcode, slot>(offset + bytes, [&](std::uint8_t* payload) {
    Record::store(payload, leading...);
    if (values && bytes) std::memcpy(payload + offset, values, bytes);
  });
}

}  // namespace

#define UNIFORM(size, letter, type, table, parameters, ...)                                                       \
  void __glim_Uniform##size##letter##vARB(GLint location, GLsizei count, const type* values) {                    \
    withProgram(location, [=](ContextRecord* ctx) { ctx->chip.glsl.table[size](ctx, location, count, values); }); \
  }                                                                                                               \
  void __glim_Uniform##size##letter##ARB parameters {                                                             \
    const type values[] = {__VA_ARGS__};                                                                          \
    __glim_Uniform##size##letter##vARB(location, 1, values);                                                      \
  }                                                                                                               \
  void __gllc_Uniform##size##letter##vARB(GLint location, GLsizei count, const type* values) {                    \
    compileValues<LIST_Uniform##size##letter##vARB, &DispatchTable::Uniform##size##letter##vARB>(                 \
        std::uint64_t(count) * size, count, values, location, count);                                             \
  }                                                                                                               \
  void __gllc_Uniform##size##letter##ARB parameters {                                                             \
    compileCommand<LIST_Uniform##size##letter##ARB, &DispatchTable::Uniform##size##letter##ARB>(location,         \
                                                                                                __VA_ARGS__);     \
  }
#define UNIFORMS(letter, type, table)                                                \
  UNIFORM(1, letter, type, table, (GLint location, type x), x)                       \
  UNIFORM(2, letter, type, table, (GLint location, type x, type y), x, y)            \
  UNIFORM(3, letter, type, table, (GLint location, type x, type y, type z), x, y, z) \
  UNIFORM(4, letter, type, table, (GLint location, type x, type y, type z, type w), x, y, z, w)
#define UNIFORM_MATRIX(size)                                                                                          \
  void __glim_UniformMatrix##size##fvARB(GLint location, GLsizei count, GLboolean transpose, const GLfloat* values) { \
    withProgram(location, [=](ContextRecord* ctx) {                                                                   \
      ctx->chip.glsl.uniformFloatMatrixTable[size](ctx, location, count, transpose, values);                          \
    });                                                                                                               \
  }                                                                                                                   \
  void __gllc_UniformMatrix##size##fvARB(GLint location, GLsizei count, GLboolean transpose, const GLfloat* values) { \
    compileValues<LIST_UniformMatrix##size##fvARB, &DispatchTable::UniformMatrix##size##fvARB>(                       \
        std::uint64_t(count) * size * size, count, values, location, count, transpose);                               \
  }

extern "C" {

UNIFORMS(f, GLfloat, uniformFloatTable)
UNIFORMS(i, GLint, uniformIntTable)
UNIFORM_MATRIX(2)
UNIFORM_MATRIX(3)
UNIFORM_MATRIX(4)

GLint __glim_GetUniformLocationARB(GLhandleARB handle, const GLcharARB* name) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx) return -1;
  const SharedObjects shared(ctx);
  const GLSLProgramObject* const program = programOf(ctx, handle);
  if (!program) return -1;
  if (!program->linked) return __glSetError(GL_INVALID_OPERATION), -1;
  return std::strncmp(name, "gl_", 3) == 0 ? -1 : __glslZOXGetUniformLocation(program, name);
}

void __glim_GetActiveUniformARB(GLhandleARB handle, GLuint index, GLsizei room, GLsizei* length, GLint* size,
                                GLenum* type, GLcharARB* name) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx) return;
  const SharedObjects shared(ctx);
  if (const GLSLProgramObject* const program = programOf(ctx, handle))
    __glslZOXGetActiveUniform(program, index, room, length, size, type, name);
}

#define GET_UNIFORM(letter, type, getter)                                                  \
  void __glim_GetUniform##letter##vARB(GLhandleARB handle, GLint location, type* params) { \
    ContextRecord* const ctx = contextOutsideBegin();                                      \
    if (!ctx) return;                                                                      \
    const SharedObjects shared(ctx);                                                       \
    const GLSLProgramObject* const program = programOf(ctx, handle);                       \
    if (!program) return;                                                                  \
    if (location < 0) return __glSetError(GL_INVALID_OPERATION);                           \
    getter(program, location, params);                                                     \
  }
GET_UNIFORM(f, GLfloat, __glslZOXGetUniformFloat)
GET_UNIFORM(i, GLint, __glslZOXGetUniformInt)

}  // extern "C"
