// Queries of OpenGL 2.0: those of GL_ARB_shader_objects, but separate for shaders and programs.
#include "abi/later_queries.h"

#include <algorithm>
#include <initializer_list>

#include "client/context/state/setter.h"
#include "client/context/state/shared_objects.h"
#include "client/dispatch/gl_routines.h"
#include "client/shaders/programs/objects.h"

namespace {

// These calls reach the driver even while the thread has no context.
ContextRecord* contextWithObjects() {
  ContextRecord* const ctx = contextOutsideBegin();
  return ctx && ctx->glsl.manager ? ctx : nullptr;
}

bool namesProgram(GLuint handle) { return handleKind(handle) == HANDLE_PROGRAM; }
bool namesShader(GLuint handle) { return handleKind(handle) == HANDLE_VERTEX || handleKind(handle) == HANDLE_FRAGMENT; }

void getParameter(GLuint handle, bool isWanted, GLenum name, std::initializer_list<GLenum> names, GLint* params) {
  if (!contextWithObjects()) return;
  const bool known = std::find(names.begin(), names.end(), name) != names.end();
  if (known && isWanted) return __glim_GetObjectParameterivARB(handle, name, params);
  __glSetError(!known || namesProgram(handle) || namesShader(handle) ? GL_INVALID_VALUE : GL_INVALID_OPERATION);
}

void getInfoLog(GLuint handle, bool isWanted, GLsizei room, GLsizei* length, GLchar* log) {
  if (!contextWithObjects()) return;
  if (isWanted) return __glim_GetInfoLogARB(handle, room, length, log);
  __glSetError(GL_INVALID_VALUE);
}

}  // namespace

extern "C" {

GLboolean __glim_IsProgram(GLuint handle) {
  ContextRecord* const ctx = contextWithObjects();
  if (!ctx) return GL_FALSE;
  const SharedObjects shared(ctx);
  return findProgram(ctx, handle) != nullptr;
}

GLboolean __glim_IsShader(GLuint handle) {
  ContextRecord* const ctx = contextWithObjects();
  if (!ctx) return GL_FALSE;
  const SharedObjects shared(ctx);
  return findShader(ctx, handle) != nullptr;
}

void __glim_GetProgramiv(GLuint program, GLenum name, GLint* params) {
  getParameter(program, namesProgram(program), name,
               {GL_DELETE_STATUS, GL_LINK_STATUS, GL_VALIDATE_STATUS, GL_INFO_LOG_LENGTH, GL_ATTACHED_SHADERS,
                GL_ACTIVE_UNIFORMS, GL_ACTIVE_UNIFORM_MAX_LENGTH, GL_ACTIVE_ATTRIBUTES, GL_ACTIVE_ATTRIBUTE_MAX_LENGTH},
               params);
}

void __glim_GetShaderiv(GLuint shader, GLenum name, GLint* params) {
  getParameter(shader, namesShader(shader), name,
               {GL_SHADER_TYPE, GL_DELETE_STATUS, GL_COMPILE_STATUS, GL_INFO_LOG_LENGTH, GL_SHADER_SOURCE_LENGTH},
               params);
}

void __glim_GetProgramInfoLog(GLuint program, GLsizei room, GLsizei* length, GLchar* log) {
  getInfoLog(program, namesProgram(program), room, length, log);
}

void __glim_GetShaderInfoLog(GLuint shader, GLsizei room, GLsizei* length, GLchar* log) {
  getInfoLog(shader, namesShader(shader), room, length, log);
}

}  // extern "C"
