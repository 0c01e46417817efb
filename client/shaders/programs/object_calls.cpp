// GL functions for GLSL shader and program objects.
#include <algorithm>
#include <cstring>

#include "client/context/state/setter.h"
#include "client/context/state/shared_objects.h"
#include "client/dispatch/gl_routines.h"
#include "client/shaders/programs/objects.h"

void copyText(std::string_view text, GLsizei room, GLsizei* length, GLcharARB* out) {
  const std::size_t count = room > 0 ? std::min(text.size(), static_cast<std::size_t>(room - 1)) : 0;
  if (room > 0 && out) {
    std::copy_n(text.data(), count, out);
    out[count] = 0;
  }
  if (length) *length = static_cast<GLsizei>(count);
}

namespace {

GLint lengthOf(const std::string& text) { return static_cast<GLint>(text.size()) + 1; }

template <class List, class Length>
GLint longestName(const List& list, Length length) {
  std::size_t longest = 0;
  for (const auto& entry : list) longest = std::max(longest, length(entry));
  return longest ? static_cast<GLint>(longest) + 1 : 0;
}

// False: the object has no such parameter.
bool shaderParameter(const GLSLShaderObject& shader, GLenum name, GLint& value) {
  switch (name) {
    case GL_OBJECT_TYPE_ARB:
      return value = GL_SHADER_OBJECT_ARB, true;
    case GL_OBJECT_SUBTYPE_ARB:
      return value = shader.language == SH_VERTEX ? GL_VERTEX_SHADER_ARB : GL_FRAGMENT_SHADER_ARB, true;
    case GL_OBJECT_DELETE_STATUS_ARB:
      return value = shader.deletePending, true;
    case GL_OBJECT_COMPILE_STATUS_ARB:
      return value = shader.compiled, true;
    case GL_OBJECT_INFO_LOG_LENGTH_ARB:
      return value = lengthOf(shader.infoLog), true;
    case GL_OBJECT_SHADER_SOURCE_LENGTH_ARB:
      return value = shader.hasSource ? lengthOf(shader.source) : 0, true;
    default:
      return false;
  }
}

bool programParameter(const GLSLProgramObject& program, GLenum name, GLint& value) {
  const GLSLLinkInterface& link = linkedInterface(program);
  const auto nameLength = [](const auto& entry) { return std::strlen(entry.name); };
  switch (name) {
    case GL_OBJECT_TYPE_ARB:
      return value = GL_PROGRAM_OBJECT_ARB, true;
    case GL_OBJECT_DELETE_STATUS_ARB:
      return value = program.deletePending, true;
    case GL_OBJECT_LINK_STATUS_ARB:
      return value = program.linked, true;
    case GL_OBJECT_VALIDATE_STATUS_ARB:
      return value = program.valid, true;
    case GL_OBJECT_INFO_LOG_LENGTH_ARB:
      return value = lengthOf(program.infoLog), true;
    case GL_OBJECT_ATTACHED_OBJECTS_ARB:
      return value = static_cast<GLint>(program.shaders[0].size() + program.shaders[1].size()), true;
    case GL_OBJECT_ACTIVE_UNIFORMS_ARB:
      return value = static_cast<GLint>(link.uniforms.size() + link.samplers.size()), true;
    case GL_OBJECT_ACTIVE_UNIFORM_MAX_LENGTH_ARB:
      return value = std::max(longestName(link.uniforms, nameLength), longestName(link.samplers, nameLength)), true;
    case GL_OBJECT_ACTIVE_ATTRIBUTES_ARB:
      return value = static_cast<GLint>(link.attributes.size()), true;
    case GL_OBJECT_ACTIVE_ATTRIBUTE_MAX_LENGTH_ARB:
      return value = longestName(link.attributes, nameLength), true;
    default:
      return false;
  }
}

// Concatenates the strings. Those without a length, or with a negative one, are null-terminated.
void __glslShaderSource(GLSLShaderObject* shader, GLsizei count, const GLcharARB** strings, const GLint* lengths) {
  shader->source.clear();
  for (GLsizei i = 0; i < count; ++i) {
    if (lengths && lengths[i] >= 0)
      shader->source.append(strings[i], static_cast<std::size_t>(lengths[i]));
    else
      shader->source.append(strings[i]);
  }
  shader->hasSource = true;
}

// False: raises a GL error.
bool objectParameter(GLhandleARB handle, GLenum name, GLint& value) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx) return false;
  const SharedObjects shared(ctx);
  const GLSLShaderObject* const shader = findShader(ctx, handle);
  const GLSLProgramObject* const program = findProgram(ctx, handle);
  if (!shader && !program) return __glSetError(GL_INVALID_VALUE), false;
  if (shader ? shaderParameter(*shader, name, value) : programParameter(*program, name, value)) return true;
  return __glSetError(GL_INVALID_ENUM), false;
}

}  // namespace

extern "C" {

GLhandleARB __glim_CreateShaderObjectARB(GLenum type) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx) return 0;
  if (type == GL_VERTEX_SHADER_ARB) return __glslCreateShaderObject(ctx, SH_VERTEX);
  if (type == GL_FRAGMENT_SHADER_ARB) return __glslCreateShaderObject(ctx, SH_FRAGMENT);
  __glSetError(GL_INVALID_ENUM);
  return 0;
}

