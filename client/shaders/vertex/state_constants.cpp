// The constants of vertex shaders that follow GL's state.
#include <algorithm>

#include "client/context/context.h"
#include "client/context/shaders/program_table.h"
#include "client/shaders/vertex/ffx_constants.h"
#include "client/shaders/vertex/shader_variant.h"
#include "client/shaders/vertex_programs/own_positions.h"

bool boundState(const ContextRecord* context, std::uint32_t code, std::uint32_t index, float out[16]) {
  const auto value = [out](float v) {
    *out = v;
    return true;
  };
  const auto values = [out](const auto& v) {
    std::ranges::copy(v, out);
    return true;
  };
  constexpr std::uint32_t eyePlanes = 19, objectPlanes = 23;  // of S, T, R and Q
  const AttribState& attribs = context->attribs;
  const TransformState& transform = context->vertex.transform;
  const LightRecord& light = attribs.lighting.lights[std::min<std::uint32_t>(index, lightCount - 1)];
  const PointAttribs& point = attribs.point;
  if (code - eyePlanes < 4) return values(attribs.texture.unit[index].gen[code - eyePlanes].eyePlane);
  if (code - objectPlanes < 4) return values(attribs.texture.unit[index].gen[code - objectPlanes].objectPlane);
  if (code - GL_CLIP_PLANE0 < maxClipPlanes) return values(attribs.transform.eyeClipPlanes[code - GL_CLIP_PLANE0]);
  switch (code) {
    case GL_POINT_SIZE:
      return value(point.size);
    case GL_POINT_SIZE_MIN:
      return value(point.sizeMin);
    case GL_POINT_SIZE_MAX:
      return value(point.sizeMax);
    case GL_POINT_FADE_THRESHOLD_SIZE:
      return value(point.fadeThreshold);
    case GL_POINT_DISTANCE_ATTENUATION:
      out[3] = 1;
      return values(point.attenuation);
    case GL_LIGHT_MODEL_AMBIENT:
      return values(attribs.lighting.modelAmbient);
    case GL_FOG_DENSITY:
      return value(attribs.fog.density);
    case GL_FOG_START:
      return value(attribs.fog.start);
    case GL_FOG_END:
      return value(attribs.fog.end);
    case GL_FOG_COLOR:
      return values(attribs.fog.color);
    case GL_MODELVIEW_MATRIX:
      return values(transform.modelview[0]->matrix.m);
    case GL_PROJECTION_MATRIX:
      return values(transform.projection->matrix.m);
    case GL_MVP_MATRIX_EXT:
      return values(modelviewProjection(context).m);
    case GL_TEXTURE_MATRIX:
      return values(transform.texture[index]->matrix.m);
    case GL_AMBIENT:
      return values(light.ambient);
    case GL_DIFFUSE:
      return values(light.diffuse);
    case GL_SPECULAR:
      return values(light.specular);
    case GL_POSITION:
      return values(light.eyePosition);
    case GL_SPOT_DIRECTION:
      return values(light.spotDirection);
    case GL_SPOT_EXPONENT:
      return value(light.spotExponent);
    case GL_SPOT_CUTOFF:
      return value(light.spotCutoff);
    case GL_CONSTANT_ATTENUATION:
      return value(light.constantAttenuation);
    case GL_LINEAR_ATTENUATION:
      return value(light.linearAttenuation);
    case GL_QUADRATIC_ATTENUATION:
      return value(light.quadraticAttenuation);
    default:
      return false;
  }
}

void loadConstant(ContextRecord* context, const ChangingConstants& of, const ShaderConstant& constant,
                  std::span<PvsVector> constants) {
  float state[16];
  const float* value = constant.value;
  if (!value) {
    const bool found = of.fromArbProgram ? __glVertexShaderLookupStateBinding(context, constant.state, state)
                                         : boundState(context, constant.state, constant.index, state);
    if (!found) return;
    value = state;
  }
  if (constant.components < 16) {
    if (constant.slot[0] < constants.size()) std::copy_n(value, constant.components, constants[constant.slot[0]].v);
    return;
  }
  for (int row = 0; row < 4; ++row)
    for (int column = 0; column < 4 && constant.slot[row] < constants.size(); ++column)
      constants[constant.slot[row]].v[column] = value[4 * column + row];
}

void loadChangingConstants(ContextRecord* context, const ChangingConstants& of, std::span<PvsVector> constants) {
  PvsVector ignored;
  const auto slot = [&](std::uint32_t number) -> PvsVector& {
    return number < constants.size() ? constants[number] : ignored;
  };
  for (const ShaderConstant& constant : of.changingConstants) loadConstant(context, of, constant, constants);
  if (of.fogConstant >= 0) fogFactors(context->attribs.fog, slot(static_cast<std::uint32_t>(of.fogConstant)).v);
  for (std::uint32_t unit = 0; unit < std::size(of.rectangleScaleConstant); ++unit) {
    const std::int32_t number = of.rectangleScaleConstant[unit];
    if (number >= 0) textureScale(context, unit, slot(static_cast<std::uint32_t>(number)).v);
  }
}
