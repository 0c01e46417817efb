/*
 * Runs the parse of a whole program, from the header and options through the statements to END
 * and, in version 2, the branch labels. The text is held as two stacks around a cursor, `behind`
 * and `ahead`, so that parts can be read and put back. Grammar rules throw a PPErrorCode, which
 * PPParserParse turns into a return value and a message. A macro call runs in a child parser that
 * writes to the same stream and borrows the counts and labels. Limits, text and stream must be set
 * before parsing.
 */
#include "client/shaders/arb/text_parser.h"

#include <algorithm>

#include "client/shaders/arb/text_grammar.h"

namespace {

// Applies to the joined text of one macro argument, with the blanks between its parts.
constexpr std::size_t longestArgument = 255;
// Must be larger than the index of any texture target, because PPParserParseTextureSourceVar takes
// such a value as "no target yet".
constexpr std::uint8_t notSampled = 15;

void parseProgram(PPParser& parser) {
  // For a macro's body PPParserExpandMacro has already set `version2`.
  if (!parser.macroBody) {
    std::string header;
    PPParserGetPart(parser, header, false);
    parser.version2 = header == (parser.fragment ? "!!ARBfp2.0" : "!!ARBvp2.0");
    if (!parser.version2 && header != (parser.fragment ? "!!ARBfp1.0" : "!!ARBvp1.0")) throw PP_ERROR_VERSION;
  }
  while (take(parser, "OPTION")) PPParserParseOptionIdentifier(parser);
  PPStatement result;
  do result = PPParserParseStatement(parser);
  while (result == STATEMENT_DONE);
  // A macro's body ends with its text, a program only with END.
  if (parser.macroBody && result == TEXT_ENDS) return;
  if (parser.macroBody || !take(parser, "END")) {
    nextPart(parser, false);  // the message names this part
    throw PP_ERROR_STATEMENT;
  }
  std::string more;
  if (PPParserGetPart(parser, more, false)) throw PP_ERROR_AFTER_END;
  // Branches can jump forward, so labels are resolved once all instructions are known.
  if (parser.version2 && !PPStreamResolveBranches(*parser.stream)) throw PP_ERROR_NO_LABEL;
}

}  // namespace

const char* programErrorText(int code) {
  switch (code) {
#define TEXT(number, name, text) \
  case number:                   \
    return text;
    PP_ERRORS(TEXT)
#undef TEXT
    default:
      return "";
  }
}

PPParser* PPParserCreate(PPKind kind) {
  // Value initialisation sets the counts, flags and stream pointer to zero. The holder frees the
  // parser if creating the scope throws.
  PPHeld<PPParser> parser(new PPParser{}, PPParserFree);
  parser->fragment = kind == PP_FRAGMENT;
  std::ranges::fill(parser->textureTargets, notSampled);
  PPParserAddScope(*parser, PPParserScopeCreate(*parser));
  return parser.release();
}

void PPParserFree(PPParser* parser) {
  PPParserShutdown(*parser);
  delete parser;
}

void PPParserShutdown(PPParser& parser) {
  while (!parser.scopes.empty()) PPParserRemoveScope(parser, parser.scopes.back());
  parser.behind = parser.ahead = {};
}

void PPParserAttachString(PPParser& parser, std::string_view text, bool normalise) {
  // The size before normalisation, because PPParserPosition returns it when no text is left.
  parser.textSize = static_cast<std::uint32_t>(text.size());
  parser.line = 0;
  parser.behind.clear();
  parser.ahead.clear();
  if (normalise)
    parser.ahead = PPParserPreprocessString(text, true);
  else
    for (const char& c : text) parser.ahead.push_back({c, static_cast<std::uint32_t>(&c - text.data())});
  // The next character is then at the back, where it can be removed and put back cheaply.
  std::ranges::reverse(parser.ahead);
}

void PPParserAttachStream(PPParser& parser, PPStream* stream) {
  // The stream that is already attached must not be passed again, since it is freed first.
  if (parser.stream) PPStreamFree(parser.stream);
  parser.stream = stream;
  // Scopes keep their own pointer to the stream, which would otherwise still point to the old one.
  for (PPParserScope* scope : parser.scopes) PPParserScopeAttachStream(*scope, stream);
}

void PPParserInitFromParent(PPParser& child, const PPParser& parent) { child.limits = parent.limits; }
// Used in both directions: into the child before a macro and back into the parent after it.
void PPParserInherit(PPParser& child, const PPParser& parent) { child.counts = parent.counts; }

std::int32_t PPParserPosition(const PPParser& parser) {
  return static_cast<std::int32_t>(parser.ahead.empty() ? parser.textSize : parser.ahead.back().offset);
}

int PPParserParse(PPParser& parser) {
  try {
    parseProgram(parser);
    return 0;
  } catch (const PPErrorCode code) {
    // For an error inside a macro the message has already been copied from the child.
    if (code != PP_MACRO_ERROR) PPParserBuildErrorString(parser, code, nullptr);
    return code;
  }
}

void PPParserBuildErrorString(PPParser& parser, int code, const char* macro) {
  PPParserReturnPart(parser);
  // The line must be taken before the part is read again, since reading also passes the line ends
  // after it.
  const std::uint32_t line = parser.line + 1;
  std::string hint;
  // Leaves the cursor behind the named part, which is the position that PPParserPosition then
  // reports.
  PPParserGetPart(parser, hint, false);
  parser.errorMessage = (macro ? "Error in macro " + std::string(macro) : "Error") + " on line " +
                        std::to_string(line) + ": " + programErrorText(code) + " (hint: '" + hint + "')";
}

