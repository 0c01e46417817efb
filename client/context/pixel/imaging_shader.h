// Pixel transfers through the chip: the imaging subset's operations as pixel shaders, kept by what they do. A transfer
// that does not fit into one program takes several passes, each a record of its own.
#pragma once

#include "client/context/shaders/tokens.h"
#include "client/core/forward.h"

struct BltSurface;
struct ImagingBackEnd;

enum ImagingMatrixBits : std::uint32_t { IMAGING_KEY_MATRIX = 1, IMAGING_KEY_MATRIX_SCALE = 1 << 5 };

// What changes the code; scales, weights and tables are constants and textures.
struct ImagingShaderKey {
  std::uint32_t refused;  // something that no shader does
  std::uint32_t scaleBias, mapColors;
  std::uint32_t tables[3];  // the format codes of the tables: first, after convolution, after the colour matrix
  std::uint32_t kernel;
  std::uint32_t postConvolutionScaleBias;
  std::uint32_t colorMatrix;  // ImagingMatrixBits

  int kernelKind() const { return static_cast<int>(kernel & 3); }  // 0 none, 2 of two dimensions, 3 separable
  int kernelWidth() const { return static_cast<int>(kernel >> 2 & 0x3FF); }
  int kernelHeight() const { return static_cast<int>(kernel >> 12 & 0x3FF); }
  std::uint32_t kernelFormat() const { return kernel >> 22 & 7; }
  bool kernelCentered() const { return kernel >> 25 & 1; }  // the picture keeps its size
  bool operator==(const ImagingShaderKey&) const = default;
};

struct ImagingShaderRecord {
  std::int32_t lastUse;
  ImagingShaderKey key;
  std::uint32_t operations;  // imagingOperations, of the shader as a whole

  // Where the program expects what
  std::int32_t sourceSampler, nextConstant, workRegisters, scratchCount, nextSampler;
  std::int32_t scaleConstant, biasConstant;
  std::int32_t mapSamplers[4], tableSamplers[3];
  std::int32_t mapPlaceConstant, tablePlaceConstants[3];  // of two each: a scale and a bias
  std::int32_t matrixConstants[4], postMatrixScaleConstant, postMatrixBiasConstant;
  std::int32_t firstWeightConstant;
  std::int32_t (*weightElements)[4];
  std::int32_t weightConstantCount;
  std::int32_t postConvolutionScaleConstant, postConvolutionBiasConstant;

  // A part of a convolution that takes several passes
  bool isChunk;
  std::int32_t chunkFirstTap, chunkTaps, partialSumSampler;

  std::uint32_t* program;
  std::int32_t programLength;
  ImagingBackEnd* compiled;

  ImagingShaderRecord* passes;
  std::int32_t passCount;
  bool hasChunks;
  bool dirty;   // its constants must be loaded
  bool failed;  // the chip does not take it
  ImagingShaderRecord* next;
  ImagingShaderRecord* parent;  // of a pass

  // While it draws
  std::int32_t pass;
  BltSurface *input, *output, *partialSum;

  bool severalPasses() const { return passes && passCount > 1; }
  int taps() const { return isChunk ? chunkTaps : key.kernelWidth() * key.kernelHeight(); }
};

struct ImagingCapabilities {
  std::int32_t inputs, temporaries, tapsPerPass;
};

struct FailedImagingKey {
  ImagingShaderKey key;
  FailedImagingKey* next;
};

// ctx->pixel.imagingShaderRecord; null until a transfer first asks.
struct ZOXImagingState {
  ContextRecord* context;
  ILTokenStream declarations, instructions;  // of the program that is being written
  ImagingShaderRecord* current;
  ImagingShaderRecord* shaders;  // the latest first
  std::int32_t shaderCount;
  FailedImagingKey* failures;  // of shaders that are no longer there
  ImagingCapabilities capabilities;
};

// Colour tables and filters by the channels that they have.
enum ImagingFormat : std::uint32_t {
  IMAGING_NO_FORMAT = 0,
  IMAGING_RGBA = 1,
  IMAGING_RGB = 2,
  IMAGING_LUMINANCE = 3,
  IMAGING_LUMINANCE_ALPHA = 4,
  IMAGING_ALPHA = 5,
  IMAGING_INTENSITY = 6,
};

// The state that their constants come from has changed.
void markImagingShaders(const ContextRecord* ctx);

extern "C" {
void __glInitZOXImagingState(ContextRecord* ctx);
void __glFreeZOXImagingState(ContextRecord* ctx);
// Writes the current record's program, without its end, for the key that it has.
void __glEmitImagingProgram(ZOXImagingState* state);
int __glCheckForARBImagingOperations(ContextRecord* ctx, GLenum format);  // 1: the current shader does them
void __glLoadImagingShaderConstants(ContextRecord* ctx, ImagingShaderRecord* record);
}
