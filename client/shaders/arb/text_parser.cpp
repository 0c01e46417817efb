#include <algorithm>
#include <utility>

#include "client/shaders/arb/text_grammar.h"

namespace {

struct BuiltInMacro {
  const char* name;
  std::vector<std::string> parameters;
  const char* body;
};
const BuiltInMacro builtInMacros[] = {
    {"MVMULT",
     {"dst", "mat", "vec"},
     "DP4 dst.x, mat[0], vec;\nDP4 dst.y, mat[1], vec;\nDP4 dst.z, mat[2], vec;\nDP4 dst.w, mat[3], vec;"},
    {"TMVMULT",
     {"dst", "mat", "vec", "tmp"},
     "MUL tmp, mat[0], vec.x;\nMAD tmp, mat[1], vec.y, tmp;\nMAD tmp, mat[2], vec.z, tmp;\n"
     "MAD dst, mat[3], vec.w, tmp;\n"},
};

constexpr std::size_t longestArgument = 255;

PPParserScope PPParserScopeCreate() {
  PPParserScope scope;
  for (const BuiltInMacro& macro : builtInMacros) scope.macros[macro.name] = {macro.body, macro.parameters};
  return scope;
}

// The body with the arguments in the parameters' places, line by line.
std::string PPParserMacroGetReplaceString(const PPParserMacro& macro, const std::vector<std::string>& arguments) {
  std::string body;
  TextParts words(macro.replacement, false);
  std::uint32_t line = 0;
  while (const TextPart* word = words.read()) {
    for (; line < word->line; line++) body += '\n';
    const auto parameter = std::ranges::find(macro.parameters, word->text);
    body += parameter == macro.parameters.end()
                ? std::string(word->text)
                : arguments[static_cast<std::size_t>(parameter - macro.parameters.begin())];
    body += ' ';
  }
  return body;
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

PPParser::PPParser(PPKind kind, const PPLimits& limits, bool transposeRows, PPStream& stream)
    : limits_(limits), fragment_(kind == PP_FRAGMENT), transposeRows_(transposeRows), stream_(stream) {
  PPParserAddScope(PPParserScopeCreate());
}

TextParts PPParser::PPParserAttachString(std::string_view text, bool header) {
  return std::exchange(parts_, TextParts(text, header));
}

const TextPart* PPParser::PPParserGetPart(bool expand) {
  const TextPart* part = parts_.read();
  if (!part || !expand) return part;
  const auto macro = scope().macros.find(std::string(part->text));
  if (macro == scope().macros.end() || !macro->second.parameters.empty()) return part;
  parts_.replaceLast(macro->second.replacement);
  return parts_.read();
}

TextPart PPParser::must(bool expand) {
  const TextPart* part = PPParserGetPart(expand);
  if (!part) throw PP_ERROR_TEXT_END;
  return *part;
}

bool PPParser::take(std::string_view text) {
  const TextPart* part = PPParserGetPart(false);
  if (part && *part == text) return true;
  if (part) parts_.PPParserReturnPart();
  return false;
}

void PPParser::expect(std::string_view text, PPErrorCode otherwise) {
  if (!(must(false) == text)) throw otherwise;
}

bool PPParser::takeWord(std::string_view text) {
  const TextPart* part = PPParserGetPart(true);
  if (part && *part == text) return true;
  if (part) parts_.PPParserReturnPart();
  return false;
}

std::int64_t PPParser::PPParserGetInteger() {
  const std::optional<std::int64_t> n = wholeInteger(must().text);
  if (!n) throw PP_ERROR_NUMBER;
  if (*n < 0) throw PP_ERROR_INDEX;
  return *n;
}

std::int64_t PPParser::PPParserParseArray() {
  expect("[", PP_ERROR_ARRAY);
  const std::int64_t n = PPParserGetInteger();
  expect("]", PP_ERROR_ARRAY);
  return n;
}

std::int64_t PPParser::PPParserParseDefaultArray() {
  if (!take("[")) return 0;
  parts_.PPParserReturnPart();
  return PPParserParseArray();
}

std::uint32_t PPParser::below(std::int64_t n, std::int64_t limit, PPErrorCode otherwise) {
  if (n >= limit) throw otherwise;
  return static_cast<std::uint32_t>(n);
}

PPReport PPParser::PPParserBuildErrorString(int code, const char* macro) const {
  const TextPart* hint = parts_.last();
  std::string message = macro ? "Error in macro " + std::string(macro) + " on line " : "Error on line ";
  message += std::to_string((hint ? hint->line : 0) + 1) + ": " + programErrorText(code) + " (hint: '";
  if (hint) message += hint->text;
  return {code, static_cast<std::int32_t>(parts_.nextOffset()), message + "')"};
}

PPReport PPParser::parse() {
  try {
    program();
    return {};
  } catch (const PPErrorCode code) {
    if (code != PP_MACRO_ERROR) return PPParserBuildErrorString(code, nullptr);
    macroReport_.position = static_cast<std::int32_t>(parts_.nextOffset());
    return macroReport_;
  }
}

void PPParser::program() {
  const TextPart* header = PPParserGetPart(false);
  version2_ = header && *header == (fragment_ ? "!!ARBfp2.0" : "!!ARBvp2.0");
  if (!version2_ && !(header && *header == (fragment_ ? "!!ARBfp1.0" : "!!ARBvp1.0"))) throw PP_ERROR_VERSION;
  while (take("OPTION")) PPParserParseOptionIdentifier();
  for (;;) {
    const Statement result = PPParserParseStatement();
    if (result == TEXT_ENDS) throw PP_ERROR_TEXT_END;
    if (result == NO_STATEMENT) break;
  }
  expect("END", PP_ERROR_STATEMENT);
  if (PPParserGetPart(false)) throw PP_ERROR_AFTER_END;
  if (version2_ && !PPStreamResolveBranches(stream_)) throw PP_ERROR_NO_LABEL;
}

void PPParser::PPParserParseOptionIdentifier() {
  const TextPart name = must(false);
  if (fragment_) {
    fragmentOption(name.text);
    return expect(";", PP_ERROR_NO_SEMICOLON);
  }
  // The position comes from the same four rows that fixed function uses.
  if (!(name == "ARB_position_invariant")) throw PP_ERROR_OPTION;
  PPStreamAddOption(stream_, 0);
  PPStreamAddAttribBinding(stream_, ATTRIBUTE_POSITION);
  for (std::uint32_t row = 0; row < 4; row++)
    bindParameter(PARAMETER_MATRIX_ROW, MATRIX_ROW(row) | MATRIX_MODIFIER(transposeRows_));
  expect(";", PP_ERROR_NO_SEMICOLON);
}

// One kind of fog and one hint at most; the same one may be named again.
void PPParser::fragmentOption(std::string_view name) {
  constexpr std::string_view names[] = {"ARB_fog_exp", "ARB_fog_exp2", "ARB_fog_linear", "ARB_precision_hint_fastest",
                                        "ARB_precision_hint_nicest"};
  const auto* found = std::ranges::find(names, name);
  if (found == std::end(names)) throw PP_ERROR_OPTION;
  const std::uint32_t code = 1 + static_cast<std::uint32_t>(found - names);
  for (const std::uint32_t word : stream_.options) {
    const std::uint32_t other = OPTION_CODE.of(word);
    if (other != code && (other <= 3) == (code <= 3)) throw PP_ERROR_OPTION_PAIR;
  }
  PPStreamAddOption(stream_, code);
}

void PPParser::PPParserParseMacroDeclaration() {
  expect("{", PP_ERROR_DECLARATION);
  const std::string name(must(false).text);
  PPParserMacro macro;
  for (;;) {
    macro.parameters.emplace_back(must(false).text);
    const TextPart part = must(false);
    if (part == "}") break;
    if (!(part == ",")) throw PP_ERROR_NO_COMMA;
  }
  expect("=", PP_ERROR_DECLARATION);
  expect("{", PP_ERROR_DECLARATION);
  std::uint32_t line = parts_.last()->line;
  for (TextPart part = must(false); !(part == "}"); part = must(false)) {
    for (; line < part.line; line++) macro.replacement += '\n';
    macro.replacement.append(part.text) += ' ';
  }
  expect(";", PP_ERROR_NO_SEMICOLON);
  scope().macros.try_emplace(name, std::move(macro));
}

void PPParser::PPParserParseBlock() {
  const TextPart part = must(false);
  if (part == "START")
    PPParserAddScope(PPParserScopeCreate());
  else if (part == "END" && scopes_.size() > 1)
    PPParserRemoveScope();
  else
    throw PP_ERROR_BLOCK;
  expect(";", PP_ERROR_NO_SEMICOLON);
}

// The body is read like a text of its own; what it declares is gone after it.
void PPParser::PPParserExpandMacro(const TextPart& name) {
  const std::string macroName(name.text);
  const PPParserMacro macro = scope().macros.at(macroName);
  std::vector<std::string> arguments(1);
  for (TextPart part = must(false); !(part == ";"); part = must(false)) {
    if (part == ",") {
      arguments.emplace_back();
      continue;
    }
    std::string& argument = arguments.back();
    if (!argument.empty()) argument += ' ';
    argument += part.text;
    if (argument.size() > longestArgument) throw PP_ERROR_DECLARATION;
  }
  if (arguments.size() != macro.parameters.size()) throw PP_ERROR_ARGUMENTS;

  TextParts outer = PPParserAttachString(PPParserMacroGetReplaceString(macro, arguments), false);
  PPParserAddScope(scope());
  try {
    Statement result;
    do result = PPParserParseStatement();
    while (result == DONE);
    if (result == NO_STATEMENT) {
      must(false);
      throw PP_ERROR_STATEMENT;
    }
  } catch (const PPErrorCode code) {
    if (code != PP_MACRO_ERROR) macroReport_ = PPParserBuildErrorString(code, macroName.c_str());
    macroReport_.code = PP_MACRO_ERROR;
    parts_ = std::move(outer);
    throw PP_MACRO_ERROR;
  }
  parts_ = std::move(outer);
  PPParserRemoveScope();
}

PPReport PPParserParse(std::string_view text, PPKind kind, const PPLimits& limits, bool transposeRows,
                       PPStream& stream) {
  PPParser parser(kind, limits, transposeRows, stream);
  parser.PPParserAttachString(text, true);
  return parser.parse();
}
