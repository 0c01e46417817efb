// ARB fragment programs: what a text says, once it has been read, and the object that holds it. The chip's side
// compiles from these records and never looks at the text.
#pragma once

#include <array>
#include <string_view>
#include <vector>

#include "client/context/shaders/fragment_program_state.h"
#include "client/core/flags.h"

struct ProgramPrivateData;

// The saturating form of an instruction is a number of its own: 33 higher below KIL, 32 higher above it.
enum FragmentOpcode : std::uint32_t {
  FP_ABS,
  FP_ADD,
  FP_CMP,
  FP_COS,
  FP_DP3,
  FP_DP4,
  FP_DPH,
  FP_DST,
  FP_EX2,
  FP_FLR,
  FP_FRC,  // clang-format off
  FP_KIL, FP_LG2, FP_LIT, FP_LRP, FP_MAD, FP_MAX, FP_MIN, FP_MOV, FP_MUL, FP_POW, FP_RCP,
  FP_RSQ, FP_SCS, FP_SGE, FP_SIN, FP_SLT, FP_SUB, FP_SWZ, FP_TEX, FP_TXB, FP_TXP, FP_XPD,  // clang-format on
  FP_ABS_SAT,
  FP_END = 65,  // closes the instruction array
};
constexpr bool isSaturating(std::uint32_t opcode) { return opcode >= FP_ABS_SAT && opcode < FP_END; }
constexpr std::uint32_t plainOpcode(std::uint32_t opcode) {
  if (!isSaturating(opcode)) return opcode;
  return opcode - 33 < FP_KIL ? opcode - 33 : opcode - 32;
}
constexpr std::uint32_t saturatingOpcode(std::uint32_t opcode) { return opcode + (opcode < FP_KIL ? 33 : 32); }
constexpr bool samplesTexture(std::uint32_t opcode) {
  opcode = plainOpcode(opcode);
  return opcode >= FP_TEX && opcode <= FP_TXP;
}

enum BindingFile : std::uint32_t { FILE_TEMPORARY, FILE_ATTRIBUTE, FILE_PARAMETER, FILE_OUTPUT, FILE_UNBOUND };

enum BindingType : std::uint32_t {
  BIND_COLOR = 1,
  BIND_TEXCOORD,
  BIND_FOGCOORD,
  BIND_POSITION,
  BIND_MATERIAL_AMBIENT,
  BIND_MATERIAL_DIFFUSE,
  BIND_MATERIAL_SPECULAR,
  BIND_MATERIAL_EMISSION,
  BIND_MATERIAL_SHININESS,
  BIND_LIGHT_AMBIENT,
  BIND_LIGHT_DIFFUSE,
  BIND_LIGHT_SPECULAR,
  BIND_LIGHT_POSITION,
  BIND_LIGHT_ATTENUATION,
  BIND_LIGHT_SPOT_DIRECTION,
  BIND_LIGHT_HALF,
  BIND_LIGHTMODEL_AMBIENT,
  BIND_LIGHTMODEL_SCENECOLOR,
  BIND_LIGHTPROD_AMBIENT,
  BIND_LIGHTPROD_DIFFUSE,
  BIND_LIGHTPROD_SPECULAR,
  BIND_FOG_COLOR,
  BIND_FOG_PARAMS,
  BIND_DEPTH_RANGE,
  BIND_TEXENV_COLOR,
  BIND_MODELVIEW_ROW,  // of every matrix four numbers, one a row
  BIND_PROJECTION_ROW = 30,
  BIND_MVP_ROW = 34,
  BIND_TEXTURE_ROW = 38,
  BIND_PROGRAM_ROW = 46,
  BIND_ENV = 50,
  BIND_LOCAL,
  BIND_CONSTANT,
  BIND_RESULT,
  BIND_NONE,
};

enum MatrixModifier : std::int32_t { MATRIX_PLAIN, MATRIX_INVERSE, MATRIX_TRANSPOSE, MATRIX_INVTRANS };

