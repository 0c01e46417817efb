// Reads the text of an ARB program. The driver reads vertex programs with it; fragment programs have a parser of their
// own, whose record the chip's side knows.
//
//   const PPHeld<PPParser> parser(PPParserCreate(PP_VERTEX), PPParserFree);
//   const PPHeld<PPStream> stream(PPStreamCreate(), PPStreamFree);
//   parser->limits = ...;
//   PPParserAttachString(*parser, text, true);
//   PPParserAttachStream(*parser, stream.get());
//   if (PPParserParse(*parser)) ... parser->errorMessage, PPParserPosition(*parser)
#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

#include "client/shaders/arb/parsed_stream.h"

// Counts that a text must stay within. Instructions, temporaries and address registers have fields of 10, 8 and 1 bits
// in the parsed program.
struct PPLimits {
  std::int64_t envParameters, localParameters, programMatrices;
  std::int64_t instructions = 1024, temporaries = 256, parameters = 256, addressRegisters = 1;
  std::int64_t textureCoords, textureUnits, vertexUnits, clipPlanes, lights, vertexAttributes;
};

enum PPKind { PP_VERTEX, PP_FRAGMENT };

enum PPFile : int { PP_FILE_ADDRESS = -1, PP_FILE_ATTRIBUTE, PP_FILE_TEMPORARY, PP_FILE_PARAMETER, PP_FILE_OUTPUT };

// A declared name
struct PPParserIdentifier {
  std::string name;
  PPFile file = PP_FILE_TEMPORARY;
  std::uint32_t base = 0;  // its first register
  std::int64_t size = 1;
  bool isArray = false;
};

// Its parts take the place of a name; one without parameters is an alias.
struct PPParserMacro {
  std::string name, replacement;
  std::vector<std::string> parameters;
};

struct PPParserScope {
  std::unordered_map<std::string_view, PPParserIdentifier*> identifiers;
  std::unordered_map<std::string_view, PPParserMacro*> macros;
  std::int64_t addressRegisters, temporaries;  // declared ones
  PPStream* stream;                            // takes what is found in the scope
};

struct TextCharacter {
  char value;
  std::uint32_t offset;  // in the application's text; what comes from an alias has that of its name
};
// One blank or line end between parts, signs apart from names, and no comments.
using NormalText = std::vector<TextCharacter>;

struct PPParserCounts {
  std::uint32_t instructions, parameters, attributes, outputs, constants;
};

struct PPParser {
  NormalText behind, ahead;            // what was read, and what comes: its next character is the last
  std::uint32_t textSize;              // of the application's text
  std::uint32_t line;                  // from 0
  std::vector<PPParserScope*> scopes;  // names are looked up in the last one only
  PPStream* stream;
  PPParserCounts counts;
  std::uint32_t optionAttributes = 0;  // bound by options, not by the text
  PPLimits limits;
  bool fragment, version2;
  bool macroBody;      // neither a header nor END
  bool transposeRows;  // the rows that a position-invariant program reads are those of the transposed matrix
  std::uint32_t fogOption, precisionOption;  // 0: none
  std::uint8_t textureTargets[16];           // of each image unit that was sampled
  std::unordered_set<std::string> labels;
  std::string errorMessage;
};

PPParser* PPParserCreate(PPKind kind);
void PPParserFree(PPParser* parser);      // but not its stream
void PPParserShutdown(PPParser& parser);  // lets go of everything that it holds
// `normalise`: an application's text, with its header; else it is taken as it stands.
void PPParserAttachString(PPParser& parser, std::string_view text, bool normalise);
void PPParserAttachStream(PPParser& parser, PPStream* stream);  // frees the one that it had
int PPParserParse(PPParser& parser);                            // 0: accepted. Throws std::bad_alloc
std::int32_t PPParserPosition(const PPParser& parser);          // in the application's text

const char* programErrorText(int code);
