// Points, lines, polygons and hints. Beside each size as passed lie the sizes that the rasterisers use, so that nobody
// works them out for each primitive.
#pragma once

#include "client/core/forward.h"

struct PolygonAttribs {
  GLenum cullFace;
  GLenum frontFace;
  GLenum frontMode, backMode;
  float offsetFactor, offsetUnits;
};

struct PolygonStippleAttribs {
  std::uint8_t pattern[32][4];  // as unpacked; the leftmost pixel is the top bit
};

struct LineAttribs {
  std::uint16_t stipplePattern;
  std::uint16_t stippleRepeat;  // 1 to 256
  float width;                  // as passed
  float smoothWidth;
  int aliasedWidth;
};

struct PointAttribs {
  float size;  // as passed
  float smoothSize;
  int aliasedSize;
  float sizeMin, sizeMax;  // as passed
  float fadeThreshold;
  float effectiveMin, effectiveMax;
  int aliasedMin, aliasedMax;
  float attenuation[3];  // constant, linear, quadratic
  bool attenuated;       // the three are not 1, 0, 0
  GLenum spriteOrigin;
};

struct HintAttribs {
  GLenum perspectiveCorrection;
  GLenum pointSmooth;
  GLenum lineSmooth;
  GLenum polygonSmooth;
  GLenum fog;
  GLenum unused;
  GLenum clipVolume;
  GLenum textureCompression;
  GLenum generateMipmap;
  GLenum shaderDerivative;
};

// Derived from the polygon state.
struct RasterState {
  std::uint32_t stippleWords[32];  // the pattern, bit 31 leftmost
  bool stippleHasHoles;

  // Selectors for the software triangles.
  std::uint8_t culledFace;        // 0 front, 1 back, 2 none
  std::uint8_t negativeAreaFace;  // the face, 0 front or 1 back, that a triangle of negative area shows
  std::uint8_t positiveAreaFace;
  std::uint8_t faceMode[2];  // 0 point, 1 line, 2 fill
};

extern "C" {
void __glConvertStipple(ContextRecord* ctx);  // pattern to stippleWords
int __glCalcAliasedPointSize(ContextRecord* ctx, float size);
float __glCalcSmoothPointSize(ContextRecord* ctx, float size);
}
