// Parses vertex programs with the limits of a context.
#pragma once

#include "client/core/forward.h"
#include "client/shaders/arb/parsed_stream.h"

// Sets the context's error position and string. Empty: the text has an error.
PPStreamBlock __glParseVertexProgramString(ContextRecord* ctx, std::string_view text);
