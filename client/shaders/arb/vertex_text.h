// What a context allows the text of a vertex program.
#pragma once

#include <string_view>

#include "client/core/forward.h"
#include "client/shaders/arb/parsed_stream.h"

// Writes the context's error position and string. False: the text is refused.
bool __glParseVertexProgramString(ContextRecord* ctx, std::string_view text, bool transposeRows, PPStream& stream);
