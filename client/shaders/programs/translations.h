// A context's translations of linked programs for the chip. Each context translates for itself, as a translation
// belongs to the context's store and constants. Translations of programs that have been deleted or linked again are
// dropped when another program is put to use. Until then draws use them: none refers to memory of the linker, which
// another context may free.
#pragma once

#include "client/context/shaders/fragment_translation.h"
#include "client/context/shaders/program_inputs.h"
#include "client/entry/screens/option_rows.h"
#include "client/shaders/fragment/program.h"
#include "client/shaders/programs/built_in_uniforms.h"
#include "client/shaders/programs/program_objects.h"
#include "client/shaders/vertex/il_program.h"

// A stage's uniforms as this context sees them.
struct StageValues {
  std::vector<UniformRegister> registers;
  std::uint64_t revision = 0;  // of the program's store
  BuiltInValues builtIns;
  std::uint32_t stateRevision = 0;  // of GL's state, when they were read
  bool waiting = false;             // the chip does not have them yet
};

// State that a vertex shader's translation depends on.
struct VertexFollows {
  bool pointSize, softPoints, backColors;  // outputs that count only while GL's switch for them is on
  VaryingRouting routing;                  // where an ARB program behind it has room for fog and position
  bool operator==(const VertexFollows&) const = default;
};

struct GLSLChipProgramData {
  GLuint handle;
  std::uint64_t generation;
  static constexpr int untranslated = 14;
  int vertexResult = untranslated;    // 0: it runs on the chip
  int fragmentResult = untranslated;  // as the linker tells it, whatever textures are bound
  VaryingSets varyings;               // what the fragment stage reads
  std::vector<std::uint32_t> vertexTokens;
  VertexFollows follows = {};  // what it was translated for
  ProgramInputs inputs;
  ILVertexProgram vertex = {};
  std::uint32_t samplers = 0;  // the revision that the fragment stage was translated with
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

// The context's translation of a program, compiled if there is none. Null: out of memory.
GLSLChipProgramData* translationOf(ContextRecord* ctx, const GLSLProgramObject& program);
void releaseTranslation(ContextRecord* ctx, GLSLChipProgramData& data);

// The compiler's code, or, where a setting asks for it, the same without branches and calls.
std::vector<std::uint32_t> codeOf(const ContextRecord* ctx, const GLSLProgramObject& program, ShLanguage language);
void __TavikGLSLTranslateFragmentShader(ContextRecord* ctx, const GLSLProgramObject& program,
                                        GLSLChipProgramData& data);
void translateVertex(ContextRecord* ctx, GLSLChipProgramData& data);
int compileVertex(ContextRecord* ctx, const GLSLChipProgramData& data, ILVertexProgram& vertex);
// Has state changed that the vertex program was translated for?
bool translatedForOther(const ContextRecord* ctx, const GLSLChipProgramData& data);