void PPParserParseOptionIdentifier(PPParser& parser) {
  const std::string name = nextPart(parser, false);
  if (parser.fragment) {
    // At most one fog mode and one precision hint; the same one can be repeated.
    constexpr std::string_view names[] = {"ARB_fog_exp", "ARB_fog_exp2", "ARB_fog_linear", "ARB_precision_hint_fastest",
                                          "ARB_precision_hint_nicest"};
    const auto* found = std::ranges::find(names, name);
    if (found == std::end(names)) throw PP_ERROR_OPTION;
    const std::uint32_t code = 1 + static_cast<std::uint32_t>(found - names);
    // Codes start at 1 because 0 means none: 1 to 3 are fog modes, 4 and 5 precision hints.
    std::uint32_t& chosen = code <= 3 ? parser.fogOption : parser.precisionOption;
    if (chosen && chosen != code) throw PP_ERROR_OPTION_PAIR;
    chosen = code;
    PPStreamAddOption(*parser.stream, code);
  } else {
    // Binds the matrix rows that fixed-function programs compute the position with.
    if (name != "ARB_position_invariant") throw PP_ERROR_OPTION;
    PPStreamAddOption(*parser.stream, 0);
    bindAttribute(parser, ATTRIBUTE_POSITION);
    // Lets boundRegister skip the position attribute that was bound just now.
    parser.optionAttributes = parser.counts.attributes;
    for (std::uint32_t row = 0; row < 4; row++)
      bindParameter(parser, PARAMETER_MATRIX_ROW, MATRIX_ROW(row) | MATRIX_MODIFIER(parser.transposeRows));
  }
  expect(parser, ";", PP_ERROR_NO_SEMICOLON);
}

// Reads "{ NAME a, b } = { body } ;" after the keyword. At least one parameter is needed, and the
// first "}" ends the body.
void PPParserParseMacroDeclaration(PPParser& parser) {
  PPHeld<PPParserMacro> macro(PPParserMacroCreate(), PPParserMacroFree);
  expect(parser, "{", PP_ERROR_DECLARATION);
  PPParserMacroSetSearchString(*macro, nextPart(parser, false));
  for (std::size_t i = 0;; i++) {
    PPParserMacroSetParamStringsCount(*macro, i + 1);
    PPParserMacroSetParamString(*macro, i, nextPart(parser, false));
    if (take(parser, "}")) break;
    expect(parser, ",", PP_ERROR_NO_COMMA);
  }
  expect(parser, "=", PP_ERROR_DECLARATION);
  expect(parser, "{", PP_ERROR_DECLARATION);
  std::string body;
  while (!take(parser, "}")) {
    body += nextPart(parser, false);
    // Keeps the line ends, so that errors in the expanded body count lines correctly.
    body += parser.behind.back().value;  // the separator: a blank or a line end
  }
  PPParserMacroSetReplaceString(*macro, body);
  expect(parser, ";", PP_ERROR_NO_SEMICOLON);
  // On success the scope owns the macro. Otherwise the holder frees it.
  if (PPParserScopeAddMacro(currentScope(parser), macro.get())) macro.release();
}

void PPParserParseBlock(PPParser& parser) {
  const std::string part = nextPart(parser, false);
  if (part == "START")
    PPParserAddScope(parser, PPParserScopeCreate(parser));
  else if (part == "END" && parser.scopes.size() > 1)
    PPParserRemoveScope(parser, &currentScope(parser));
  else
    throw PP_ERROR_BLOCK;
  expect(parser, ";", PP_ERROR_NO_SEMICOLON);
}

// Parses the expanded body with a separate parser, which writes to the same stream. Declarations in it end with the
// macro.
void PPParserExpandMacro(PPParser& parser, const PPParserMacro& macro) {
  // Starts with one empty argument, so a call without arguments still counts as one.
  std::vector<std::string> arguments(1);
  for (std::string part = nextPart(parser, false); part != ";"; part = nextPart(parser, false)) {
    if (part == ",") {
      arguments.emplace_back();
      continue;
    }
    std::string& argument = arguments.back();
    if (!argument.empty()) argument += ' ';
    argument += part;
    if (argument.size() > longestArgument) throw PP_ERROR_DECLARATION;
  }
  if (arguments.size() != macro.parameters.size()) throw PP_ERROR_ARGUMENTS;

  // Freeing the child leaves the shared stream alone.
  const PPHeld<PPParser> child(PPParserCreate(parser.fragment ? PP_FRAGMENT : PP_VERTEX), PPParserFree);
  child->version2 = parser.version2;
  child->macroBody = true;
  PPParserInitFromParent(*child, parser);
  PPParserInherit(*child, parser);
  // This scope becomes the current one, through which the body sees the names of the caller.
  PPParserAddScope(*child, PPParserScopeCreateFromScope(currentScope(parser)));
  PPParserAttachStream(*child, parser.stream);
  PPParserAttachString(*child, PPParserMacroGetReplaceString(macro, arguments), false);
  // Labels are lent to the child, so that one declared on either side is known on the other.
  child->labels.swap(parser.labels);
  if (const int code = PPParserParse(*child)) {
    // Replaces the message that PPParserParse built with one that names the macro. A nested
    // macro's message is kept.
    if (code != PP_MACRO_ERROR) PPParserBuildErrorString(*child, code, macro.name.c_str());
    parser.errorMessage = child->errorMessage;
    throw PP_MACRO_ERROR;
  }
  child->labels.swap(parser.labels);
  PPParserInherit(parser, *child);
}
