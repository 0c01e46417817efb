// glMaterial in recorded frames. Vertex programs read the material from constants whose registers depend on the state,
// so a new material is not recorded: it is emitted between two submissions of recorded data. Most calls repeat the
// current material, and are skipped.
#include <cstring>

#include "client/context/timmo/routines.h"

namespace {

bool has(const MaterialRecord& material, GLenum name, const GLfloat* values) {
  const auto same = [values](const float* color) {
    return color[0] == values[0] && color[1] == values[1] && color[2] == values[2] && color[3] == values[3];
  };
  switch (name) {
    case GL_SHININESS:
      return material.shininess == values[0];
    case GL_AMBIENT:
      return same(material.ambient);
    case GL_DIFFUSE:
      return same(material.diffuse);
    case GL_SPECULAR:
      return same(material.specular);
    case GL_EMISSION:
      return same(material.emission);
    case GL_AMBIENT_AND_DIFFUSE:
      return same(material.ambient) && same(material.diffuse);
    default:
      return false;
  }
}

// With GL_COLOR_MATERIAL, colours change the material without updating these records.
bool isUnchanged(const ContextRecord* ctx, GLenum face, GLenum name, const GLfloat* values) {
  const LightingAttribs& lighting = ctx->attribs.lighting;
  if (ctx->dirty.inBeginEnd || ctx->attribs.enables.flags[ENABLE_COLOR_MATERIAL]) return false;
  const bool front = facesOfName(face) & FACE_FRONT, back = facesOfName(face) & FACE_BACK;
  return (front || back) && (!front || has(lighting.front, name, values)) &&
         (!back || has(lighting.back, name, values));
}

}  // namespace

#define MATERIAL(name, type, unchanged)                                               \
  void __glim_TavikTCL##name##InsertTIMMO(GLenum face, GLenum property, type value) { \
    ContextRecord* ctx = currentContext();                                            \
    if (unchanged) return;                                                            \
    __TavikTCLUncompleteTIMMOBuffer(ctx, TIMMO_STAY);                                 \
    ctx->dispatch.immediateDispatch.name(face, property, value);                      \
  }                                                                                   \
  void __glim_TavikTCL##name##CompareTIMMO(GLenum face, GLenum property, type value)  \
      __attribute__((alias("__glim_TavikTCL" #name "InsertTIMMO")));

extern "C" {
MATERIAL(Materialf, GLfloat, property == GL_SHININESS && isUnchanged(ctx, face, property, &value))
MATERIAL(Materialfv, const GLfloat*, isUnchanged(ctx, face, property, value))
MATERIAL(Materiali, GLint, false)
MATERIAL(Materialiv, const GLint*, false)
}
