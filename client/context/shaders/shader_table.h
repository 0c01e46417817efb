// Fragment shaders that the application gives operation by operation: routing of texture coordinates first, then colour
// and alpha operations on six registers, and both once more.
#pragma once

#include <unordered_map>
#include <vector>

#include "client/context/shaders/fragment_program_state.h"

struct ProgramPrivateData;

constexpr int shaderRegisters = 6, shaderConstants = 8, shaderPasses = 2, operationsPerPass = 8;

// The names that the calls take.
enum ShaderName : GLenum {
  SHADER_REG_0 = 0x8921,
  SHADER_CON_0 = 0x8941,
  SHADER_MOV = 0x8961,
  SHADER_ADD = 0x8963,
  SHADER_MUL,
  SHADER_SUB,
  SHADER_DOT3,
  SHADER_DOT4,
  SHADER_MAD,
  SHADER_LERP,
  SHADER_CND,
  SHADER_CND0,
  SHADER_DOT2_ADD,
  SHADER_SECONDARY,  // 0x896D
  SHADER_SWIZZLE_STR = 0x8976,
  SHADER_SWIZZLE_STQ,
  SHADER_SWIZZLE_STR_DR,
  SHADER_SWIZZLE_STQ_DQ,
};

enum ArgumentModifier : GLuint { ARGUMENT_TWICE = 1, ARGUMENT_COMPLEMENT = 2, ARGUMENT_NEGATE = 4, ARGUMENT_BIAS = 8 };
constexpr GLuint resultSaturate = 0x40;  // beside one of six bits for the scale

constexpr bool isShaderRegister(GLenum name) { return name - SHADER_REG_0 < GLenum{shaderRegisters}; }
constexpr bool isShaderConstant(GLenum name) { return name - SHADER_CON_0 < GLenum{shaderConstants}; }

struct ShaderArgument {
  GLenum source;     // GL_ZERO and GL_ONE have taken in what their modifiers do, as far as that gives one of the two
  GLenum replicate;  // GL_NONE: every channel its own
  GLuint modifier;
};

struct ShaderOperation {
  bool alpha;  // else colour
  int pass;
  GLenum op;
  GLuint destination;  // number of the register
  GLuint mask;         // of a colour operation; 0: red, green and blue
  GLuint modifier;
  ShaderArgument arguments[3];
};

struct ShaderRouting {
  bool set, samples;
  GLenum swizzle, source;
};

struct FragmentShaderDefinition {
  int passes = 1;
  ShaderRouting routing[shaderPasses][shaderRegisters] = {};
  std::vector<ShaderOperation> operations;  // in the order of the calls
  FragmentShaderConstant constants[shaderConstants] = {};
  bool readsSecondary = false;
};

struct FragmentShaderProgram {
  GLuint name = 0;
  FragmentShaderDefinition definition;
  std::vector<ProgramPrivateData*> compiled;  // one for each context
  int references = 1;                         // the table's and the contexts'
};

// The shaders of a group of contexts, under the hardware lock while contexts share (SharedObjects).
struct FragmentShaderTable {
  GLuint nextName = 1;
  FragmentShaderProgram* standard;  // name 0
  FragmentShaderProgram* empty;     // draws while a context defines a shader
  std::unordered_map<GLuint, FragmentShaderProgram*> shaders;
  FragmentShaderConstant constants[shaderConstants] = {};  // for shaders that have none of their own

  // What a context has compiled only that context may free, because its chip state names it; others put it here.
  struct Slot {
    ContextRecord* context;  // null: free
    std::vector<ProgramPrivateData*> retired;
  };
  std::vector<Slot> slots;
};

// Makes the shader the context's and marks what follows from it.
void bindFragmentShader(ContextRecord* ctx, FragmentShaderProgram* shader);
void releaseFragmentShader(ContextRecord* ctx, FragmentShaderProgram* shader);
void retireCompiled(FragmentShaderTable& table, FragmentShaderProgram& shader);
void freeRetiredShaders(ContextRecord* ctx);
// After the bound shader, or what it is made of, has changed.
void followFragmentShader(ContextRecord* ctx);

// Do such shaders draw? ARB programs and GLSL come first.
bool drawsWithFragmentShader(const ContextRecord* ctx);

extern "C" {
// The texture sets that the bound shader routes, for the vertex stage.
void ComputeTextureNeeds(ContextRecord* ctx);
void __glZOXFSCompileCurrentShader(ContextRecord* ctx);
}
