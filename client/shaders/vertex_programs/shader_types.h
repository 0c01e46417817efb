// Types of the values that GL accepts for symbols.
#pragma once

#include "client/shaders/vertex_programs/vertex_shader.h"

bool isValueType(GLenum type);

extern "C" {
// Size in bytes of the symbol's value in that type; 0: unknown symbol or type.
std::uint32_t __glVertexShaderSymbolValueSize(ContextRecord* ctx, GLuint id, GLenum type);
}
