// Uniforms with which a shader reads GL's state. No call sets them: they are looked up before a draw.
#pragma once

#include "client/shaders/programs/program_objects.h"

// Finds them among the uniforms of each stage, and counts what these take.
extern "C" void __glslZOXGetUniformBindInfo(GLSLLinkInterface* link);

using BuiltInValues = std::vector<std::array<float, 16>>;  // in the order of the stage's list
// The state of this moment. True: some are other than `values` had them.
bool readBuiltIns(const ContextRecord* ctx, const std::vector<BuiltInUniform>& builtIns, BuiltInValues& values);
void storeBuiltIns(const std::vector<BuiltInUniform>& builtIns, const BuiltInValues& values,
                   std::vector<UniformRegister>& registers);
