// The constants that fixed-function programs read: what there is, which registers a program gives them, and how they
// are found in GL's state.
#pragma once

#include "client/core/forward.h"

struct FfxCacheEntry;
struct FfxVertexState;
struct FogAttribs;

// Places of an FfxProgram's table of constants. Matrices take four registers, all others one.
enum FfxConstant : int {
  FFX_C_MVP = 0,  // by vertex unit, as the next two
  FFX_C_MODELVIEW = 4,
  FFX_C_NORMAL = 8,  // the inverse transpose
  FFX_C_PROJECTION = 12,
  FFX_C_TEXTURE = 13,    // by texture unit
  FFX_C_LIGHTS = 22,     // 15 for each light, see below
  FFX_C_MATERIAL = 141,  // emission, ambient, diffuse; 9 for each face
  FFX_C_SPECULAR = 146,
  FFX_C_SCENE = 149,
  FFX_C_SHININESS = 159,  // by face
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
  FFX_L_MATERIAL_DIFFUSE = 2,  // times the light's; by face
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

// What a constant is made from; its argument is a unit, a light, a face, or two of them in one.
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

// The constants of one program in the order of their registers.
struct FfxConstantMap {
  static constexpr std::uint32_t capacity = 256;
  std::uint32_t count;
  struct {
    std::uint32_t kind, argument;
  } entries[capacity];
};

// The place in the table of constants that belongs to an entry.
int ffxConstantItem(std::uint32_t kind, std::uint32_t argument);

// Gives registers to what the state needs, and returns their number.
std::uint32_t ffxAssignConstantSlots(const FfxVertexState& state, std::int32_t slots[FFX_CONSTANT_ITEMS],
                                     FfxConstantMap* map);

// What the fog factor is made with: 0, A, B, 0 of A + B * distance, or B alone for the exponent.
void fogFactors(const FogAttribs& fog, float factors[4]);
// The coordinates of a rectangle texture count texels: what makes fractions of them. 1 for others.
void textureScale(ContextRecord* ctx, std::uint32_t unit, float scale[2]);

// Into registers of four floats each; a matrix as rows, or column by column as it is stored.
void ffxCopyMatrixConstant(int columns, float* constants, const float matrix[16], int index);
void ffxCopyVectorConstant(float* constants, const float vector[4], int index);

extern "C" {
FfxConstantMap* __ZOXTCLFFXAllocConstantMap(ContextRecord* ctx);
void __ZOXTCLFFXUpdateConstantCache(ContextRecord* ctx, FfxCacheEntry* entry);
}
