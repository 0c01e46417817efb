// Uniforms with which a shader reads GL's state. Nobody sets them: they are looked up before a draw.
#pragma once

#include "client/shaders/programs/objects.h"

// Up to four columns of four values.
using BuiltInValue = void (*)(const ContextRecord* ctx, int index, float* out);

struct BuiltInUniform {
  std::size_t uniform;  // its place in the list
  BuiltInValue value;
  int index;  // of a light, a plane or a texture unit
};

extern "C" void __glslZOXGetUniformBindInfo(GLSLLinkInterface* link);

// Brings the state of this moment into the program's store.
void loadBuiltInUniforms(const ContextRecord* ctx, GLSLProgramObject* program);
