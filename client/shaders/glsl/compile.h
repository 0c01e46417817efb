// Compiles a shader from source, without exposing any type of the front end.
#pragma once

#include "client/shaders/glsl/handles.h"

namespace glsl {

bool compileShader(TCompiler& compiler, const char* const* strings, int count, const TCompilerOptions& options,
                   const ShImplementationConstants& limits);
// Frees what compiles share; the next compile creates it again.
void releaseCompiler();

}  // namespace glsl
