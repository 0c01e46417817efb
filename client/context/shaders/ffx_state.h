// What a context knows of its fixed-function vertex programs, and how the rest of the driver reaches them.
//
// Vertices that no program of the application takes go through a program of the driver. FfxVertexState says which one
// the state needs; it is looked up in the context's cache, or generated, at validation.
#pragma once

#include "client/context/state/lighting.h"
#include "client/core/forward.h"

struct FfxCacheEntry;
struct FfxPrograms;
struct HosShaderControl;

struct FfxProgramCache {
  FfxPrograms* programs;
  std::uint32_t sinceFlush;
  FfxCacheEntry* current;  // what the vertex engine holds
};

// Where a lit vertex takes a colour from: 0 to 7 a colour of the vertex, these two a material.
enum FfxColorSource : std::uint32_t { FFX_FRONT_MATERIAL = 8, FFX_BACK_MATERIAL = 9 };
enum FfxProperty : int { FFX_EMISSION, FFX_AMBIENT, FFX_DIFFUSE, FFX_SPECULAR, FFX_SHININESS, FFX_PROPERTY_COUNT };

// What is known of a light's colour: programs need fewer instructions for black and white.
enum FfxLightColor : std::uint32_t { FFX_BLACK = 0, FFX_WHITE = 1, FFX_COLORED = 2, FFX_SUMMED = 3 };

struct FfxLight {
  std::uint8_t ambient, diffuse, specular;  // FfxLightColor; FFX_SUMMED: added up with others into one constant
  bool attenuated;
  bool constantOnly;  // and the attenuation does not depend on the distance
  bool wIsOne;
  float vector[4];  // to an infinite light, or where a local one is
  float half[4];    // infinite: half way to the viewer; local: against the direction of the spot

  bool inUse() const { return ambient || diffuse || specular; }
};

struct FfxState {
  FfxProgramCache cache;
  std::uint32_t lastFeed, lastEmulation;      // for which the program was loaded
  std::uint32_t vertexInputs;                 // of the vertex format
  bool tooLong;                               // the engine cannot take the program that the state needs
  bool nullProgram;                           // the driver's own drawing has put another program in place
  bool curvedLoaders;                         // the loaders are those for curved surfaces
  std::uint32_t programStart, constantStart;  // in the engine's memory
  HosShaderControl* curved;                   // in use, for the code that feeds curved surfaces

  // The chip
  bool columns;  // matrices go to the engine column by column

  // Texture coordinates
  std::uint8_t textureMatrices;  // bit an active unit whose matrix does something
  std::uint8_t activeUnitCount;
  std::uint8_t activeUnits[8];
  std::uint16_t textureModes[8];  // of generated coordinates, by unit: see FfxVertexTexture

  // Lighting
  FfxLight lights[lightCount];
  float summedAmbient[3];
  std::uint32_t materialSources;  // four bits each: emission, ambient, diffuse, specular of the front, then the back
  bool specularNeeded, rescaleNormal;
  bool objectSpace;  // lights are brought to the object instead of the normals to the eye
};

// Finds or makes the program that the present state, vertex source and primitive need, and loads it with its constants.
// False: the engine has no room for it.
bool loadFixedFunctionProgram(ContextRecord* ctx);
// Is there a program for the present vertex source and primitive? It may still be one for another state.
bool fixedFunctionProgramFits(const ContextRecord* ctx);

extern "C" {
// Vertices that are transformed already.
void __TavikTCLFFXSetupPassthrough(ContextRecord* ctx);
void __TavikTCLFFXProgramPassthroughShader(ContextRecord* ctx);
void __glZOXTCLFFXProgramPassthroughShader(ContextRecord* ctx);
void __TavikTCLSetupPassthroughMode(ContextRecord* ctx);
void __TavikSetupVAPPassthroughMode(ContextRecord* ctx);

// For the driver's own quads: two inputs go to two outputs. Writes up to 19 dwords at `out`, returns the position
// behind them; __ZOXTCLFFXRestoreShader brings the context's program back.
std::uint32_t* __TavikTCLFFXProgramNullShader(ContextRecord* ctx, std::uint32_t* out);
void __ZOXTCLFFXRestoreShader(ContextRecord* ctx);

void __TavikTCLComputeTextureState(ContextRecord* ctx);

// Lighting
void __ZOXTCLFFXValidateLighting(ContextRecord* ctx);
void __TavikTCLUpdateLighting(ContextRecord* ctx);  // of the state group
void __TavikTCLUpdateLightingModelView(ContextRecord* ctx);

// Of the state groups
void __TavikTCLUpdatePointNormalTriangleState(ContextRecord* ctx);
void __TavikTCLUpdateUserClipPlanes(ContextRecord* ctx);

// The programs of curved surfaces
HosShaderControl* __TavikTCLInitHosShaderControl(ContextRecord* ctx);
void __TavikTCLFreeHosShaderControl(HosShaderControl* control);
void __TavikTCLCreateHosPrePendProgram(ContextRecord* ctx, HosShaderControl* control, int zero);
}
