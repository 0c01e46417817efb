// The grammar of ARB program texts, one procedure for each rule. A rule that finds no way on throws, and the part
// read last is what the message names.
#pragma once

#include <array>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "client/shaders/arb/text_parser.h"
#include "client/shaders/arb/text_parts.h"

// clang-format off
#define PP_ERRORS(X) \
  X(4, VERSION, "missing or invalid version") \
  X(5, OPTION, "unrecognised option") \
  X(6, STATEMENT, "unrecognised statement") \
  X(7, BLOCK, "unrecognised block parameter") \
  X(8, LATE_OPTION, "unexpected option") \
  X(9, AFTER_END, "unexpected statement") \
  X(10, DECLARATION, "malformed declaration") \
  X(11, ARRAY, "malformed array specifier") \
  X(12, MASK, "malformed destination mask") \
  X(13, SWIZZLE, "malformed source swizzle") \
  X(14, TEXTURE, "malformed source texture") \
  X(15, EXTENDED_SWIZZLE, "malformed extended swizzle code") \
  X(16, CONDITION, "invalid condition mask") \
  X(17, COORDINATE, "invalid texture coordinate plane") \
  X(18, NAME, "invalid identifier name") \
  X(19, ATTRIBUTE_PAIR, "invalid attribute pair") \
  X(20, NOT_SCALAR, "invalid swizzle for scalar op") \
  X(21, NUMBER, "invalid number") \
  X(22, NOT_ADDRESS, "invalid address identifier") \
  X(23, SOURCE, "invalid source identifier") \
  X(24, DESTINATION, "invalid dest identifier") \
  X(25, NO_DESTINATION, "undefined destination identifier") \
  X(26, NO_SOURCE, "undefined source identifier") \
  X(27, NO_LABEL, "undefined branch label") \
  X(28, NAME_TAKEN, "an identifier with this name already exists") \
  X(29, LABEL_TAKEN, "duplicate branch label") \
  X(30, NO_SEMICOLON, "missing semicolon") \
  X(31, NO_COMMA, "missing comma") \
  X(32, NOT_ARRAY, "identifier is not an array") \
  X(33, IS_ARRAY, "identifier is an array") \
  X(35, INDEX, "out of range array index") \
  X(36, OFFSET, "out of range indirect offset") \
  X(37, ELEMENTS, "incorrect array component count") \
  X(38, ARGUMENTS, "incorrect argument count for macro") \
  X(39, OPTION_PAIR, "conflicting option specification") \
  X(40, TARGET, "conflicting texture target") \
  X(42, TEXT_END, "unexpected end of program") \
  X(43, ENV_LIMIT, "program env limit exceeded") \
  X(44, LOCAL_LIMIT, "program local limit exceeded") \
  X(45, MATRIX_LIMIT, "program matrices limit exceeded") \
  X(47, INSTRUCTION_LIMIT, "program instruction count exceeded") \
  X(48, TEMPORARY_LIMIT, "program temporary count exceeded") \
  X(49, PARAMETER_LIMIT, "program parameter count exceeded") \
  X(50, ATTRIBUTE_LIMIT, "program attribute count exceeded") \
  X(51, OUTPUT_LIMIT, "program attribute count exceeded") \
  X(52, ADDRESS_LIMIT, "program address registers limit exceeded") \
  X(53, TEXTURE_LIMIT, "texture unit limit exceeded") \
  X(54, VERTEX_UNIT_LIMIT, "vertex unit limit exceeded") \
  X(56, CLIP_PLANE_LIMIT, "clip plane limit exceeded") \
  X(57, LIGHT_LIMIT, "light limit exceeded") \
  X(58, GENERIC_LIMIT, "vertex attribute limit exceeded")
// clang-format on

enum PPErrorCode : int {
  PP_MACRO_ERROR = 2,  // the message is written already
#define CODE(number, name, text) PP_ERROR_##name = number,
  PP_ERRORS(CODE)
#undef CODE
};

enum TextFile : int { TEXT_ADDRESS = -1, TEXT_ATTRIBUTE, TEXT_TEMPORARY, TEXT_PARAMETER, TEXT_OUTPUT };

struct PPParserIdentifier {
  TextFile file;
  std::uint32_t base;
  std::int64_t size = 1;
  bool isArray = false;
};

struct PPParserMacro {
  std::string replacement;
  std::vector<std::string> parameters;  // none: an alias
};

