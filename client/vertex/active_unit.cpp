// GL functions that select the active texture unit.
#include <algorithm>

#include "client/context/context.h"
#include "client/context/current_context.h"
#include "client/context/state/errors.h"
#include "client/context/vertex/matrix_stacks.h"
#include "client/context/vertex/texture_enums.h"
#include "client/dispatch/gl_routines.h"

namespace {

// False: a GL error was raised.
bool isUnit(GLuint unit, int count) {
  if (unit < static_cast<GLuint>(count)) return true;
  __glSetError(GL_INVALID_ENUM);
  return false;
}

// Image units without coordinate sets have no matrix.
void selectMatrixUnit(ContextRecord* ctx, GLuint unit) {
  ctx->attribs.texture.matrixUnit = static_cast<std::int32_t>(unit);
  if (ctx->attribs.transform.matrixMode == GL_TEXTURE && unit < static_cast<GLuint>(ctx->limits.textureCoords))
    selectMatrixStack(ctx, GL_TEXTURE);
}

}  // namespace

extern "C" {

void __glim_ActiveTextureARB(GLenum target) {
  ContextRecord* const ctx = currentContext();
  const GLuint unit = textureUnitOf(target);
  if (!isUnit(unit, ctx->limits.textureImageUnits)) return;
  ctx->attribs.texture.activeUnit = static_cast<std::int32_t>(unit);
  // Validation only processes units up to the highest one that was ever selected.
  noteTextureUnit(ctx->misc.enables, static_cast<int>(unit));
  selectMatrixUnit(ctx, unit);
}

void __glim_SelectTextureSGIS(GLenum target) {
  ContextRecord* const ctx = currentContext();
  const GLuint unit = textureUnitOf(target);
  if (isUnit(unit, ctx->limits.textureImageUnits)) ctx->attribs.texture.activeUnit = static_cast<std::int32_t>(unit);
}

void __glim_SelectTextureTransformSGIS(GLenum target) {
  ContextRecord* const ctx = currentContext();
  const GLuint unit = textureUnitOf(target);
  if (isUnit(unit, ctx->limits.textureCoords)) selectMatrixUnit(ctx, unit);
}

void __glim_ClientActiveTextureARB(GLenum target) {
  ContextRecord* const ctx = currentContext();
  const GLuint unit = textureUnitOf(target);
  if (isUnit(unit, ctx->limits.textureCoords)) ctx->vertex.arrays.clientActiveTexture = static_cast<std::int32_t>(unit);
}

}  // extern "C"
