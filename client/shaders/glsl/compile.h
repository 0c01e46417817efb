// From source to code, without any type of the front end.
#pragma once

#include "client/shaders/glsl/handles.h"

namespace glsl {

bool compileShader(TCompiler& compiler, const char* const* strings, int count, const TCompilerOptions& options,
                   const ShImplementationConstants& limits);
// Gives back what compiles share; the next one makes it anew.
void releaseCompiler();

}  // namespace glsl