struct PPParserScope {
  std::unordered_map<std::string, PPParserIdentifier> identifiers;
  std::unordered_map<std::string, PPParserMacro> macros;
  std::int64_t addressRegisters = 0, temporaries = 0;
};

struct InstructionName {
  std::uint32_t opcode;
  bool updatesCondition, saturates;
};

class PPParser {
 public:
  PPParser(PPKind kind, const PPLimits& limits, bool transposeRows, PPStream& stream);
  PPReport parse();

  // The parser reads from this text now. Returns what it had not read of the one before.
  TextParts PPParserAttachString(std::string_view text, bool header);
  enum Statement { DONE, TEXT_ENDS, NO_STATEMENT };
  Statement PPParserParseStatement();

  // Parts of the language that no text reaches: "{ name parameters } = { body } ;", and "START ;" or "END ;" around
  // names of their own.
  void PPParserParseMacroDeclaration();
  void PPParserParseBlock();

 private:
  // Reading
  const TextPart* PPParserGetPart(bool expand);
  TextPart must(bool expand = true);
  bool take(std::string_view text);
  void expect(std::string_view text, PPErrorCode otherwise);
  bool takeWord(std::string_view text);  // the same with aliases
  std::int64_t PPParserGetInteger();
  std::int64_t PPParserParseArray();
  std::int64_t PPParserParseDefaultArray();
  std::uint32_t below(std::int64_t n, std::int64_t limit, PPErrorCode otherwise);
  PPReport PPParserBuildErrorString(int code, const char* macro) const;

  // Statements
  void program();
  void PPParserParseOptionIdentifier();
  void fragmentOption(std::string_view name);
  std::optional<InstructionName> instructionName(std::string_view name) const;
  void PPParserParseAddressDeclaration();
  void PPParserParseTempDeclaration();
  void PPParserParseParameterDeclaration();
  void PPParserParseAliasDeclaration();
  void declareBinding(TextFile file);
  PPParserIdentifier& declare(const TextPart& name, PPParserIdentifier identifier);
  void testName(std::string_view name) const;
  void PPParserParseLabel(std::string_view name);
  void PPParserExpandMacro(const TextPart& name);

  // Instructions
  void PPParserParseOperation(const InstructionName& name);
  std::uint32_t PPParserParseDestination();
  std::uint32_t PPParserParseAddressDestination();
  std::uint32_t PPParserParseDestinationMask();
  std::uint32_t PPParserParseBranchCondition();
  int component(char letter, char beside) const;
  std::uint32_t PPParserParseSourceSwizzle(std::string_view letters, PPErrorCode otherwise) const;
  std::uint32_t PPParserParseSwizzleSourceVar(bool& scalar);
  std::uint32_t PPParserParseSourceVar(bool& scalar);
  std::uint32_t PPParserParseIndirectArray(const PPParserIdentifier& array);
  std::uint32_t PPParserParseSwizzleCode();
  std::uint32_t PPParserParseTextureSourceVar();
  std::uint32_t PPParserParseAddressSourceVar();

  // Bindings; each appends to the stream
  std::int64_t PPParserParseParamBinding(bool array);  // how many
  void parameterElement(bool array);
  void stateElement(bool array);
  void matrixRows(bool array);
  // Both numbers of [first .. last]; only an array can have a second one.
  std::pair<std::int64_t, std::int64_t> PPParserParseRangeArray(bool array);
  void constant(bool vector);
  void PPParserGetScalars(std::array<float, 4>& values);  // one to four
  void bindParameter(ParameterKind kind, std::uint32_t fields);
  void testParameterRoom() const;
  void PPParserParseAttributeBinding();
  void PPParserParseOutputBinding();
  std::uint32_t face(WordField field);
  std::uint32_t property(std::initializer_list<std::string_view> words);

  // Names are looked up in the last scope only.
  PPParserScope& scope() { return scopes_.back(); }
  const PPParserScope& scope() const { return scopes_.back(); }
  void PPParserAddScope(PPParserScope scope) { scopes_.push_back(std::move(scope)); }
  void PPParserRemoveScope() { scopes_.pop_back(); }

  TextParts parts_;
  std::vector<PPParserScope> scopes_;
  const PPLimits& limits_;
  const bool fragment_, transposeRows_;
  PPStream& stream_;
  bool version2_ = false;
  std::unordered_set<std::string> labels_;
  std::unordered_map<std::uint32_t, std::uint32_t> textureTargets_;  // by unit
  PPReport macroReport_;
};
