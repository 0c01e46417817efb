// For tests: parses a text and returns the error.
#pragma once

#include "client/shaders/arb/text_parser.h"

struct TextReport {
  int code;  // 0: no error
  std::int32_t position;
  std::string message;
};

inline TextReport readText(std::string_view text, PPKind kind, const PPLimits& limits, PPStream* stream) {
  const PPHeld<PPParser> parser(PPParserCreate(kind), PPParserFree);
  parser->limits = limits;
  PPParserAttachString(*parser, text, true);
  PPParserAttachStream(*parser, stream);
  const int code = PPParserParse(*parser);
  return {code, PPParserPosition(*parser), parser->errorMessage};
}
