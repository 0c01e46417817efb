#include "client/shaders/arb/vertex_text.h"

#include "client/core/context.h"
#include "client/shaders/arb/program_table.h"
#include "client/shaders/arb/text_parser.h"

bool __glParseVertexProgramString(ContextRecord* ctx, std::string_view text, bool transposeRows, PPStream& stream) {
  const Limits& limits = ctx->limits;
  const PPReport report = PPParserParse(text, PP_VERTEX,
                                        {.envParameters = maxVertexEnvParameters,
                                         .localParameters = maxVertexEnvParameters,
                                         .programMatrices = limits.programMatrices,
                                         .textureCoords = limits.textureCoords,
                                         .vertexUnits = limits.vertexUnits,
                                         .clipPlanes = limits.clipPlanes,
                                         .lights = limits.lights,
                                         .vertexAttributes = limits.vertexAttribs},
                                        transposeRows, stream);
  ctx->arbPrograms.errorPosition = report.position;
  setProgramErrorString(ctx, report.message.c_str());
  return !report.code;
}
