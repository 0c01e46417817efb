// glGetError, glGetString, glGetPointerv, glGetClipPlane, glGetPolygonStipple.
#include <utility>

#include "client/context/pixel/stipple_image.h"
#include "client/context/state/setter.h"
#include "client/dispatch/gl_routines.h"

extern "C" {

GLenum __glim_GetError() {
  ContextRecord* ctx = contextOutsideBegin();
  return ctx ? std::exchange(ctx->misc.error, 0) : GLenum(GL_NO_ERROR);
}

const GLubyte* __glim_GetString(GLenum name) {
  const ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return nullptr;
  const char* text = nullptr;
  switch (name) {
    case GL_VENDOR:
      text = ctx->misc.vendor;
      break;
    case GL_RENDERER:
      text = ctx->misc.renderer;
      break;
    case GL_VERSION:
      text = ctx->misc.version;
      break;
    case GL_EXTENSIONS:
      text = ctx->misc.extensions;
      break;
    case GL_PROGRAM_ERROR_STRING_ARB:
      text = ctx->arbPrograms.errorString ? ctx->arbPrograms.errorString : "";
      break;
    case GL_SHADING_LANGUAGE_VERSION:
      text = ctx->glsl.version;
      break;
  }
  if (!text) __glSetError(GL_INVALID_ENUM);
  return reinterpret_cast<const GLubyte*>(text);
}

// An array in a buffer object returns its offset there.
void __glim_GetPointerv(GLenum pname, void** params) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  const VertexArrayState& arrays = ctx->vertex.arrays;
  int index = 0;
  switch (pname) {
    case GL_FEEDBACK_BUFFER_POINTER:
      *params = ctx->vertex.feedback.buffer;
      return;
    case GL_SELECTION_BUFFER_POINTER:
      *params = ctx->vertex.selection.buffer;
      return;
    case GL_INDEX_ARRAY_POINTER:
      *params = const_cast<void*>(arrays.indexArray.pointer);
      return;
    case GL_VERTEX_ARRAY_POINTER:
      index = ARRAY_VERTEX + arrays.clientActiveStream;
      break;
    case GL_NORMAL_ARRAY_POINTER:
      index = ARRAY_NORMAL + arrays.clientActiveStream;
      break;
    case GL_TEXTURE_COORD_ARRAY_POINTER:
      index = ARRAY_TEX_COORD + arrays.clientActiveTexture;
      break;
    case GL_COLOR_ARRAY_POINTER:
      index = ARRAY_COLOR;
      break;
    case GL_EDGE_FLAG_ARRAY_POINTER:
      index = ARRAY_EDGE_FLAG;
      break;
    case GL_FOG_COORDINATE_ARRAY_POINTER:
      index = ARRAY_FOG_COORD;
      break;
    case GL_SECONDARY_COLOR_ARRAY_POINTER:
      index = ARRAY_SECONDARY_COLOR;
      break;
    case GL_WEIGHT_ARRAY_POINTER_ARB:
      index = ARRAY_WEIGHT;
      break;
    case GL_ELEMENT_ARRAY_POINTER_ZOX:
      index = ARRAY_ELEMENT;
      break;
    default:
      __glSetError(GL_INVALID_ENUM);
      return;
  }
  const VertexArrayDescriptor& array = arrays.arrays[index];
  *params = array.buffer ? reinterpret_cast<void*>(array.bufferOffset) : const_cast<void*>(array.address);
}

void __glim_GetClipPlane(GLenum plane, GLdouble* equation) {
  const ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  const GLenum index = plane - GL_CLIP_PLANE0;
  if (index >= GLenum(ctx->limits.clipPlanes)) {
    __glSetError(GL_INVALID_ENUM);
    return;
  }
  for (int i = 0; i < 4; ++i) equation[i] = ctx->attribs.transform.eyeClipPlanes[index][i];
}

void __glim_GetPolygonStipple(GLubyte* mask) {
  if (const ContextRecord* ctx = contextOutsideBegin())
    packStipple(ctx->pixel.pack, ctx->attribs.polygonStipple.pattern, mask);
}

}  // extern "C"
