// Functions that are no second name of the driver's own: some differ in a type, others it does not have. Programs are
// linked against those of OpenGL 2.0 and 2.1, though they call them only after asking for the version.
#include "platform/gl/later_functions.h"

#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>
#include <dlfcn.h>

#include <limits>

#include "abi/later_queries.h"

namespace {

// No program has a uniform there, so the driver answers with GL_INVALID_OPERATION whatever its state is.
void refuse() { glUniform1fARB(std::numeric_limits<GLint>::max(), 0); }

// Null until a driver is there.
#define QUERY(result, name, ...) decltype(&__glim_##name) name;
struct {
  LATER_QUERIES(QUERY)
} driverQueries;
#undef QUERY

}  // namespace

void findLaterQueries(void* driver) {
#define QUERY(result, name, ...) \
  driverQueries.name = reinterpret_cast<decltype(&__glim_##name)>(dlsym(driver, "__glim_" #name));
  LATER_QUERIES(QUERY)
#undef QUERY
}

extern "C" {

void glShaderSource(GLuint shader, GLsizei count, const GLchar* const* strings, const GLint* lengths) {
  glShaderSourceARB(shader, count, const_cast<const GLchar**>(strings), lengths);
}

void glTexImage3DEXT(GLenum target, GLint level, GLenum internalFormat, GLsizei width, GLsizei height, GLsizei depth,
                     GLint border, GLenum format, GLenum type, const void* pixels) {
  glTexImage3D(target, level, static_cast<GLint>(internalFormat), width, height, depth, border, format, type, pixels);
}

void glBlendEquationSeparate(GLenum, GLenum) { refuse(); }
void glStencilFuncSeparate(GLenum, GLenum, GLint, GLuint) { refuse(); }
void glStencilMaskSeparate(GLenum, GLuint) { refuse(); }
void glClampColorARB(GLenum, GLenum) { refuse(); }

#define MATRIX(size) \
  void glUniformMatrix##size##fv(GLint, GLsizei, GLboolean, const GLfloat*) { refuse(); }
MATRIX(2x3)
MATRIX(3x2)
MATRIX(2x4)
MATRIX(4x2)
MATRIX(3x4)
MATRIX(4x3)
#undef MATRIX

#define QUERY(result, name, parameters, arguments) \
  result gl##name parameters { return driverQueries.name ? driverQueries.name arguments : result(); }
LATER_QUERIES(QUERY)
#undef QUERY

}  // extern "C"
