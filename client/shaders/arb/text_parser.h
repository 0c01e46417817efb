// Reads the text of an ARB program. The driver reads vertex programs with it; fragment programs have a parser of their
// own, whose record the chip's side knows.
#pragma once

#include <string>
#include <string_view>

#include "client/shaders/arb/parsed_stream.h"

// Counts that a text must stay within. Instructions, temporaries and address registers have fields of 10, 8 and 1 bits
// in the parsed program.
struct PPLimits {
  std::int64_t envParameters, localParameters, programMatrices;
  std::int64_t instructions = 1024, temporaries = 256, parameters = 256, addressRegisters = 1;
  std::int64_t textureCoords, textureUnits, vertexUnits, clipPlanes, lights, vertexAttributes;
};

enum PPKind { PP_VERTEX, PP_FRAGMENT };

struct PPReport {
  int code = 0;  // 0: accepted
  std::int32_t position = -1;
  std::string message;
};

// `transposeRows`: the rows that a position-invariant program reads are those of the transposed matrix. Throws
// std::bad_alloc.
PPReport PPParserParse(std::string_view text, PPKind kind, const PPLimits& limits, bool transposeRows,
                       PPStream& stream);

const char* programErrorText(int code);
