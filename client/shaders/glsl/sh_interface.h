// The shading-language compiler as its callers see it: sources go in, and for each stage a program in the shader
// language (client/shaders/il/tokens.h) comes out, with the lists of what the program asks to be filled.
//
// A compiler handle holds one shader, a linker handle one program. What the getters return belongs to the handle and
// stays valid until the handle is compiled, linked or destructed again. Any thread may call; calls wait for each other.
#pragma once

#include <cstdint>

using ShHandle = void*;

enum ShLanguage : int { SH_VERTEX = 0, SH_FRAGMENT = 1 };
enum ShExecutable : int { SH_BOTH_STAGES = 0, SH_FRAGMENT_ONLY = 3, SH_VERTEX_ONLY = 4 };

// The constants gl_Max... of the language. Values below the language's minimum are raised to it.
struct ShImplementationConstants {
  std::int32_t maxLights, maxClipPlanes, maxTextureUnits, maxTextureCoords, maxVertexAttribs,
      maxVertexUniformComponents, maxVaryingFloats, maxVertexTextureImageUnits, maxCombinedTextureImageUnits,
      maxTextureImageUnits, maxFragmentUniformComponents, maxDrawBuffers;
};

struct ShCompileOptions {
  std::int32_t generateCode;             // 0: only parse and check
  std::int32_t allowDoubleUnderscore;    // 0: a name with two underscores in a row is an error
  std::int32_t unrollLoops;              // loops whose number of passes is known become straight code
  std::int32_t ftransformUsesMvpMatrix;  // else its transpose; the result is the same
};

// A uniform, an element of a uniform array, or a member of a uniform structure.
struct ShUniformInfo {
  const char* name;
  std::int32_t type;  // GL type
  std::int32_t isArrayElement;
  std::int32_t size;              // of an element: how many there are from this one on
  std::int32_t declaredSize;      // of the array
  const char* arrayName;          // on element 0 of an array: its name without the index; else null
  std::int32_t vertexRegister;    // float constant; -1: the stage does not use the uniform
  std::int32_t vertexComponent;   // where a scalar that shares its register starts
  std::int32_t fragmentRegister;  // the same for the fragment stage
  std::int32_t fragmentComponent;
};

struct ShAttributeInfo {
  const char* name;
  std::int32_t type;
  std::int32_t ilId;  // vertex input register; gl_Vertex has 0
};

struct ShVaryingInfo {
  const char* name;
  std::int32_t type;
  std::int32_t size;
  std::int32_t ilId;
  // 0 one that the shaders declare; else 1 gl_Color, 2 gl_SecondaryColor, 3 and 4 gl_Front- and gl_BackColor, 5 and 6
  // gl_Front- and gl_BackSecondaryColor, 7 gl_FogFragCoord, 8 and up gl_TexCoord[0] and up.
  std::int32_t varyingCode;
};

struct ShSamplerInfo {
  const char* name;
  std::int32_t type;
  std::uint8_t inFragment, inVertex;
};

struct ShBindingTable;  // only passed and stored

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
