// The grammar of ARB program texts, one procedure for each rule. A rule that finds no way on throws, and the part
// read last is what the message names.
#pragma once

#include <unordered_map>
#include <unordered_set>

#include "client/shaders/arb/text_parser.h"
#include "client/shaders/arb/text_parts.h"

// clang-format off
#define PP_ERRORS(X) \
  X(4, VERSION, "missing or invalid version") \
  X(5, OPTION, "unrecognised option") \
  X(6, STATEMENT, "unrecognised statement") \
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

struct TextIdentifier {
  TextFile file;
  std::uint32_t base;
  std::int64_t size = 1;
  bool isArray = false;
};

struct TextMacro {
  std::string replacement;
  std::vector<std::string> parameters;  // none: an alias
};

struct TextScope {
  std::unordered_map<std::string, TextIdentifier> identifiers;
  std::unordered_map<std::string, TextMacro> macros;
  std::int64_t addressRegisters = 0, temporaries = 0;
};

struct InstructionName {
  std::uint32_t opcode;
  bool updatesCondition, saturates;
};

class TextParser {
 public:
  TextParser(std::string_view text, PPKind kind, const PPLimits& limits, bool transposeRows, PPStream& stream);
  PPReport parse();

 private:
  enum Statement { DONE, TEXT_ENDS, NO_STATEMENT };

  // Reading
  const TextPart* next(bool expand);
  TextPart must(bool expand = true);
  bool take(std::string_view text);
  void expect(std::string_view text, PPErrorCode otherwise);
  bool takeWord(std::string_view text);  // the same with aliases
  std::int64_t integer();
  std::int64_t bracketed();
  std::int64_t bracketedOrZero();
  std::uint32_t below(std::int64_t n, std::int64_t limit, PPErrorCode otherwise);
  PPReport report(int code, const char* macro) const;

  // Statements
  void program();
  void option();
  void fragmentOption(std::string_view name);
  Statement statement();
  std::optional<InstructionName> instructionName(std::string_view name) const;
  void declareAddresses();
  void declareTemporaries();
  void declareParameter();
  void declareAlias();
  void declareBinding(TextFile file);
  TextIdentifier& declare(const TextPart& name, TextIdentifier identifier);
  void testName(std::string_view name) const;
  void expandMacro(const TextPart& name);

  // Instructions
  void instruction(const InstructionName& name);
  std::uint32_t destination();
  std::uint32_t addressDestination();
  std::uint32_t writeMask();
  std::uint32_t condition();
  int component(char letter, char beside) const;
  std::uint32_t selection(std::string_view letters, PPErrorCode otherwise) const;
  std::uint32_t operand(bool& scalar);
  std::uint32_t plainOperand(bool& scalar);
  std::uint32_t arrayElement(const TextIdentifier& array);
  std::uint32_t extendedSwizzle();
  std::uint32_t textureOperand();
  std::uint32_t addressRegister();

  // Bindings; each appends to the stream
  std::int64_t parameters(bool array);  // how many
  void parameterElement(bool array);
  void stateElement(bool array);
  void matrixRows(bool array);
  void constant(bool vector);
  void bindParameter(ParameterKind kind, std::uint32_t fields);
  void bindAttribute();
  void bindOutput();
  std::uint32_t face(WordField field);
  std::uint32_t property(std::initializer_list<std::string_view> words);

  TextParts parts_;
  TextScope scope_;
  const PPLimits& limits_;
  const bool fragment_, transposeRows_;
  PPStream& stream_;
  bool version2_ = false;
  std::unordered_set<std::string> labels_;
  std::unordered_map<std::uint32_t, std::uint32_t> textureTargets_;  // by unit
  PPReport macroReport_;
};
