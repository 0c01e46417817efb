// The shading-language compiler as its callers see it: sources go in, and for each stage a program in the shader
// language (client/context/shaders/tokens.h) comes out, with the lists of what the program asks to be filled.
//
// A compiler handle holds one shader, a linker handle one program. What the getters return belongs to the handle and
// stays valid until the handle is compiled, linked or destructed again. Any thread may call; calls wait for each other.
#pragma once

#include "client/shaders/glsl/sh_records.h"

using ShHandle = void*;
struct ShBindingTable;  // only passed and stored

#pragma GCC visibility push(default)
extern "C" {

int ShInitialize();
// Null: the language's minimums. They hold for every compile that follows.
int ShSetResourceLimits(const ShImplementationConstants* limits);
// Gives the front end's memory back; the next compile fetches it again.
int ShFinalize();

ShHandle ShConstructCompiler(int language, int options);  // null: no such language
ShHandle ShConstructLinker(int executable, int options);  // null: no such kind
ShHandle ShConstructUniformMap();
void ShDestruct(ShHandle handle);

// 1: success. The strings are one source; without options {1, 0, 0, 1} holds.
int ShCompile(ShHandle compiler, const char* const* strings, int count, const ShCompileOptions* options);
int ShLink(ShHandle linker, const ShHandle* compilers, int count);
const char* ShGetInfoLog(ShHandle handle);

// Of a linked program. Without a linker they return 0, -1 or, the three lists after the samplers, 1.
const std::uint32_t* ShGetExecutable(ShHandle linker, int language);
int ShGetExecutableSize(ShHandle linker, int language);  // tokens
int ShGetUniformStoreSize(ShHandle linker, int language);
int ShQueryHasLoop(ShHandle linker);  // bit 0: the vertex stage has one, bit 1: the fragment stage
int ShGetSamplers(ShHandle linker, unsigned* count, const ShSamplerInfo** list);
int ShGetUniforms(ShHandle linker, unsigned* count, const ShUniformInfo** list);
int ShGetVarying(ShHandle linker, unsigned* count, const ShVaryingInfo** list);
int ShGetAttributes(ShHandle linker, unsigned* count, const ShAttributeInfo** list);
int ShGetUniformLocation(ShHandle linker, int language, const char* name);
int ShGetUniformType(ShHandle linker, int language, const char* name);
int ShGetAttributeLocation(ShHandle linker, int language, const char* name);
int ShGetAttributeType(ShHandle linker, int language, const char* name);

// Writes the texture unit of each sampler, in the order of ShGetSamplers, into the fragment program. Not 0: a unit that
// does not exist, or one that is asked to hold textures of two kinds.
int ShConfigureSamplers(ShHandle linker, unsigned count, const int* units);

int ShSetVirtualAttributeBindings(ShHandle linker, const ShBindingTable* bindings);
int ShSetFixedAttributeBindings(ShHandle linker, const ShBindingTable* bindings);
int ShExcludeAttributes(ShHandle linker, const int* attributes, int count);
void ShEnableDumping();
void ShSetEncryptionMethod();
}
#pragma GCC visibility pop
