// The plain records of the compiler's interface. They stand apart from its functions, whose names the front end's own
// headers declare differently.
#pragma once

#include <cstdint>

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
  std::int32_t ilId;  // counts registers, before small ones come to share them
  // 0 one that the shaders declare; else 1 gl_Color, 2 gl_SecondaryColor, 3 and 4 gl_Front- and gl_BackColor, 5 and 6
  // gl_Front- and gl_BackSecondaryColor, 7 gl_FogFragCoord, 8 and up gl_TexCoord[0] and up.
  std::int32_t varyingCode;
};

struct ShSamplerInfo {
  const char* name;
  std::int32_t type;
  std::uint8_t inFragment, inVertex;
};
