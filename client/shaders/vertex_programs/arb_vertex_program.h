// ARB vertex programs, converted to vertex shaders.
#pragma once

#include "client/shaders/arb/parsed_stream.h"
#include "client/shaders/vertex_programs/vertex_shader.h"

// Symbols of the parameters, by parameter number. Null or missing: the program does not read it.
using ProgramSymbolMap = std::vector<VertexShaderSymbol*>;
void __glAddVertexProgramSymbolId(ProgramSymbolMap& map, std::uint32_t index, VertexShaderSymbol* symbol);

struct VertexProgramObject {
  std::unique_ptr<VertexShaderObject> shader;  // null: no valid text was ever loaded
  ProgramSymbolMap envMap, localMap;
  // Resources of the text, as GL counts them
  std::int32_t instructions, temporaries, parameters, attributes, addressRegisters;
};

// Resources that the chip needs: GL's "native" ones
struct ProgramResources {
  std::int32_t instructions, parameters, temporaries, attributes, addressRegisters;
};
ProgramResources glrZOXVPQueryProgramResources(const VertexProgramObject& program);

// The shader of the bound program or, without a valid text, an empty one, which draws nothing.
VertexShaderObject* vertexProgramShader(const ContextRecord* ctx);
// A constant of the object with these values; null: none.
VertexShaderSymbol* __glLookupLocalConstant(const VertexShaderObject& object, const std::array<float, 4>& values);

// Converts the parsed text to the program's shader. Call finishDefinition() afterwards. False: invalid instruction or
// operand. Throws std::bad_alloc.
bool glrZOXVPConvertProgram(ContextRecord* ctx, const PPStreamBlock& block, VertexProgramObject& program);
void glrZOXVPSetCurrentShaderTypeToARBVP(ContextRecord* ctx);  // of the shader being defined
void glrZOXVPFreeProgram(ContextRecord* ctx, VertexProgramObject* program);
