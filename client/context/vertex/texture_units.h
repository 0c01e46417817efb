// Texture units by their names in GL.
#pragma once

#include "client/core/gl_zox.h"

// There are two older series of names beside GL_TEXTURE0, and the plain number will do.
inline constexpr GLuint textureUnitEnumTable[] = {0, GL_TEXTURE0, 0x835E, 0x83C6};
constexpr GLuint textureUnitOf(GLenum target) { return target - textureUnitEnumTable[target >> 7 & 3]; }
