// Built-in uniforms, with which shaders read GL state. They are updated before a draw.
#pragma once

#include "client/shaders/programs/objects.h"

// Collects the built-in uniforms of each stage, and counts the words that all uniforms use.
extern "C" void __glslZOXGetUniformBindInfo(GLSLLinkInterface* link);

using BuiltInValues = std::vector<std::array<float, 16>>;  // in the order of the stage's list
// Reads the current state into `values`. Returns whether any of them has changed.
bool readBuiltIns(const ContextRecord* ctx, const std::vector<BuiltInUniform>& builtIns, BuiltInValues& values);
void storeBuiltIns(const std::vector<BuiltInUniform>& builtIns, const BuiltInValues& values,
                   std::vector<UniformRegister>& registers);
