// One compiled form of a vertex shader: the vertex engine's own instructions, and the registers for running them on the
// processor.
#pragma once

#include <span>
#include <vector>

#include "client/core/forward.h"
#include "client/shaders/vertex/pvs_core.h"

// Places in VertexShaderVariant::reads and, up to the back specular colour, in inputRegister.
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

// Places in VertexShaderVariant::outputSlot and in the set of outputs that a program writes.
enum ShaderOutput : int {
  SHADER_OUT_POSITION = 0,
  SHADER_OUT_COLOR = 1,
  SHADER_OUT_SECONDARY = 2,
  SHADER_OUT_BACK_COLOR = 3,
  SHADER_OUT_BACK_SECONDARY = 4,
  SHADER_OUT_POINT_SIZE = 5,
  SHADER_OUT_TEXCOORD = 6,  // 8 of them
  SHADER_OUT_FOG = 14,      // a lane of a free texture set, or of the secondary colour
  SHADER_OUT_COUNT = 15,
};

// A constant whose value can change from draw to draw.
struct ShaderConstant {
  const float* value;        // that the application sets; null: it follows GL's state
  std::uint32_t state;       // a binding code of EXT_vertex_shader; in a converted ARB program the parameter word
  std::uint32_t index;       // the light, texture unit or clip plane of the binding code
  std::uint32_t components;  // 1, 4, or 16: a matrix, column by column
  std::uint32_t slot[4];     // one for each row of a matrix
};

// All of a program's.
struct ChangingConstants {
  std::vector<ShaderConstant> changing;
  bool fromArbProgram = false;
  std::int32_t fogConstant = -1;  // what the fog factor is made with; -1: the program makes none
  std::int32_t rectangleScaleConstant[8] = {-1, -1, -1, -1, -1, -1, -1, -1};
};

struct VertexShaderVariant : ChangingConstants {
  PvsInstruction* code;
  std::uint32_t instructionCount;

  bool reads[SHADER_INPUT_COUNT];
  std::uint32_t inputRegister[20];  // the two shininesses lie with the fog coordinate
  std::uint8_t attributeOf[SHADER_INPUT_COUNT];  // the generic attribute of an input register; 0: none
  std::uint32_t outputSlot[SHADER_OUT_COUNT];
  std::uint32_t fogLane;
  std::uint32_t writes;  // bit a ShaderOutput

  // Registers of the interpreter. Temporaries and the address register keep their values from vertex to vertex.
  PvsVector* temporaries;  // 32
  PvsVector* inputs;       // values that the application has given
  std::uint32_t inputCount;
  PvsVector* constants;
  std::uint32_t constantCapacity;
  PvsVector addressRegister;
  PvsVector outputs[pvsOutputs];
};

// The state behind a binding code: one float, four, or a matrix column by column. False: there is none.
bool boundState(const ContextRecord* context, std::uint32_t code, std::uint32_t index, float out[16]);
// Writes one of the constants that change, or all of them.
void loadConstant(ContextRecord* context, const ChangingConstants& of, const ShaderConstant& constant,
                  std::span<PvsVector> constants);
void loadChangingConstants(ContextRecord* context, const ChangingConstants& of, std::span<PvsVector> constants);

// Keeps the application's values with the vertex, for a run that comes later.
void copyShaderInputs(ContextRecord* context, const VertexShaderVariant& variant, SoftwareVertex& vertex);
// Runs the program on the vertex. One that holds an operation which does not exist leaves the vertex as it was.
void runShaderVariant(ContextRecord* context, VertexShaderVariant& variant, SoftwareVertex& vertex);

extern "C" {
// The variant that the current vertex shader has in this context; null without one.
VertexShaderVariant* __TavikTCLVSCurrentVariant(ContextRecord* context);

// The three above for that one, with the lock that it needs when other contexts share it.
void __TavikTCLVSSetupProgram(ContextRecord* context);
void __TavikTCLVSCopyVariants(ContextRecord* context, SoftwareVertex* vertex);
void __TavikTCLVSRunProgram(ContextRecord* context, SoftwareVertex* vertex);
}
