// Current drawing path, options and limits: three plain records that all areas read. Each bit has exactly one name
// here.
#pragma once

#include "client/core/forward.h"

// Current drawing path of the context, set by validation and by the chip's fallback checks.
struct PathFlags {
  bool softwareTransform;    // the CPU transforms vertices
  bool transformRefused;     // the vertex engine must not be used; never set
  bool softwareRaster;       // the CPU draws pixels
  bool longVertexArray;      // the vertex array's buffer holds more than 65520 vertices
  bool applicationFastPath;  // one application's call pattern has been recognised
  bool bufferDataWritten;    // buffer objects were written: glBegin first submits pending commands
  bool destroying;

  // Does the CPU do any part of the drawing? Then uploads through the command stream would be too late.
  bool software() const { return softwareTransform || transformRefused || softwareRaster; }
};

// How textures with anisotropic filters are filtered between mipmaps.
enum AnisotropyType : int { MIPMAPS_AS_REQUESTED = 0, MIPMAPS_NEAREST = 1, MIPMAPS_LINEAR = 2 };

// Read once, when the context is created. The chip's setup can clear options that the chip does not support.
struct Options {
  // Paths
  bool softwareRendering;  // the GPU is not used
  bool hardwareTransform;  // the chip may transform vertices
  bool skipClears;
  bool eyePosition;  // glViewport calls that change neither the viewport nor the drawable's size are skipped
  bool copyPixels, drawPixels, readPixels, copyTexSubImage;  // done by the chip
  bool softwareBitmaps;
  bool preTransformStubs;  // vertex programs are not loaded
  bool ilVertexShader;     // vertex programs go through the intermediate language
  bool texCachePartitioning;
  bool overrideVertexUnits;
  bool zFillPass;
  bool pointSprites, smoothLineEmulation;
  bool overlayBlit;  // flag of the blit service for overlay copies
  bool agpTextures;
  bool programMode2;

  // Submission
  bool shadowCommands;      // packets are written to cached memory first
  bool captureHangs;        // a submission that hangs is written to a file
  bool synchronousSubmits;  // waits for each submission

  // CPU features that may be used
  bool allowBaseFeature, allowSSE, allowSSE2, allow3DNow;

  // Buffer objects
  bool keepSystemCopy;     // every buffer keeps a copy in system memory, and updates go to it
  bool systemBuffersOnly;  // new buffers get no video memory
  bool buffersInVideo, buffersInAgp;
  bool heapsInVisibleVideo, heapsInAgp, heapsInHiddenVideo;

  // Extensions
  bool multitexture, textureCompression;
  bool glslFragmentShader, glslVertexShader, glslObjects;
  bool vertexBufferObject, vertexArrayObject;
  bool curvedSurfaces, curvedTriangles;  // either one offers PN triangles
  bool ilFragmentShaderExtension;
  bool shortExtensionString;  // truncated to 100 characters, for programs that copy it to a small buffer

  // Textures
  bool textureOptimisation, anisotropy, areaAnisotropy;
  bool forcedCompressionEndsWithPrograms;            // a fragment program restores the textures' own formats
  int compressColorTextures, compressAlphaTextures;  // forced compression; 0: off
  int analyseTextures, analyseAlpha;
  int filterLevel;
  float maxAnisotropy;
  int anisotropyType;  // AnisotropyType
  float lodBias;
};

// Limits of the generic code. The chip's setup raises or lowers them; afterwards only drawBuffers changes, with the
// drawable.
struct Limits {
  int lights = 8, clipPlanes = 6;
  int attribStack = 16, clientAttribStack = 16, nameStack = 128;
  int modelviewStack = 32, projectionStack = 10, textureStack = 10, colorStack = 10;
  int programMatrices = 32, programMatrixStack = 16;

  int textureUnits = 1;       // fixed function
  int textureCoords = 1;      // coordinate sets
  int textureImageUnits = 1;  // bindings
  int textureSlots;           // units for which the state arrays have entries
  int textureSize = 2048, texture3DSize, cubeMapSize, rectangleSize = 2048;
  int textureLevels = 12, textureTargets;
  float textureLodBias, textureAnisotropy = 15;

  int vertexUnits, vertexStreams, vertexAttribs;
  int elementIndices = 0xFFFF;
  int evalOrder = 30, pixelMapTable = 65536;
  int convolutionWidth = 11, convolutionHeight = 11;
  int pnTessellation = 7;
  int queryCounterBits = 32, subpixelBits = 4;

  int drawBuffers = 1;      // maximum for glDrawBuffersZOX
  int drawBufferSlots = 1;  // entries of the state arrays in use

  int viewportWidth, viewportHeight;
  float viewportWidthF;
  float windowCoordinate;                          // maximum of the chip's rasteriser
  int windowOffsetX = 6144, windowOffsetY = 6144;  // added to every window coordinate, so that none is negative

  float pointSizeMin = 1, pointSizeMax = 64, pointSizeGranularity = 0.125f;
  float lineWidthMin = 1, lineWidthMax = 1, lineWidthGranularity = 0.125f;
  int aliasedPointSizeMin = 1, aliasedPointSizeMax = 64;
  int aliasedLineWidthMin = 1, aliasedLineWidthMax = 64;

  int stencilBits;    // of the visual
  int maxColorIndex;  // 2 to the index bits, minus 1
  int alphaLevels;    // entries of the software alpha test's table
};
