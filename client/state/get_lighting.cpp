// glGetLight and glGetMaterial.
#include "client/context/state/setter.h"
#include "client/dispatch/gl_routines.h"
#include "client/state/current_color.h"
#include "client/state/query_values.h"

namespace {

void getLight(GLenum name, GLenum pname, int resultType, void* params) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  const GLenum index = name - GL_LIGHT0;
  if (index >= GLenum(ctx->limits.lights)) {
    __glSetError(GL_INVALID_ENUM);
    return;
  }
  const LightRecord& light = ctx->attribs.lighting.lights[index];
  QueryAnswer answer = QueryAnswer::none();
  switch (pname) {
    case GL_AMBIENT:
      answer = QueryAnswer::color(light.ambient);
      break;
    case GL_DIFFUSE:
      answer = QueryAnswer::color(light.diffuse);
      break;
    case GL_SPECULAR:
      answer = QueryAnswer::color(light.specular);
      break;
    case GL_POSITION:
      answer = QueryAnswer::floats_(light.eyePosition, 4);
      break;
    case GL_SPOT_DIRECTION:
      answer = QueryAnswer::floats_(light.spotDirection, 3);
      break;
    case GL_SPOT_EXPONENT:
      answer = QueryAnswer::real(light.spotExponent);
      break;
    case GL_SPOT_CUTOFF:
      answer = QueryAnswer::real(light.spotCutoff);
      break;
    case GL_CONSTANT_ATTENUATION:
      answer = QueryAnswer::real(light.constantAttenuation);
      break;
    case GL_LINEAR_ATTENUATION:
      answer = QueryAnswer::real(light.linearAttenuation);
      break;
    case GL_QUADRATIC_ATTENUATION:
      answer = QueryAnswer::real(light.quadraticAttenuation);
      break;
    default:
      __glSetError(GL_INVALID_ENUM);
      return;
  }
  writeAnswer(ctx, answer, resultType, params);
}

void getMaterial(GLenum face, GLenum pname, int resultType, void* params) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  applyColorToMaterial(ctx);
  const LightingAttribs& lighting = ctx->attribs.lighting;
  const MaterialRecord& material = face == GL_BACK ? lighting.back : lighting.front;
  QueryAnswer answer = QueryAnswer::none();
  switch (face == GL_FRONT || face == GL_BACK ? pname : 0) {
    case GL_AMBIENT:
      answer = QueryAnswer::color(material.ambient);
      break;
    case GL_DIFFUSE:
      answer = QueryAnswer::color(material.diffuse);
      break;
    case GL_SPECULAR:
      answer = QueryAnswer::color(material.specular);
      break;
    case GL_EMISSION:
      answer = QueryAnswer::color(material.emission);
      break;
    case GL_SHININESS:
      answer = QueryAnswer::real(material.shininess);
      break;
    case GL_COLOR_INDEXES: {
      const float indexes[3] = {material.ambientIndex, material.diffuseIndex, material.specularIndex};
      answer = QueryAnswer::floats_(indexes, 3);
      break;
    }
    default:
      __glSetError(GL_INVALID_ENUM);
      return;
  }
  writeAnswer(ctx, answer, resultType, params);
}

}  // namespace

extern "C" {
void __glim_GetLightfv(GLenum light, GLenum pname, GLfloat* params) { getLight(light, pname, RESULT_FLOAT, params); }
void __glim_GetLightiv(GLenum light, GLenum pname, GLint* params) { getLight(light, pname, RESULT_INTEGER, params); }
void __glim_GetMaterialfv(GLenum face, GLenum pname, GLfloat* params) {
  getMaterial(face, pname, RESULT_FLOAT, params);
}
void __glim_GetMaterialiv(GLenum face, GLenum pname, GLint* params) {
  getMaterial(face, pname, RESULT_INTEGER, params);
}
}
