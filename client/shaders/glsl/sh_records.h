// Records of the compiler's interface, without its functions: the front end's headers declare functions of the same
// names differently.
#pragma once

#include <cstdint>

enum ShLanguage : int { SH_VERTEX = 0, SH_FRAGMENT = 1 };
enum ShExecutable : int { SH_BOTH_STAGES = 0, SH_FRAGMENT_ONLY = 3, SH_VERTEX_ONLY = 4 };

// Values of GLSL's gl_Max... constants; those below the language's minimums are raised to them.
struct ShImplementationConstants {
  std::int32_t maxLights, maxClipPlanes, maxTextureUnits, maxTextureCoords, maxVertexAttribs,
      maxVertexUniformComponents, maxVaryingFloats, maxVertexTextureImageUnits, maxCombinedTextureImageUnits,
      maxTextureImageUnits, maxFragmentUniformComponents, maxDrawBuffers;
};

struct ShCompileOptions {
  std::int32_t generateCode;             // 0: only parse and check
  std::int32_t allowDoubleUnderscore;    // 0: a name with two underscores in a row is an error
  std::int32_t unrollLoops;              // unrolls loops with a known number of iterations
  std::int32_t ftransformUsesMvpMatrix;  // 0: uses the transposed matrix; the result is the same
};

// A uniform, an element of a uniform array, or a member of a uniform structure.
struct ShUniformInfo {
  const char* name;
  std::int32_t type;  // GL type
  std::int32_t isArrayElement;
  std::int32_t size;              // array elements from this one on; 1 without an array
  std::int32_t declaredSize;      // 1 without an array
  const char* arrayName;          // on element 0 of an array: its name without the index; else null
  std::int32_t vertexRegister;    // float constant register; -1: the stage does not use the uniform
  std::int32_t vertexComponent;   // component of a scalar that shares its register; else 0
  std::int32_t fragmentRegister;  // as above, for the fragment stage
  std::int32_t fragmentComponent;
};

struct ShAttributeInfo {
  const char* name;
  std::int32_t type;
  std::int32_t ilId;  // vertex input register; gl_Vertex has 0
};

enum ShVaryingCode : std::int32_t {
  SH_DECLARED_VARYING = 0,  // by the shaders; the others are built in
  SH_COLOR = 1,
  SH_SECONDARY_COLOR = 2,
  SH_FRONT_COLOR = 3,
  SH_BACK_COLOR = 4,
  SH_FRONT_SECONDARY_COLOR = 5,
  SH_BACK_SECONDARY_COLOR = 6,
  SH_FOG_COORD = 7,
  SH_TEX_COORD = 8,  // one for each coordinate set
};

struct ShVaryingInfo {
  const char* name;
  std::int32_t type;
  std::int32_t size;
  std::int32_t ilId;         // declared ones: first register, before packing; built-in ones: row in sBuiltInVaryings
  std::int32_t varyingCode;  // ShVaryingCode
};

struct ShSamplerInfo {
  const char* name;
  std::int32_t type;
  std::uint8_t inFragment, inVertex;
};
