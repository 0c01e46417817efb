// Lights, materials, the light model and fog.
#pragma once

#include "client/core/forward.h"

constexpr int lightCount = 8;

struct LightRecord {
  float ambient[4];
  float diffuse[4];
  float specular[4];
  float position[4];       // as passed
  float eyePosition[4];    // under the modelview matrix of that moment
  float spotDirection[4];  // the same
  float spotCutoff;
  float constantAttenuation;
  float linearAttenuation;
  float quadraticAttenuation;
  float spotExponent;
};

struct MaterialRecord {
  float ambient[4];
  float diffuse[4];
  float specular[4];
  float emission[4];
  float shininess;
  float spare[3];
  float ambientIndex;  // glMaterial takes these as ambient, diffuse, specular
  float specularIndex;
  float diffuseIndex;
};

enum : int {  // which components a material setter changed
  MATERIAL_CHANGED_AMBIENT = 1,
  MATERIAL_CHANGED_DIFFUSE = 2,
  MATERIAL_CHANGED_SPECULAR = 4,
  MATERIAL_CHANGED_EMISSION = 8,
  MATERIAL_CHANGED_SHININESS = 16,
  MATERIAL_CHANGED_INDEXES = 32,
};

struct LightingAttribs {
  GLenum colorMaterialFace, colorMaterialMode;
  GLenum shadeModel;
  float modelAmbient[4];
  bool localViewer, twoSide, separateSpecular;
  MaterialRecord front, back;
  LightRecord lights[lightCount];
};

struct FogAttribs {
  GLenum mode;
  float color[4];
  float density, start, end;
  float linearScale;  // 1 / (end - start)
  float index;
  std::uint8_t colorBytes[3];
  std::uint8_t indexByte;
  GLenum coordinateSource;
  bool coordinatesUsed;  // set with the first GL_FOG_COORDINATE and never cleared
};

extern "C" {
void __glTransformLightDirection(ContextRecord* ctx, LightRecord* light);
GLenum __glErrorCheckMaterial(GLenum face, GLenum pname, float first);  // 0, or the error
}
