// Shader and program objects.
#pragma once

#include "client/context/shaders/vertex_outputs.h"
#include "client/core/forward.h"

struct GLSLObjectManager;
struct GLSLProgramObject;
struct GLSLChipPrograms;

struct GlslState {
  GLSLObjectManager* manager;
  GLSLProgramObject* currentProgram;  // null: none in use
  std::uint32_t currentHandle;
  std::uint64_t generation;        // the link of it that this context runs
  GLSLChipPrograms* chipPrograms;  // what this context has made of programs for the chip; null: nothing yet

  // What the program in use takes over and needs; all off without one.
  bool vertexShader, fragmentShader;
  VertexOutputs outputs;                                                          // of its vertex shader
  bool readsSecondaryColor, readsFogCoord, readsPosition, writesDepth, discards;  // its fragment shader does
  std::uint32_t fragmentUnits;                                                    // the texture units that it samples
  std::uint32_t stateRevision;  // raised with each change of state that uniforms read (refreshProgramParameters)
  bool secondValidation;  // compiling in the middle of a validation chose other textures

  char version[128];
  std::int32_t maxVertexUniformComponents, maxVaryingFloats, maxVertexTextureImageUnits, maxCombinedTextureImageUnits,
      maxFragmentUniformComponents;
};

// Before validation: samplers that have other units now, and uniforms that follow GL's state.
void refreshProgramInUse(ContextRecord* ctx);
// Has the chip code for the shader in use?
bool vertexStageRunsOnChip(const ContextRecord* ctx);
bool fragmentStageRunsOnChip(const ContextRecord* ctx);

extern "C" {
int __glslInitObjectManager(ContextRecord* ctx);  // 0: out of memory
void __glslFreeObjectManager(ContextRecord* ctx);
void __glShareGLSLObjects(ContextRecord* ctx, ContextRecord* other);
void __TavikGLSLFSLoadParameters(ContextRecord* ctx, int all);  // uniforms of the fragment program in use
}
