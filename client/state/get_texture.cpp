// glGetTexEnv, glGetTexGen, glGetTexParameter. Their integer forms truncate, unlike all other queries.
#include "client/context/state/setter.h"
#include "client/dispatch/gl_routines.h"
#include "client/entry/memory/managed_surface.h"
#include "client/state/query_values.h"

namespace {

using Answer = QueryAnswer;

// Null: the active unit has no texture state of this kind, and the GL error is set.
ContextRecord* contextWithUnit(int Limits::*unitCount) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return nullptr;
  if (ctx->attribs.texture.activeUnit < ctx->limits.*unitCount) return ctx;
  __glSetError(GL_INVALID_OPERATION);
  return nullptr;
}

TextureUnitState& activeUnit(ContextRecord* ctx) { return ctx->attribs.texture.unit[ctx->attribs.texture.activeUnit]; }

void write(ContextRecord* ctx, Answer answer, int resultType, void* params) {
  if (resultType == RESULT_INTEGER && answer.valueClass == VALUE_FLOAT) {
    answer.valueClass = VALUE_INTEGER;
    for (int i = 0; i < answer.count; ++i) answer.integers[i] = __glFloatToInt(answer.floats[i]);
  }
  writeAnswer(ctx, answer, resultType, params);
}

Answer texEnv(const TexEnvRecord& env, GLenum pname) {
  const auto among = [pname](GLenum first, const GLenum(&values)[3]) { return Answer::integer(values[pname - first]); };
  switch (pname) {
    case GL_TEXTURE_ENV_MODE:
      return Answer::integer(env.mode);
    case GL_TEXTURE_ENV_COLOR:
      return Answer::color(env.color);
    case GL_ALPHA_SCALE:
      return Answer::real(env.alphaScale);
    case GL_RGB_SCALE:
      return Answer::real(env.rgbScale);
    case GL_COMBINE_RGB:
      return Answer::integer(env.combineRGB);
    case GL_COMBINE_ALPHA:
      return Answer::integer(env.combineAlpha);
    case GL_SOURCE0_RGB:
    case GL_SOURCE1_RGB:
    case GL_SOURCE2_RGB:
      return among(GL_SOURCE0_RGB, env.sourceRGB);
    case GL_SOURCE0_ALPHA:
    case GL_SOURCE1_ALPHA:
    case GL_SOURCE2_ALPHA:
      return among(GL_SOURCE0_ALPHA, env.sourceAlpha);
    case GL_OPERAND0_RGB:
    case GL_OPERAND1_RGB:
    case GL_OPERAND2_RGB:
      return among(GL_OPERAND0_RGB, env.operandRGB);
    case GL_OPERAND0_ALPHA:
    case GL_OPERAND1_ALPHA:
    case GL_OPERAND2_ALPHA:
      return among(GL_OPERAND0_ALPHA, env.operandAlpha);
    case GL_OUTPUT_RGB_ZOX:
      return Answer::integer(env.routeRGB);
    case GL_OUTPUT_ALPHA_ZOX:
      return Answer::integer(env.routeAlpha);
    case GL_BUMP_TARGET_ZOX:
      return Answer::integer(env.bumpTarget);
    default:
      return Answer::none();
  }
}

void getTexEnv(GLenum target, GLenum pname, int resultType, void* params) {
  ContextRecord* ctx = contextWithUnit(&Limits::textureImageUnits);
  if (!ctx) return;
  const TexEnvRecord& env = activeUnit(ctx).env;
  Answer answer = Answer::none();
  if (target == GL_TEXTURE_FILTER_CONTROL && pname == GL_TEXTURE_LOD_BIAS)
    answer = Answer::real(env.lodBias);
  else if (target == GL_POINT_SPRITE && pname == GL_COORD_REPLACE)
    answer = Answer::boolean(ctx->attribs.point.replacesCoordinates(ctx->attribs.texture.activeUnit));
  else if (target == GL_TEXTURE_ENV)
    answer = texEnv(env, pname);
  if (answer.count)
    write(ctx, answer, resultType, params);
  else
    __glSetError(GL_INVALID_ENUM);
}

