// The types in which GL takes the values of symbols.
#pragma once

#include "client/shaders/vertex_programs/vertex_shader.h"

bool isValueType(GLenum type);

extern "C" {
// Bytes of a value of that type; 0: there is no such symbol or type.
std::uint32_t __glVertexShaderSymbolValueSize(ContextRecord* ctx, GLuint id, GLenum type);
}
