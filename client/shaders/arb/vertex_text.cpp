#include "client/shaders/arb/vertex_text.h"

#include "client/context/context.h"
#include "client/context/shaders/program_table.h"
#include "client/shaders/arb/text_parser.h"

PPStreamBlock __glParseVertexProgramString(ContextRecord* ctx, std::string_view text) {
  const Limits& limits = ctx->limits;
  const ArbProgramLimits& program = ctx->arbPrograms.vertexLimits;
  const PPHeld<PPParser> parser(PPParserCreate(PP_VERTEX), PPParserFree);
  const PPHeld<PPStream> stream(PPStreamCreate(), PPStreamFree);
  parser->transposeRows = ctx->vertexPrograms.ffx.columns;
  parser->limits = {.envParameters = program.envParameters,
                    .localParameters = program.localParameters,
                    .programMatrices = limits.programMatrices,
                    .instructions = program.instructions,
                    .temporaries = program.temporaries,
                    .parameters = program.parameters,
                    .textureCoords = limits.textureCoords,
                    .textureUnits = 0,
                    .vertexUnits = limits.vertexUnits,
                    .clipPlanes = limits.clipPlanes,
                    .lights = limits.lights,
                    .vertexAttributes = limits.vertexAttribs};
  PPParserAttachString(*parser, withoutEnd(text), true);
  PPParserAttachStream(*parser, stream.get());
  const bool refused = PPParserParse(*parser);
  ctx->arbPrograms.errorPosition = refused ? PPParserPosition(*parser) : -1;
  setProgramErrorString(ctx, parser->errorMessage.c_str());
  return refused ? PPStreamBlock{} : PPStreamGetStream(*stream);
}