GLhandleARB __glim_CreateProgramObjectARB() {
  ContextRecord* const ctx = contextOutsideBegin();
  return ctx ? __glslCreateProgramObject(ctx) : 0;
}

void __glim_DeleteObjectARB(GLhandleARB handle) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (ctx && handle && !__glslDeleteObject(ctx, handle)) __glSetError(GL_INVALID_VALUE);
}

void __glim_AttachObjectARB(GLhandleARB container, GLhandleARB object) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx) return;
  const SharedObjects shared(ctx);
  GLSLProgramObject* const program = programOf(ctx, container);
  GLSLShaderObject* const shader = program ? shaderOf(ctx, object) : nullptr;
  if (shader) __glslAttachShaderObject(ctx, program, shader);
}

void __glim_DetachObjectARB(GLhandleARB container, GLhandleARB object) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx) return;
  const SharedObjects shared(ctx);
  GLSLProgramObject* const program = programOf(ctx, container);
  GLSLShaderObject* const shader = program ? shaderOf(ctx, object) : nullptr;
  if (shader) __glslDetachShaderObject(ctx, program, shader);
}

void __glim_GetAttachedObjectsARB(GLhandleARB handle, GLsizei room, GLsizei* count, GLhandleARB* objects) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx) return;
  const SharedObjects shared(ctx);
  GLsizei written = 0;
  if (const GLSLProgramObject* const program = programOf(ctx, handle))
    for (const auto& shaders : program->shaders)
      for (const GLSLShaderObject* shader : shaders)
        if (written < room) objects[written++] = shader->handle;
  if (count) *count = written;
}

GLhandleARB __glim_GetHandleARB(GLenum name) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx) return 0;
  if (name == GL_PROGRAM_OBJECT_ARB) return ctx->glsl.currentProgram ? ctx->glsl.currentHandle : 0;
  __glSetError(GL_INVALID_ENUM);
  return 0;
}

void __glim_GetInfoLogARB(GLhandleARB handle, GLsizei room, GLsizei* length, GLcharARB* log) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx) return;
  const SharedObjects shared(ctx);
  if (room <= 0) return copyText({}, room, length, log);
  const GLSLShaderObject* const shader = findShader(ctx, handle);
  const GLSLProgramObject* const program = findProgram(ctx, handle);
  if (!shader && !program) return __glSetError(GL_INVALID_VALUE);
  copyText(shader ? shader->infoLog : program->infoLog, room, length, log);
}

void __glim_GetObjectParameterivARB(GLhandleARB handle, GLenum name, GLint* params) {
  GLint value;
  if (objectParameter(handle, name, value)) *params = value;
}
void __glim_GetObjectParameterfvARB(GLhandleARB handle, GLenum name, GLfloat* params) {
  GLint value;
  if (objectParameter(handle, name, value)) *params = static_cast<GLfloat>(value);
}

void __glim_ShaderSourceARB(GLhandleARB handle, GLsizei count, const GLcharARB** strings, const GLint* lengths) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx) return;
  const SharedObjects shared(ctx);
  GLSLShaderObject* const shader = shaderOf(ctx, handle);
  if (!shader) return;
  if (count < 0) return __glSetError(GL_INVALID_VALUE);
  __glslShaderSource(shader, count, strings, lengths);
}

void __glim_GetShaderSourceARB(GLhandleARB handle, GLsizei room, GLsizei* length, GLcharARB* source) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx) return;
  const SharedObjects shared(ctx);
  const GLSLShaderObject* const shader = shaderOf(ctx, handle);
  if (shader)
    copyText(shader->source, room, length, source);
  else if (length)
    *length = 0;
}

void __glim_CompileShaderARB(GLhandleARB handle) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx) return;
  const SharedObjects shared(ctx);
  GLSLShaderObject* const shader = shaderOf(ctx, handle);
  if (!shader || !shader->hasSource) return;
  (shader->language == SH_VERTEX ? ctx->chip.glsl.compileVertexShader : ctx->chip.glsl.compileFragmentShader)(ctx,
                                                                                                              shader);
}

void __glim_LinkProgramARB(GLhandleARB handle) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx) return;
  const SharedObjects shared(ctx);
  GLSLProgramObject* const program = programOf(ctx, handle);
  if (!program) return;
  __glslLinkProgram(ctx, program);
  if (program->linked && program == ctx->glsl.currentProgram) __glslSetProgramObjectCurrent(ctx, program);
}

void __glim_UseProgramObjectARB(GLhandleARB handle) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx) return;
  const SharedObjects shared(ctx);
  if (!handle) return __glslSetFixedFunctionCurrent(ctx);
  if (GLSLProgramObject* const program = programOf(ctx, handle)) __glslSetProgramObjectCurrent(ctx, program);
}

void __glim_ValidateProgramARB(GLhandleARB handle) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx) return;
  const SharedObjects shared(ctx);
  if (GLSLProgramObject* const program = programOf(ctx, handle)) ctx->chip.glsl.validateProgram(ctx, program);
}

}  // extern "C"
