// The procedures that the pickers choose at validation. Each slot has its own type and starts as a no-op of that type;
// a slot that callers test for null says so.
#pragma once

#include "client/core/forward.h"
#include "client/core/nop.h"

using ContextProc = void (*)(ContextRecord* ctx);
using StageProc = std::uint8_t (*)(ContextRecord* ctx);  // nonzero: fragments died, look at the mask words
using VertexProc = void (*)(ContextRecord* ctx, SoftwareVertex* vertex);
using LineProc = void (*)(ContextRecord* ctx, SoftwareVertex* a, SoftwareVertex* b);
using FaceProc = void (*)(ContextRecord* ctx, SoftwareVertex* a, SoftwareVertex* b, SoftwareVertex* c);
using TriangleProc = void (*)(ContextRecord* ctx, SoftwareVertex* a, SoftwareVertex* b, SoftwareVertex* c,
                              std::uint8_t parity);
using InterpolateProc = void (*)(ContextRecord* ctx, SoftwareVertex* vertex, SoftwareVertex* outside,
                                 SoftwareVertex* inside, float t);
using StoreProc = void (*)(ContextRecord* ctx, FragmentRecord* fragment);
using MatrixProc = void (*)(ContextRecord* ctx, Matrix* matrix);
using RhoProc = float (*)(ContextRecord* ctx, int unit, float s, float t, float r, float q);
using TextureFragmentProc = void (*)(ContextRecord* ctx, ColorBufferRecord* buffer, float color[4], float s, float t,
                                     float r, float rho);
using TextureEnvProc = void (*)(ContextRecord* ctx, ColorBufferRecord* buffer, float color[4], const float texel[4]);
using ColorMaterialProc = void (*)(ContextRecord* ctx, MaterialRecord* material, MaterialDerivedRecord* derived);
// For `count` colours that lie side by side.
using BlendFactorProc = void (*)(ContextRecord* ctx, ColorBufferRecord* buffer, const float (*value)[4],
                                 const float (*source)[4], const float (*destination)[4], float (*term)[4], int count);
using BlendEquationProc = void (*)(ContextRecord* ctx, const float (*source)[4], const float (*destination)[4],
                                   float (*result)[4], int count);
constexpr int blendedAtOnce = 32;
// count indices from source, each less base, packed for the chip.
using CopyIndicesProc = void* (*)(void* destination, const void* source, std::uint32_t base, std::uint32_t count);

// What software rasterisation has to do, one bit each. The word of texture unit 0 holds them too.
enum RasterBit : std::uint32_t {
  RASTER_RGBA = 0x1,
  RASTER_SMOOTH = 0x2,
  RASTER_DEPTH_TEST = 0x4,
  RASTER_TEXTURED = 0x8,  // in each unit's word
  RASTER_FOG = 0x10,
  RASTER_POLYGON_STIPPLE = 0x20,
  RASTER_STENCIL_TEST = 0x40,
  RASTER_DITHER = 0x80,
  RASTER_LOGIC_OP = 0x100,
  RASTER_BLEND = 0x200,
  RASTER_ALPHA_TEST = 0x400,
  RASTER_TWO_SIDE = 0x800,
  RASTER_COLOR_MASK = 0x1000,
  RASTER_DEPTH = 0x2000,
  RASTER_LINE_STIPPLE = 0x4000,
  RASTER_CULL = 0x8000,
  RASTER_SMOOTH_SHADING = 0x10000,
  RASTER_POLYGON_OFFSET = 0x80000,
  RASTER_SHARED_BUFFERS = 0x100000,  // pixels may belong to other windows: each is tested
  RASTER_MIPMAPPED = 0x200000,       // in each unit's word
  RASTER_READS_COLOR = 0x400000,
  RASTER_COLOR_SUM = 0x800000,
};

struct RasterFlags {
  std::uint32_t unit[16];
  bool operator[](RasterBit bit) const { return unit[0] & bit; }
};

constexpr int spanStageCount = 15;
constexpr int lineStageCount = 16;

// Stage i and its twin for spans in which fragments have died already.
struct SpanStageList {
  StageProc stages[spanStageCount];
  StageProc stippledStages[spanStageCount];
  int stageCount;
  StageProc runSpan = nop;
};

struct LineStageList {
  StageProc stages[lineStageCount];
  StageProc stippledStages[lineStageCount];
  int repeatStart;  // the stages from here on run for each copy of a wide line
  int stageCount;
  StageProc run = nop;
  StageProc next = nop, stippledNext = nop;
};

