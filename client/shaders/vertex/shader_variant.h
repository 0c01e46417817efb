// A variant of a vertex shader, compiled to vertex-engine instructions, with the registers to run it on the CPU.
#pragma once

#include <span>
#include <vector>

#include "client/core/forward.h"
#include "client/shaders/vertex/pvs_core.h"

// Indices into VertexShaderVariant::reads and, up to the weights, inputRegister.
enum ShaderInput : int {
  SHADER_POSITION = 0,
  SHADER_NORMAL = 1,
  SHADER_TEXCOORD = 2,  // 8 of them
  SHADER_COLOR = 10,
  SHADER_FRONT_AMBIENT = 11,  // of a converted ARB program: the secondary colour
  SHADER_FRONT_DIFFUSE = 12,
  SHADER_FRONT_SPECULAR = 13,
  SHADER_BACK_EMISSION = 14,
  SHADER_BACK_AMBIENT = 15,
  SHADER_BACK_DIFFUSE = 16,
  SHADER_BACK_SPECULAR = 17,
  SHADER_FOG_COORD = 18,  // y of a register whose z and w are the two shininesses
  SHADER_WEIGHTS = 19,
  SHADER_FRONT_SHININESS = 20,
  SHADER_BACK_SHININESS = 21,
  SHADER_INPUT_COUNT = 22,
};

// Indices into VertexShaderVariant::outputSlot, and bits of `writes`.
enum ShaderOutput : int {
  SHADER_OUT_POSITION = 0,
  SHADER_OUT_COLOR = 1,
  SHADER_OUT_SECONDARY = 2,
  SHADER_OUT_BACK_COLOR = 3,
  SHADER_OUT_BACK_SECONDARY = 4,
  SHADER_OUT_POINT_SIZE = 5,
  SHADER_OUT_TEXCOORD = 6,  // 8 of them
  SHADER_OUT_FOG = 14,      // one component of a free texture set or of the secondary colour
  SHADER_OUT_COUNT = 15,
};

// A constant whose value can change between draws.
struct ShaderConstant {
  const float* value;        // set by the application; null: it follows GL's state
  std::uint32_t state;       // a binding code of EXT_vertex_shader; in a converted ARB program the parameter word
  std::uint32_t index;       // the light, texture unit or clip plane of the binding code
  std::uint32_t components;  // 1, 4, or 16: a matrix, column by column
  std::uint32_t slot[4];     // one for each row of a matrix
};

// All such constants of a program.
struct ChangingConstants {
  std::vector<ShaderConstant> changingConstants;
  bool fromArbProgram = false;
  std::int32_t fogConstant = -1;  // slot of the constant from fogFactors; -1: not used
  std::int32_t rectangleScaleConstant[8] = {-1, -1, -1, -1, -1, -1, -1, -1};
};

struct VertexShaderVariant : ChangingConstants {
  PvsInstruction* code;
  std::uint32_t instructionCount;

  bool reads[SHADER_INPUT_COUNT];
  std::uint32_t inputRegister[20];               // shininess is in the register of the fog coordinate
  std::uint8_t attributeOf[SHADER_INPUT_COUNT];  // generic attribute of each input register; 0: none
  std::uint32_t outputSlot[SHADER_OUT_COUNT];
  std::uint32_t fogLane;
  std::uint32_t writes;  // one bit per ShaderOutput

  // Registers of the interpreter. Temporaries and the address register keep their values from vertex to vertex.
  PvsVector* temporaries;  // 32
  PvsVector* inputs;       // values set by the application
  std::uint32_t inputCount;
  PvsVector* constants;
  std::uint32_t constantCapacity;
  PvsVector addressRegister;
  PvsVector outputs[pvsOutputs];
};

// Reads the state of a binding code: one float, four, or a matrix column by column. False: unknown code.
bool boundState(const ContextRecord* context, std::uint32_t code, std::uint32_t index, float out[16]);
// Write one of the changing constants, or all of them, to `constants`.
void loadConstant(ContextRecord* context, const ChangingConstants& of, const ShaderConstant& constant,
                  std::span<PvsVector> constants);
void loadChangingConstants(ContextRecord* context, const ChangingConstants& of, std::span<PvsVector> constants);

// Copies the application's input values to the vertex, for a later run.
void copyShaderInputs(ContextRecord* context, const VertexShaderVariant& variant, SoftwareVertex& vertex);
// Runs the program on the vertex. An invalid operation leaves the vertex unchanged.
void runShaderVariant(ContextRecord* context, VertexShaderVariant& variant, SoftwareVertex& vertex);

extern "C" {
// This context's variant of the current vertex shader; null: none.
VertexShaderVariant* __TavikTCLVSCurrentVariant(ContextRecord* context);

// Load the constants, copy the inputs, and run the program: for the current variant, under the lock of the shared
// objects.
void __TavikTCLVSSetupProgram(ContextRecord* context);
void __TavikTCLVSCopyVariants(ContextRecord* context, SoftwareVertex* vertex);
void __TavikTCLVSRunProgram(ContextRecord* context, SoftwareVertex* vertex);
}
