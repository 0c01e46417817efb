// What the text of an ARB vertex program has become.
#pragma once

#include "client/shaders/arb/parsed_stream.h"
#include "client/shaders/vertex_programs/vertex_shader.h"

struct VertexProgramObject {
  std::unique_ptr<VertexShaderObject> shader;
  // Of the text, as GL counts them
  std::int32_t instructions, temporaries, parameters, attributes, addressRegisters;
};

// The shader of the bound program, or one that draws nothing. Null: the context has no programs yet.
VertexShaderObject* vertexProgramShader(const ContextRecord* ctx);

// False: there is an instruction that vertex shaders do not have.
bool glrZOXVPConvertProgram(ContextRecord* ctx, const PPStream& program, VertexShaderObject& object);