// What a vertex must carry, as SoftwareVertex flag bits.
struct VertexNeeds {
  std::uint32_t vertex;    // the stages of a batch compute this
  std::uint32_t raster;    // whatever is drawn has this
  std::uint32_t material;  // a change of material invalidates this
  std::uint32_t face[2];   // the colour that the front and the back face take with two-sided lighting
};

struct ContextProcTable {
  // Buffers
  ColorBufferRecord* drawBufferRecord[4];  // of each active draw buffer; null where unused
  bool firstStandsIn;                      // GL_NONE stands before other buffers: record 0 only has their format
  DrawBuf* drawSurface[4];                 // of each colour target that the chip writes
  int drawSurfaceCount;
  ColorBufferRecord* readBufferRecord;
  bool drawsCopies;  // the first output goes into several buffers

  // Work that the GL calls hand on
  ContextProc flush = nop;
  ContextProc finish = nop;
  ContextProc syncGPU = nop;   // before the processor touches what the chip may be drawing
  ContextProc validate = nop;  // __glZOXValidate, but for contexts of tests
  void (*errorHook)(ContextRecord* ctx, GLenum error) = nullptr;  // may be null
  void (*evalCoord1)(ContextRecord* ctx, float u) = nop;
  void (*evalCoord2)(ContextRecord* ctx, float u, float v) = nop;
  void (*rect)(ContextRecord* ctx, float x1, float y1, float x2, float y2) = nop;

  // Pickers
  ContextProc pickColorMaterialProcs = nop;
  ContextProc pickPointProcs = nop;
  ContextProc pickLineProcs = nop;
  ContextProc pickTriangleProcs = nop;
  ContextProc pickRenderBitmapProcs = nop;
  ContextProc pickPixelProcs = nop;
  ContextProc pickBufferProcs = nop;
  ContextProc pickStoreProcs = nop;
  ContextProc pickSpanProcs = nop;
  ContextProc pickVertexProcs = nop;
  ContextProc pickVertexArrayProcs = nop;
  ContextProc pickVcacheProcs = nop;
  MatrixProc pickMatrixProcs = nop;
  MatrixProc pickInvTransposeProcs = nop;

  // Window
  ContextProc applyScissor = nop;
  ContextProc applyViewport = nop;
  ContextProc computeClipBox = nop;

  // Vertices
  void (*normalize)(float out[3], const float in[3]) = nop;
  std::int32_t (*clipCheck)(ContextRecord* ctx, SoftwareVertex* vertex) = nop;
  // By the vertex's size code: computes what of the needs the vertex still lacks.
  void (*validateVertex[4])(ContextRecord* ctx, SoftwareVertex* vertex, std::uint32_t needs) = {nop, nop, nop, nop};
  VertexProc calcTexture[16];    // null for a unit without coordinates
  VertexProc texGen[16];         // null without generation
  ContextProc applyColor = nop;  // the current colour into the one that the next vertex takes
  ContextProc applySecondary = nop;
  void (*calcColor[2])(ContextRecord* ctx, int face, SoftwareVertex* vertex) = {nop, nop};
  ColorMaterialProc changeMaterialColor = nop;
  MaterialRecord* colorMaterialTarget;  // both null for two faces
  MaterialDerivedRecord* colorMaterialDerived;
  float (*fogVertex)(ContextRecord* ctx, SoftwareVertex* vertex) = nop;
  VertexNeeds needs;

  // Triangles. The first drawing call after a pick waits for the chip, then puts the real procedure in its place.
  TriangleProc renderTriangle = nop;
  TriangleProc triangleAfterSync = nop;
  TriangleProc triangleProc = nop;
  FaceProc fillTriangle = nullptr;  // null when nothing is filled
  void (*clipTriangle)(ContextRecord* ctx, SoftwareVertex* a, SoftwareVertex* b, SoftwareVertex* c,
                       std::uint32_t codes) = nop;
  InterpolateProc clipTriangleParams = nop;
  SpanStageList span;

  // Lines
  LineProc renderLine = nop;
  LineProc lineAfterSync = nop;
  LineProc lineProc = nop;
  LineProc clipLine = nop;
  InterpolateProc clipLineParams = nop;
  FaceProc renderLineTriangle = nop;  // polygon mode GL_LINE
  LineStageList line;

  // Points
  VertexProc renderPoint = nop;
  VertexProc pointAfterSync = nop;
  VertexProc pointProc = nop;
  FaceProc renderPointTriangle = nop;  // polygon mode GL_POINT

