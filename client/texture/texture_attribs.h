// Texture state that glPushAttrib saves.
#pragma once

#include "client/state/enables.h"

constexpr int textureTargetCount = 10;

// Places of the texture targets in every table that has one entry for each.
enum TextureTargetIndex : int {
  TEXTURE_1D = 0,
  TEXTURE_2D = 1,
  PROXY_TEXTURE_1D = 2,
  PROXY_TEXTURE_2D = 3,
  TEXTURE_3D = 4,
  PROXY_TEXTURE_3D = 5,
  TEXTURE_CUBE_MAP = 6,
  PROXY_TEXTURE_CUBE_MAP = 7,
  TEXTURE_RECTANGLE = 8,
  PROXY_TEXTURE_RECTANGLE = 9,
  TEXTURE_ENVIRONMENT = 10,  // where a table of changes has one more entry
};

struct TexGenRecord {
  GLenum mode;
  float objectPlane[4];
  float eyePlane[4];
};

struct TexParameters {
  GLenum wrapS, wrapT, wrapR;
  GLenum minFilter, magFilter;
  std::uint32_t borderColorPacked;
  std::int32_t anisotropyLog2;
  float anisotropy;
  float borderColor[4];
  std::int32_t baseLevel, maxLevel;
  std::int32_t clampedBaseLevel, clampedMaxLevel;
  float minLod, maxLod, lodBias;
  bool generateMipmap, everGeneratedMipmap;
  GLenum compareMode, compareFunc;
  float compareFailValue;
  GLenum depthMode;
};

struct TexEnvRecord {
  GLenum mode;
  GLenum combineRGB, combineAlpha;
  GLenum sourceRGB[3], sourceAlpha[3];
  GLenum operandRGB[3], operandAlpha[3];
  float rgbScale, alphaScale;
  GLenum routeRGB, routeAlpha;
  GLenum bumpTarget;
  float lodBias;
  std::uint32_t spare[2];
  bool coordReplace;
  bool colorSet;
  std::uint32_t colorPacked;
  float color[4];
};

struct TextureUnitState {
  TexGenRecord gen[4];           // S, T, R, Q
  std::uint32_t genNeedsNormal;  // the coordinates, as TEXTURE_GEN_ bits, whose mode reads the eye-space normal
  std::uint32_t genNeedsEye;     // and the eye-space position
  struct {
    TexParameters parameters;
    std::uint32_t name;
  } targets[textureTargetCount];  // in a pushed entry: of the objects that were bound
  TexEnvRecord env;
  float bumpMatrix[4];
  std::uint8_t key[8];  // the environment as the chip's pixel shaders are looked up by it
};

struct TextureAttribs {
  std::int32_t activeUnit;
  std::int32_t matrixUnit;  // whose texture matrix GL_TEXTURE selects
  TextureUnitState unit[textureUnitSlots];
};
