// Constants of fixed-function programs: the list of them, their register assignment, and their values from GL's state.
#pragma once

#include "client/core/forward.h"

struct FfxCacheEntry;
struct FfxVertexState;
struct FogAttribs;

// Indices into FfxProgram::constants. Matrices take four registers, all others one.
enum FfxConstant : int {
  FFX_C_MVP = 0,  // one per vertex unit, like the next two
  FFX_C_MODELVIEW = 4,
  FFX_C_NORMAL = 8,  // the inverse transpose
  FFX_C_PROJECTION = 12,
  FFX_C_TEXTURE = 13,    // one per texture unit
  FFX_C_LIGHTS = 22,     // 15 for each light, see below
  FFX_C_MATERIAL = 141,  // emission, ambient, diffuse; 9 for each face
  FFX_C_SPECULAR = 146,
  FFX_C_SCENE = 149,
  FFX_C_SHININESS = 159,  // one per face
  FFX_C_MODEL_AMBIENT = 161,
  FFX_C_SUMMED_AMBIENT = 162,
  FFX_C_FOG = 163,
  FFX_C_POINT = 164,
  FFX_C_ATTENUATION = 165,
  FFX_C_POINT_CLAMP = 167,
  FFX_C_RESCALE = 168,
  FFX_C_TEXGEN = 169,  // 4 for each texture unit
  FFX_CONSTANT_ITEMS = 201,
};

enum FfxLightConstant : int {
  FFX_L_AMBIENT = 0,
  FFX_L_DIFFUSE = 1,
  FFX_L_MATERIAL_DIFFUSE = 2,  // material times light; one per face
  FFX_L_SPECULAR = 4,
  FFX_L_MATERIAL_SPECULAR = 5,
  FFX_L_VECTOR = 8,
  FFX_L_HALF = 9,
  FFX_L_ATTENUATION = 10,
  FFX_L_SPOT_CUTOFF = 11,
  FFX_L_CONSTANT_ATTENUATION = 12,
  FFX_L_SPOT_EXPONENT = 13,
};

constexpr int ffxLight(int light, int constant) { return FFX_C_LIGHTS + 15 * light + constant; }
constexpr int ffxMaterial(int face, int constant) { return constant + 9 * face; }

// Source of a constant's value. Its argument is a unit, light or face, or a combination such as 2 * light + face.
enum FfxConstantKind : std::uint32_t {
  FFX_K_MVP = 0,
  FFX_K_MODELVIEW = 1,
  FFX_K_NORMAL = 2,
  FFX_K_PROJECTION = 3,
  FFX_K_TEXTURE = 4,
  FFX_K_LIGHT_AMBIENT = 5,
  FFX_K_LIGHT_DIFFUSE = 6,
  FFX_K_LIGHT_SPECULAR = 7,
  FFX_K_LIGHT_VECTOR = 8,
  FFX_K_LIGHT_HALF = 9,
  FFX_K_LIGHT_ATTENUATION = 10,
  FFX_K_SPOT_CUTOFF = 11,
  FFX_K_CONSTANT_ATTENUATION = 12,
  FFX_K_SPOT_EXPONENT = 13,
  FFX_K_EMISSION = 14,
  FFX_K_AMBIENT = 15,
  FFX_K_DIFFUSE = 16,
  FFX_K_SPECULAR = 17,
  FFX_K_SCENE = 18,
  FFX_K_SHININESS = 19,
  FFX_K_MODEL_AMBIENT = 20,
  FFX_K_FOG = 21,
  FFX_K_POINT = 22,
  FFX_K_ATTENUATION = 23,
  FFX_K_POINT_CLAMP = 24,
  FFX_K_RESCALE = 25,
  FFX_K_TEXGEN = 26,
  FFX_K_SUMMED_AMBIENT = 27,
  FFX_K_LIT_DIFFUSE = 28,
  FFX_K_LIT_SPECULAR = 29,
};

// Constants of a program, in the order of their registers.
struct FfxConstantMap {
  static constexpr std::uint32_t capacity = 256;
  std::uint32_t count;
  struct {
    std::uint32_t kind, argument;
  } entries[capacity];
};

// Index into FfxProgram::constants.
int ffxConstantItem(std::uint32_t kind, std::uint32_t argument);

// Assigns registers to the constants that the state needs. Returns the number of registers.
std::uint32_t ffxAssignConstantSlots(const FfxVertexState& state, std::int32_t slots[FFX_CONSTANT_ITEMS],
                                     FfxConstantMap* map);

// Constant for the fog factor: 0, A, B, 0. Linear fog: A + B * distance. Exponential fog: B scales the exponent.
void fogFactors(const FogAttribs& fog, float factors[4]);
// Scale that normalises the coordinates of a rectangle texture, which count texels. 1 if the vertex stage has nothing
// to scale.
void textureScale(ContextRecord* ctx, std::uint32_t unit, float scale[2]);

// Copy to `constants`, starting at register `index`. A matrix is copied as rows or, with `columns`, as columns.
void ffxCopyMatrixConstant(int columns, float* constants, const float matrix[16], int index);
void ffxCopyVectorConstant(float* constants, const float vector[4], int index);

extern "C" {
FfxConstantMap* __ZOXTCLFFXAllocConstantMap(ContextRecord* ctx);
void __ZOXTCLFFXUpdateConstantCache(ContextRecord* ctx, FfxCacheEntry* entry);
}
