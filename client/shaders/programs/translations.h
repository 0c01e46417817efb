// A context's translations of linked programs for the chip. They depend on the context's program store and constants,
// so they are not shared. Draws can use those of deleted or relinked programs until the next call of translationOf,
// which frees them. Therefore they must not refer to memory of the linker, which another context may free.
#pragma once

#include "client/context/shaders/fragment_translation.h"
#include "client/context/shaders/program_inputs.h"
#include "client/entry/screens/option_rows.h"
#include "client/shaders/fragment/program.h"
#include "client/shaders/programs/built_in_uniforms.h"
#include "client/shaders/programs/program_objects.h"
#include "client/shaders/vertex/il_program.h"

// Values of a stage's uniforms in this context.
struct StageValues {
  std::vector<UniformRegister> registers;
  std::uint64_t revision = 0;  // of the program's store
  BuiltInValues builtIns;
  std::uint32_t stateRevision = 0;  // GlslState::stateRevision at the last update
  bool waiting = false;             // not loaded to the chip yet
};

// State that a vertex shader's translation depends on.
struct VertexFollows {
  bool pointSize, softPoints, backColors;  // are gl_PointSize and back colours used, and do points have soft edges?
  VaryingRouting routing;                  // for an ARB fragment program
  bool operator==(const VertexFollows&) const = default;
};

struct GLSLChipProgramData {
  GLuint handle;
  std::uint64_t generation;
  static constexpr int untranslated = 14;
  int vertexResult = untranslated;    // 0: it runs on the chip
  int fragmentResult = untranslated;  // same, whatever textures are in use
  VaryingSets varyings;               // coordinate sets of the varyings
  std::vector<std::uint32_t> vertexTokens;
  VertexFollows follows = {};  // state at the last translation
  ProgramInputs inputs;
  ILVertexProgram vertex = {};
  std::uint32_t samplers = 0;  // samplerRevision at the last translation
  bool samplersClash = false;
  ProgramPrivateData* fragment = nullptr;
  StageValues values[2];  // by ShLanguage
};

struct GLSLChipPrograms {
  const bool straightCode = readOption("StraightShaders") != 0;
  std::vector<std::unique_ptr<GLSLChipProgramData>> made;
  GLSLChipProgramData* current = nullptr;
};

constexpr int hardwareAttributes = 16;

// Returns the context's translation of a program. Translates the program if there is none. Null: out of memory.
GLSLChipProgramData* translationOf(ContextRecord* ctx, const GLSLProgramObject& program);
void releaseTranslation(ContextRecord* ctx, GLSLChipProgramData& data);

// The compiler's IL code; with the option StraightShaders, without branches and calls if there are no loops.
std::vector<std::uint32_t> codeOf(const ContextRecord* ctx, const GLSLProgramObject& program, ShLanguage language);
void __TavikGLSLTranslateFragmentShader(ContextRecord* ctx, const GLSLProgramObject& program,
                                        GLSLChipProgramData& data);
void translateVertex(ContextRecord* ctx, GLSLChipProgramData& data);
int compileVertex(ContextRecord* ctx, const GLSLChipProgramData& data, ILVertexProgram& vertex);
// Has state changed that the vertex program was translated for?
bool translatedForOther(const ContextRecord* ctx, const GLSLChipProgramData& data);
