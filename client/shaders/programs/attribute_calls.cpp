// Generic attributes of programs.
#include <algorithm>
#include <cstring>

#include "client/dispatch/gl_routines.h"
#include "client/shaders/programs/objects.h"
#include "client/state/setter.h"
#include "client/state/shared_objects.h"

extern "C" {

// Holds from the next link on.
void __glim_BindAttribLocationARB(GLhandleARB handle, GLuint slot, const GLcharARB* name) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx) return;
  if (slot >= static_cast<GLuint>(ctx->limits.vertexAttribs)) return __glSetError(GL_INVALID_VALUE);
  const SharedObjects shared(ctx);
  GLSLProgramObject* const program = programOf(ctx, handle);
  if (!program) return;
  if (std::strncmp(name, "gl_", 3) == 0) return __glSetError(GL_INVALID_OPERATION);
  const auto known = std::ranges::find(program->bindings, name, &AttributeBinding::name);
  if (known == program->bindings.end())
    program->bindings.push_back({name, static_cast<int>(slot)});
  else
    known->slot = static_cast<int>(slot);
}

GLint __glim_GetAttribLocationARB(GLhandleARB handle, const GLcharARB* name) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx) return -1;
  const SharedObjects shared(ctx);
  const GLSLProgramObject* const program = programOf(ctx, handle);
  if (!program) return -1;
  if (!program->linked) return __glSetError(GL_INVALID_OPERATION), -1;
  const int input = std::strncmp(name, "gl_", 3) == 0 ? -1 : program->link.inputOf(name);
  if (input < 0) return -1;
  const auto slot = std::ranges::find(program->link.slotInput, input);
  return slot == program->link.slotInput.end() ? -1 : static_cast<GLint>(slot - program->link.slotInput.begin());
}

void __glim_GetActiveAttribARB(GLhandleARB handle, GLuint index, GLsizei room, GLsizei* length, GLint* size,
                               GLenum* type, GLcharARB* name) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx) return;
  const SharedObjects shared(ctx);
  const GLSLProgramObject* const program = programOf(ctx, handle);
  if (!program) return;
  if (index >= program->link.attributes.size()) return __glSetError(GL_INVALID_VALUE);
  const ShAttributeInfo& attribute = program->link.attributes[index];
  const std::size_t count = room > 0 ? std::min(std::strlen(attribute.name), static_cast<std::size_t>(room - 1)) : 0;
  if (room > 0) *std::copy_n(attribute.name, count, name) = 0;
  if (length) *length = static_cast<GLsizei>(count);
  *size = 1;
  *type = static_cast<GLenum>(attribute.type);
}

}  // extern "C"
