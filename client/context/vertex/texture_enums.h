// Conversion of texture unit enums.
#pragma once

#include "client/core/gl_zox.h"

// Two older extensions have enums of their own, and plain numbers are accepted too.
inline constexpr GLuint textureUnitEnumTable[] = {0, GL_TEXTURE0, 0x835E, 0x83C6};
constexpr GLuint textureUnitOf(GLenum target) { return target - textureUnitEnumTable[target >> 7 & 3]; }