  // Fragments
  RasterFlags raster;
  RhoProc lineRho[16];
  RhoProc polygonRho[16];
  TextureFragmentProc textureFragment[16];  // null without a texture
  TextureEnvProc textureEnvironment[16];    // a texture may have another one in each unit
  void (*fogFragment)(ContextRecord* ctx, ColorBufferRecord* buffer, FragmentRecord* fragment, float distance) = nop;
  void (*blendFragment)(ContextRecord* ctx, ColorBufferRecord* buffer, FragmentRecord* fragment,
                        const float (*source)[4], float (*result)[4]) = nop;
  // No more than blendedAtOnce colours. The procedures for colours weigh and combine alpha too; those for alpha have
  // something to do where its function is another one.
  void (*blendColor)(ContextRecord* ctx, ColorBufferRecord* buffer, const float (*source)[4],
                     const float (*destination)[4], float (*result)[4], int count) = nop;
  BlendFactorProc blendSourceRGB = nop;
  BlendFactorProc blendDestinationRGB = nop;
  BlendFactorProc blendSourceAlpha = nop;
  BlendFactorProc blendDestinationAlpha = nop;
  BlendEquationProc blendEquationRGB = nop;
  BlendEquationProc blendEquationAlpha = nop;
  StoreProc store = nop;      // tests, then
  StoreProc storeNext = nop;  // writes the colours

  // Pixels
  void (*drawBitmap)(ContextRecord* ctx, GLsizei width, GLsizei height, GLfloat xorig, GLfloat yorig, GLfloat xmove,
                     GLfloat ymove, const GLubyte* bitmap) = nop;
  void (*renderBitmap)(ContextRecord* ctx, const BitmapRequest* request, const GLubyte* image) = nop;
  void (*drawPixels)(ContextRecord* ctx, GLsizei width, GLsizei height, GLenum format, GLenum type, const void* pixels,
                     std::uint8_t packed) = nop;
  void (*copyPixels)(ContextRecord* ctx, GLint x, GLint y, GLsizei width, GLsizei height, GLenum format) = nop;
  void (*readPixels)(ContextRecord* ctx, GLint x, GLint y, GLsizei width, GLsizei height, GLenum format, GLenum type,
                     void* pixels) = nop;
  StoreProc drawPixelsStore = nop;

  // Copies that the chip's drawing uses
  void* (*copyMemory)(void* destination, const void* source, std::size_t size) = nop;
  CopyIndicesProc copyIndices[5];  // byte, none, short, int to int, int to short
};

extern "C" {
void __glGenericPickPhase1Procs(ContextRecord* ctx);
void __glGenericPickPhase2Procs(ContextRecord* ctx);
void __glZOXPickPhase2Procs(ContextRecord* ctx);
void __glZOXPickBufferProcs(ContextRecord* ctx);
void __glZOXPickDrawSurfaces(ContextRecord* ctx);
void __glGenericPickSpanProcs(ContextRecord* ctx);
void __glGenericPickPointProcs(ContextRecord* ctx);
void __glGenericPickLineProcs(ContextRecord* ctx);
void __glGenericPickTriangleProcs(ContextRecord* ctx);
int __glCullFaceSetup(ContextRecord* ctx);  // 0: nothing is left to draw
void __glGenericPickCalcTextureProcs(ContextRecord* ctx);
void __glGenericPickTextureUnitEnables(ContextRecord* ctx, int unit);
void __glGenericPickTextureProcs(ContextRecord* ctx);
void __glGenericPickPixelProcs(ContextRecord* ctx);
void __glGenericPickRenderBitmapProcs(ContextRecord* ctx);
void __glGenericPickClipProcs(ContextRecord* ctx);
void __glGenericPickFogProcs(ContextRecord* ctx);
int __glGenericPickDepthProcs(ContextRecord* ctx);
void __glRenderPointSyncTrap(ContextRecord* ctx, SoftwareVertex* vertex);
void __glRenderLineSyncTrap(ContextRecord* ctx, SoftwareVertex* a, SoftwareVertex* b);
void __glRenderTriangleSyncTrap(ContextRecord* ctx, SoftwareVertex* a, SoftwareVertex* b, SoftwareVertex* c,
                                std::uint8_t parity);
void __glZOXApplyColor(ContextRecord* ctx);
void __glZOXApplySecondary(ContextRecord* ctx);
}

void pickDrawPixelsStore(ContextRecord* ctx);  // where the pixels of images and bitmaps go
