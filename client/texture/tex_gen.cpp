// glTexGen: generated texture coordinates.
#include <algorithm>

#include "client/context/state/setter.h"
#include "client/context/texture/texture_object.h"
#include "client/dispatch/gl_routines.h"

namespace {

struct TexGenMode {
  GLenum mode;
  std::uint32_t coordinates;  // mask of coordinates that support it
  bool needsNormal, needsEye;
};
constexpr TexGenMode texGenModes[] = {
    {GL_EYE_LINEAR, TEXTURE_GEN_ALL, false, true},
    {GL_OBJECT_LINEAR, TEXTURE_GEN_ALL, false, false},
    {GL_SPHERE_MAP, TEXTURE_GEN_S | TEXTURE_GEN_T, true, true},
    {GL_NORMAL_MAP, TEXTURE_GEN_ALL & ~TEXTURE_GEN_Q, true, false},
    {GL_REFLECTION_MAP, TEXTURE_GEN_ALL & ~TEXTURE_GEN_Q, true, true},
};

// False: unchanged, or GL error raised.
bool setMode(TextureUnitState& unit, GLenum coord, GLenum mode) {
  GLenum& present = unit.gen[coord - GL_S].mode;
  if (present == mode) return false;
  const std::uint32_t bit = TEXTURE_GEN_S << (coord - GL_S);
  const auto row = std::find_if(std::begin(texGenModes), std::end(texGenModes),
                                [&](const TexGenMode& row) { return row.mode == mode && row.coordinates & bit; });
  if (row == std::end(texGenModes)) {
    __glSetError(GL_INVALID_ENUM);
    return false;
  }
  present = mode;
  unit.genNeedsNormal = (unit.genNeedsNormal & ~bit) | (row->needsNormal ? bit : 0);
  unit.genNeedsEye = (unit.genNeedsEye & ~bit) | (row->needsEye ? bit : 0);
  return true;
}

template <class Number>
void texGen(GLenum coord, GLenum pname, const Number* params) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  const int active = ctx->attribs.texture.activeUnit;
  if (active >= ctx->limits.textureCoords) return __glSetError(GL_INVALID_OPERATION);
  if (coord < GL_S || coord > GL_Q) return __glSetError(GL_INVALID_ENUM);
  TextureUnitState& unit = ctx->attribs.texture.unit[active];
  TexGenRecord& gen = unit.gen[coord - GL_S];
  float plane[4];
  switch (pname) {
    case GL_TEXTURE_GEN_MODE:
      if (!setMode(unit, coord, static_cast<GLenum>(__glFloatToInt(static_cast<float>(params[0]))))) return;
      break;
    case GL_OBJECT_PLANE:
      std::transform(params, params + 4, gen.objectPlane, [](Number value) { return static_cast<float>(value); });
      break;
    case GL_EYE_PLANE:
      std::transform(params, params + 4, plane, [](Number value) { return static_cast<float>(value); });
      planeToEye(ctx, gen.eyePlane, plane);
      break;
    default:
      return __glSetError(GL_INVALID_ENUM);
  }
  markDirty(ctx, DIRTY_TEXGEN);
}

template <class Number>
void texGenMode(GLenum coord, GLenum pname, Number param) {
  if (!contextOutsideBegin()) return;
  if (pname != GL_TEXTURE_GEN_MODE) return __glSetError(GL_INVALID_ENUM);
  texGen(coord, pname, &param);
}

}  // namespace

extern "C" {

void __glim_TexGenfv(GLenum coord, GLenum pname, const GLfloat* params) { texGen(coord, pname, params); }
void __glim_TexGendv(GLenum coord, GLenum pname, const GLdouble* params) { texGen(coord, pname, params); }
void __glim_TexGeniv(GLenum coord, GLenum pname, const GLint* params) { texGen(coord, pname, params); }
void __glim_TexGenf(GLenum coord, GLenum pname, GLfloat param) { texGenMode(coord, pname, param); }
void __glim_TexGend(GLenum coord, GLenum pname, GLdouble param) { texGenMode(coord, pname, param); }
void __glim_TexGeni(GLenum coord, GLenum pname, GLint param) { texGenMode(coord, pname, param); }

// Called before vertices are transformed with another modelview matrix: texgen from normals needs its inverse.
void __glValidateTexGenModelView(ContextRecord* ctx) {
  const auto needsNormal = [ctx](int unit) {
    return ctx->attribs.texture.unit[unit].genNeedsNormal &&
           ctx->attribs.enables.effectiveTextureEnables[unit] & TEXTURE_ENABLE_TARGETS;
  };
  bool needed = false;
  for (int unit = 0; unit < ctx->limits.textureCoords; unit++) needed |= needsNormal(unit);
  if (!needed) return;
  for (int unit = 0; unit < ctx->limits.vertexUnits; unit++) {
    TransformRecord* modelview = ctx->vertex.transform.modelview[unit];
    if (modelview && modelview->updateInverse) return __glComputeEyeInObject(ctx, modelview);
  }
}

}  // extern "C"
