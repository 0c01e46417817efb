// What the text of an ARB vertex program has become.
#pragma once

#include "client/shaders/arb/parsed_stream.h"
#include "client/shaders/vertex_programs/vertex_shader.h"

// The symbols that stand for parameters, by their numbers; null, or not there: the program does not read it.
using ProgramSymbolMap = std::vector<VertexShaderSymbol*>;
void __glAddVertexProgramSymbolId(ProgramSymbolMap& map, std::uint32_t index, VertexShaderSymbol* symbol);

struct VertexProgramObject {
  std::unique_ptr<VertexShaderObject> shader;  // null: no text was ever accepted
  ProgramSymbolMap envMap, localMap;
  // Of the text, as GL counts them
  std::int32_t instructions, temporaries, parameters, attributes, addressRegisters;
};

// What the chip needs for it
struct ProgramResources {
  std::int32_t instructions, parameters, temporaries, attributes, addressRegisters;
};
ProgramResources glrZOXVPQueryProgramResources(const VertexProgramObject& program);

// The shader of the bound program, or one that draws nothing. Null: the context has no programs yet.
VertexShaderObject* vertexProgramShader(const ContextRecord* ctx);
// A constant of the object with these values, or null.
VertexShaderSymbol* __glLookupLocalConstant(const VertexShaderObject& object, const std::array<float, 4>& values);

// Writes the program's shader, which then wants finishDefinition(). False: there is an instruction that vertex shaders
// do not have. Throws std::bad_alloc.
bool glrZOXVPConvertProgram(ContextRecord* ctx, const PPStreamBlock& block, VertexProgramObject& program);
void glrZOXVPSetCurrentShaderTypeToARBVP(ContextRecord* ctx);  // the object whose definition is open
void glrZOXVPFreeProgram(ContextRecord* ctx, VertexProgramObject* program);