// What a register stands for.
struct ProgramBinding {
  std::uint32_t file = FILE_UNBOUND;
  std::uint32_t slot = 0;  // the register's number in its file; of outputs 0 is colour, 1 depth
  std::uint32_t type = BIND_NONE;
  std::int32_t index = 0;   // unit, light, matrix, parameter, constant or colour number; face of a material
  std::int32_t index2 = 0;  // face of a light product, or MatrixModifier

  bool sameValue(const ProgramBinding& other) const {
    return type == other.type && index == other.index && index2 == other.index2;
  }
};

// Selectors: 0 to 3 x to w, 4 zero, 5 one, 6 to 9 x to w negated, 10 minus one. Only SWZ has those above 3.
struct FragmentSource {
  std::uint32_t file = 0;
  std::uint32_t slot = 0;
  std::uint32_t swizzle[4] = {};
  bool negate = false;
  std::uint32_t extra = 0;  // where a texture is sampled: source 1 has the unit, source 2 the FragmentTarget
};

struct FragmentProgramInstruction {
  std::uint32_t opcode = FP_END;
  std::uint32_t destinationFile = 0, destinationSlot = 0;
  std::uint32_t writeMask = 0;  // x is bit 0
  FragmentSource source[3];
};

enum FragmentTarget : std::uint32_t {
  FP_TARGET_NONE,
  FP_TARGET_1D,
  FP_TARGET_2D,
  FP_TARGET_3D,
  FP_TARGET_CUBE,
  FP_TARGET_RECT,
  FP_TARGET_SHADOW1D,
  FP_TARGET_SHADOW2D,
  FP_TARGET_SHADOWRECT,
};

struct ParsedFragmentProgram {
  bool valid = false;  // read without error, or tokens of the shader language
  bool readsSecondaryColor = false, needsFogCoord = false, readsPosition = false;
  bool readsPositionZ = false;
  bool usesKill = false, writesDepth = false, drawBuffers = false;
  GLenum fogMode = 0;
  std::uint32_t texCoordMask = 0, unitMask = 0;
  std::uint32_t unitTarget[16] = {};  // FragmentTarget

  std::vector<FragmentProgramInstruction> instructions;  // and one with FP_END
  std::uint32_t aluInstructionCount = 0, texInstructionCount = 0, texIndirections = 0, temporaryCount = 0;
  std::vector<ProgramBinding> attributes, parameters;
  std::vector<std::array<float, 4>> constants;
  std::vector<std::uint8_t> outputColor;  // which draw buffer an instruction writes

  std::vector<std::uint32_t> tokens;  // of a program handed over in the shader language; nothing of the above then

  std::uint32_t instructionCount() const { return aluInstructionCount + texInstructionCount; }
};

struct NativeProgramCounts {
  bool underLimits = true;  // the chip runs it
  std::uint32_t aluInstructions = 0, texInstructions = 0, texIndirections = 0;
  std::uint32_t attributes = 0, parameters = 0, temporaries = 0;
};

// What a program name stands for, shared by contexts. Each context compiles the program for itself.
struct FragmentProgramObject {
  ParsedFragmentProgram parsed;
  NativeProgramCounts native;
  bool known = false;                         // __TavikDetectKnownShaders has recognised it
  std::vector<ProgramPrivateData*> compiled;  // by context slot; null: not compiled there, or out of date
};

// Why a text was refused.
struct ProgramTextReport {
  std::int32_t position = -1;  // byte of the text; -1: accepted
  std::int32_t line = -1;
  const char* message = "";  // of an accepted text, a warning

  void format(char* out, std::size_t size) const;
};
constexpr std::size_t programReportSize = 160;

// Replaces `parsed` by what the text says; `parsed.valid` tells whether it was accepted. Throws std::bad_alloc.
ProgramTextReport __glParseFragmentProgram(std::string_view text, const ArbProgramLimits& program, const Limits& limits,
                                           ParsedFragmentProgram& parsed);

// Brings the rest of the context in line with the fragment program that draws: texture targets, routing, depth, fog.
// `on`: there is one.
void deriveFragmentState(ContextRecord* ctx, const ParsedFragmentProgram& program, bool on);
