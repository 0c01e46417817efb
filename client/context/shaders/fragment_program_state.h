// Fragment programs, the maker's fragment shaders and the cache of what was made from them.
#pragma once

#include "client/core/forward.h"

// What programs may use, and what of it the chip itself has.
struct ArbProgramLimits {
  int instructions, nativeInstructions;
  int temporaries, nativeTemporaries;
  int parameters, nativeParameters;
  int attributes, nativeAttributes;
  int localParameters, envParameters;
  int aluInstructions, texInstructions, texIndirections;
  int nativeAluInstructions, nativeTexInstructions, nativeTexIndirections;
};

struct FragmentShaderDefinition;
struct FragmentShaderProgram;
struct FragmentShaderTable;

// Shaders that the application gives operation by operation.
struct FragmentShaderState {
  FragmentShaderTable* table;       // of all contexts that share it
  std::uint32_t slot;               // in the table
  FragmentShaderProgram* bound;     // the context holds a reference on it
  FragmentShaderDefinition* draft;  // between begin and end, else null
  bool operationInPass;             // routing that follows begins the next pass
};

// Of the maker's fragment shaders: what all of them see unless they have a constant of their own in its place.
struct FragmentShaderConstant {
  bool set;
  float value[4];
};

struct FragmentProgramState {
  const FragmentShaderConstant* globalConstants;  // 8 of them; null: no such shader was ever made
  std::uint32_t shaderUnits;                      // what the current fragment shader samples
  bool optimise = true;                           // what the translator makes
  std::uint32_t optimiserFlags = 0x3FF;
  ArbProgramLimits limits;
  FragmentShaderState shader;
  bool softwareShader;  // software rasterisation runs the chip's programs through the interpreter
};

extern "C" {
int __glEarlyInitFragmentShaders(ContextRecord* ctx);  // 0: out of memory
void __glInitFragmentShaders(ContextRecord* ctx);
void __glFreeFragmentShaders(ContextRecord* ctx);
void __glShareFragmentShaders(ContextRecord* ctx, ContextRecord* other);
GLenum __glZOXFPGetFogState(ContextRecord* ctx);  // the fog mode that the bound program asks for; 0: none
}
