// The attributes that the next vertex takes, and the raster position.
#pragma once

#include "client/vertex/software_vertex.h"

constexpr int maxVertexStreams = 2;
constexpr int maxTextureCoords = 8;
constexpr int maxGenericAttribs = 32;

// One block: array draws put all of it aside and back.
struct CurrentAttributes {
  float color[4];
  std::uint32_t* lastColorPacket;  // where the chip's path wrote the last one into the command buffer; null: nowhere
  std::uint32_t* lastNormalPacket;
  float streamNormal[maxVertexStreams][4];  // the first one is the normal; no normal call writes a fourth word
  std::uint32_t* lastTexCoordPacket[16];
  float texCoord[maxTextureCoords][4];

  SoftwareVertex rasterPosition;
  bool rasterPositionValid;

  std::uint32_t edgeFlag;  // VERTEX_EDGE or 0
  float secondaryColor[4];
  float colorIndex;
  float appliedColor[4];  // from color, by applyColor
  float appliedSecondaryColor[4];
  float streamPosition[maxVertexStreams][4];
  float fogCoord;
  float weight[4];
  float genericAttrib[maxGenericAttribs][4];
};

extern "C" {
void __glClampColorf(ContextRecord* ctx, float out[4], const float in[4]);
void __glScaleColori(ContextRecord* ctx, float out[4], const GLint in[4]);
void __glClampAndScaleColori(ContextRecord* ctx, float out[4], const GLint in[4]);
void __glUnScaleColori(ContextRecord* ctx, GLint out[4], const float in[4]);
void __glClampAndScaleColor(ContextRecord* ctx);
void __glClampAndScaleSecondary(ContextRecord* ctx);
void __glGenericPickColorMaterialProcs(ContextRecord* ctx);
}