void getTexGen(GLenum coord, GLenum pname, int resultType, void* params) {
  ContextRecord* ctx = contextWithUnit(&Limits::textureCoords);
  if (!ctx) return;
  const bool known = coord >= GL_S && coord <= GL_Q;
  const TexGenRecord& gen = activeUnit(ctx).gen[known ? coord - GL_S : 0];
  if (known && pname == GL_TEXTURE_GEN_MODE)
    writeAnswer(ctx, Answer::integer(gen.mode), resultType, params);
  else if (known && (pname == GL_OBJECT_PLANE || pname == GL_EYE_PLANE))
    writeAnswer(ctx, Answer::floats_(pname == GL_EYE_PLANE ? gen.eyePlane : gen.objectPlane, 4), resultType, params);
  else
    __glSetError(GL_INVALID_ENUM);
}

Answer texParameter(const TextureObject& texture, GLenum pname) {
  const TexParameters& p = texture.parameters;
  switch (pname) {
    case GL_TEXTURE_BORDER_COLOR:
      return Answer::color(p.borderColor);
    case GL_TEXTURE_MAG_FILTER:
      return Answer::integer(p.magFilter);
    case GL_TEXTURE_MIN_FILTER:
      return Answer::integer(p.minFilter);
    case GL_TEXTURE_WRAP_S:
      return Answer::integer(p.wrapS);
    case GL_TEXTURE_WRAP_T:
      return Answer::integer(p.wrapT);
    case GL_TEXTURE_WRAP_R:
      return Answer::integer(p.wrapR);
    case GL_TEXTURE_PRIORITY:
      return Answer::normalized(&texture.priority, 1);
    case GL_TEXTURE_RESIDENT:
      return Answer::boolean(texture.surface && texture.surface->residency != TEXTURE_NOT_RESIDENT);
    case GL_TEXTURE_COMPARE_FAIL_VALUE_ARB:
      return Answer::real(p.compareFailValue);
    case GL_TEXTURE_MIN_LOD:
      return Answer::real(p.minLod);
    case GL_TEXTURE_MAX_LOD:
      return Answer::real(p.maxLod);
    case GL_TEXTURE_BASE_LEVEL:
      return Answer::integer(p.baseLevel);
    case GL_TEXTURE_MAX_LEVEL:
      return Answer::integer(p.maxLevel);
    case GL_GENERATE_MIPMAP:
      return Answer::boolean(p.generateMipmap);
    case GL_TEXTURE_MAX_ANISOTROPY_EXT:
      return Answer::real(p.anisotropy);
    case GL_TEXTURE_LOD_BIAS:
      return Answer::real(p.lodBias);
    case GL_DEPTH_TEXTURE_MODE:
      return Answer::integer(p.depthMode);
    case GL_TEXTURE_COMPARE_MODE:
      return Answer::integer(p.compareMode);
    case GL_TEXTURE_COMPARE_FUNC:
      return Answer::integer(p.compareFunc);
    default:
      return Answer::none();
  }
}

void getTexParameter(GLenum target, GLenum pname, int resultType, void* params) {
  ContextRecord* ctx = contextWithUnit(&Limits::textureImageUnits);
  if (!ctx) return;
  const TextureObject* texture = __glLookUpTexture(ctx, target);
  const Answer answer = texture ? texParameter(*texture, pname) : Answer::none();
  if (answer.count)
    write(ctx, answer, resultType, params);
  else
    __glSetError(GL_INVALID_ENUM);
}

}  // namespace

extern "C" {
void __glim_GetTexEnvfv(GLenum target, GLenum pname, GLfloat* params) {
  getTexEnv(target, pname, RESULT_FLOAT, params);
}
void __glim_GetTexEnviv(GLenum target, GLenum pname, GLint* params) {
  getTexEnv(target, pname, RESULT_INTEGER, params);
}
void __glim_GetTexGenfv(GLenum coord, GLenum pname, GLfloat* params) { getTexGen(coord, pname, RESULT_FLOAT, params); }
void __glim_GetTexGendv(GLenum coord, GLenum pname, GLdouble* params) {
  getTexGen(coord, pname, RESULT_DOUBLE, params);
}
void __glim_GetTexGeniv(GLenum coord, GLenum pname, GLint* params) { getTexGen(coord, pname, RESULT_INTEGER, params); }
void __glim_GetTexParameterfv(GLenum target, GLenum pname, GLfloat* params) {
  getTexParameter(target, pname, RESULT_FLOAT, params);
}
void __glim_GetTexParameteriv(GLenum target, GLenum pname, GLint* params) {
  getTexParameter(target, pname, RESULT_INTEGER, params);
}
}
