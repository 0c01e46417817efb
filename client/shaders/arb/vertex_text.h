// What a context allows the text of a vertex program.
#pragma once

#include "client/core/forward.h"
#include "client/shaders/arb/parsed_stream.h"

// Writes the context's error position and string. Empty: the text is refused.
PPStreamBlock __glParseVertexProgramString(ContextRecord* ctx, std::string_view text);
