// Parser for ARB program texts. The driver uses it for vertex programs. Fragment programs have a separate parser, whose
// result is the record that the chip's code needs.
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

// Limits of a program. The parsed program has fields of 10 bits for instructions, 8 for temporaries and 1 for address
// registers, which the limits must fit.
struct PPLimits {
  std::int64_t envParameters, localParameters, programMatrices;
  std::int64_t instructions = 1024, temporaries = 256, parameters = 256, addressRegisters = 1;
  std::int64_t textureCoords, textureUnits, vertexUnits, clipPlanes, lights, vertexAttributes;
};

enum PPKind { PP_VERTEX, PP_FRAGMENT };

enum PPFile : int { PP_FILE_ADDRESS = -1, PP_FILE_ATTRIBUTE, PP_FILE_TEMPORARY, PP_FILE_PARAMETER, PP_FILE_OUTPUT };

// A declared variable
struct PPParserIdentifier {
  std::string name;
  PPFile file = PP_FILE_TEMPORARY;
  std::uint32_t base = 0;  // first register
  std::int64_t size = 1;
  bool isArray = false;
};

// A name that is replaced by other parts. Without parameters it is an alias.
struct PPParserMacro {
  std::string name, replacement;
  std::vector<std::string> parameters;
};

struct PPParserScope {
  std::unordered_map<std::string_view, PPParserIdentifier*> identifiers;
  std::unordered_map<std::string_view, PPParserMacro*> macros;
  std::int64_t addressRegisters, temporaries;  // number of declared ones
  PPStream* stream;                            // gets the declarations and instructions of the scope
};

struct TextCharacter {
  char value;
  std::uint32_t offset;  // in the application's text; text from an alias has the offset of its name
};
// A text without comments, in which a blank or line end separates all parts, also operators and names.
using NormalText = std::vector<TextCharacter>;

struct PPParserCounts {
  std::uint32_t instructions, parameters, attributes, outputs, constants;
};

struct PPParser {
  NormalText behind, ahead;            // text before and after the cursor; `ahead` is reversed
  std::uint32_t textSize;              // of the application's text
  std::uint32_t line;                  // from 0
  std::vector<PPParserScope*> scopes;  // only the last one is searched
  PPStream* stream;
  PPParserCounts counts;
  std::uint32_t optionAttributes = 0;  // number of attributes bound by options
  PPLimits limits;
  bool fragment, version2;
  bool macroBody;                            // parses a macro's body, which has no header and no END
  bool transposeRows;                        // position-invariant programs read the rows of the transposed matrix
  std::uint32_t fogOption, precisionOption;  // 0: none
  std::uint8_t textureTargets[16];           // by image unit
  std::unordered_set<std::string> labels;
  std::string errorMessage;
};

PPParser* PPParserCreate(PPKind kind);
void PPParserFree(PPParser* parser);      // does not free its stream
void PPParserShutdown(PPParser& parser);  // frees its scopes and text
// `normalise`: an application's text, with header. Else the text is already normalised.
void PPParserAttachString(PPParser& parser, std::string_view text, bool normalise);
void PPParserAttachStream(PPParser& parser, PPStream* stream);  // frees the previous one
int PPParserParse(PPParser& parser);                            // 0: no error. Throws std::bad_alloc
std::int32_t PPParserPosition(const PPParser& parser);          // position of the error in the application's text

const char* programErrorText(int code);
