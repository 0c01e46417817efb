// Vertex shaders in the shader language. What one becomes depends on a few pieces of state, so a context keeps a
// variant for each that it has met.
#pragma once

#include "client/shaders/programs/program_inputs.h"
#include "client/shaders/vertex/il_program.h"
#include "client/shaders/vertex/shader_variant.h"
#include "client/shaders/vertex_programs/vertex_shader.h"

// The state that a program depends on, in one word.
enum : std::uint32_t {
  VARIANT_KEY_POINT_SIZE = 0x1,  // its sizes and back colours are used
  VARIANT_KEY_BACK_COLORS = 0x2,
  VARIANT_KEY_FOG_LINEAR = 0x4,  // it makes the fog factor
  VARIANT_KEY_FOG_EXP = 0x8,
  VARIANT_KEY_FOG_EXP2 = 0xC,
  VARIANT_KEY_FOG_MODE = 0xC,
  VARIANT_KEY_FOG_PASSED = 0x10,  // somebody reads the coordinate itself
};
constexpr int variantKeyFogSet = 8, variantKeyPositionSet = 12;  // four bits each, 0: none
constexpr int variantKeyRectangles = 16;                         // a bit for each unit

struct ILVertexShaderVariant {
  std::uint32_t key = 0;
  ILVertexProgram program = {};
  ChangingConstants constants;    // all that it has,
  std::vector<PvsVector> values;  // and what they are worth; the chip has no more than the program's
  ProgramInputs inputs;
  ProgramCounts counts;
};

struct ILVSVariantCache {
  std::vector<std::unique_ptr<ILVertexShaderVariant>> variants;
  ILVertexShaderVariant* current = nullptr;
};

std::uint32_t ILVSBuildKey(const ContextRecord* ctx, const VertexShaderObject& object);
// Writes the variant's tokens and says where inputs and constants go. False: the shader has an operand that does not
// exist. More of something than the chip has is only the chip's business.
bool translateVertexShader(ContextRecord* ctx, const VertexShaderObject& object, ILVertexShaderVariant& variant);

// The one for the present state, made if there is none. Null: no memory. Under the lock.
ILVertexShaderVariant* variantInUse(ContextRecord* ctx);
// Before the chip is asked whether it can draw.
void prepareVertexShader(ContextRecord* ctx);
ProgramInputs vertexShaderInputs(ContextRecord* ctx);
// The chip cannot run the vertex shader in use.
bool vertexShaderRefused(ContextRecord* ctx);
