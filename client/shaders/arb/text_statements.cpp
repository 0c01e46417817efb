#include <algorithm>
#include <span>

#include "client/shaders/arb/text_grammar.h"

namespace {

enum OperandForm : std::uint8_t {
  VECTORS,
  SCALARS,
  SWIZZLED,
  TEXTURED,
  KILLING,
  ADDRESS_SCALAR,
  ADDRESS,
  ADDRESS_NAME,
  BRANCH,
  RETURN,
};

// Which programs know an instruction.
enum ProgramKinds : std::uint8_t { VERTEX = 1, VERTEX2 = 2, FRAGMENT = 4, ALL = 7 };

struct MnemonicRow {
  const char* name;
  std::uint32_t opcode;
  std::uint32_t sources;
  OperandForm form = VECTORS;
  std::uint8_t kinds = ALL;
};

constexpr MnemonicRow mnemonics[] = {
    {"MOV", 0, 1},
    {"LIT", 1, 1},
    {"ABS", 2, 1},
    {"FRC", 3, 1},
    {"FLR", 4, 1},
    {"RCP", 6, 1, SCALARS},
    {"RSQ", 7, 1, SCALARS},
    {"EX2", 9, 1, SCALARS},
    {"EXP", 10, 1, SCALARS, VERTEX},
    {"LG2", 11, 1, SCALARS},
    {"LOG", 12, 1, SCALARS, VERTEX},
    {"ADD", 16, 2},
    {"SUB", 17, 2},
    {"MUL", 18, 2},
    {"DP3", 19, 2},
    {"DP4", 20, 2},
    {"DPH", 21, 2},
    {"DST", 22, 2},
    {"MIN", 23, 2},
    {"MAX", 24, 2},
    {"XPD", 25, 2},
    {"SLT", 31, 2},
    {"SGE", 28, 2},
    {"POW", 34, 2, SCALARS},
    {"MAD", 37, 3},
    {"SWZ", 38, 2, SWIZZLED},
    {"ARL", 42, 1, ADDRESS_SCALAR, VERTEX},
    {"SSG", 5, 1, VECTORS, VERTEX2},
    {"COS", 15, 1, SCALARS, VERTEX2 | FRAGMENT},
    {"RCC", 8, 1, SCALARS, VERTEX2},
    {"SEQ", 27, 2, VECTORS, VERTEX2},
    {"SFL", 33, 2, VECTORS, VERTEX2},
    {"SGT", 29, 2, VECTORS, VERTEX2},
    {"SLE", 30, 2, VECTORS, VERTEX2},
    {"SNE", 32, 2, VECTORS, VERTEX2},
    {"STR", 26, 2, VECTORS, VERTEX2},
    {"ARR", 43, 1, ADDRESS, VERTEX2},
    {"ARA", 44, 1, ADDRESS_NAME, VERTEX2},
    {"BRA", 45, 0, BRANCH, VERTEX2},
    {"CAL", 46, 0, BRANCH, VERTEX2},
    {"RET", 47, 0, RETURN, VERTEX2},
    {"SIN", 14, 1, SCALARS, FRAGMENT},
    {"SCS", 13, 1, SCALARS, FRAGMENT},
    {"CMP", 36, 3, VECTORS, FRAGMENT},
    {"LRP", 35, 3, VECTORS, FRAGMENT},
    {"TEX", 39, 2, TEXTURED, FRAGMENT},
    {"TXB", 41, 2, TEXTURED, FRAGMENT},
    {"TXP", 40, 2, TEXTURED, FRAGMENT},
    {"KIL", 48, 1, KILLING, FRAGMENT},
};

constexpr std::string_view vpDclList[] = {"program", "result", "state",  "vertex", "OPTION", "ADDRESS",
                                          "TEMP",    "PARAM",  "ATTRIB", "OUTPUT", "ALIAS",  "END"};
constexpr std::string_view fpDclList[] = {"program", "result", "state",  "fragment", "texture", "OPTION",
                                          "TEMP",    "PARAM",  "ATTRIB", "OUTPUT",   "ALIAS",   "END"};

constexpr std::uint32_t identitySelect = 0xE4;

const MnemonicRow& rowOf(std::uint32_t opcode) { return *std::ranges::find(mnemonics, opcode, &MnemonicRow::opcode); }

}  // namespace

// ---- Declarations

// A fourth letter C makes an instruction of the second version update the condition codes; flow control has none. In
// fragment programs _SAT may follow.
std::optional<InstructionName> PPParser::instructionName(std::string_view name) const {
  InstructionName found{};
  if (fragment_ && name.ends_with("_SAT")) {
    found.saturates = true;
    name.remove_suffix(4);
  }
  found.updatesCondition = version2_ && name.size() == 4 && name[3] == 'C';
  if (name.size() != 3 && !found.updatesCondition) return {};
  const unsigned kinds = fragment_ ? unsigned{FRAGMENT} : version2_ ? VERTEX | VERTEX2 : unsigned{VERTEX};
  for (const MnemonicRow& row : mnemonics) {
    if (name.substr(0, 3) != row.name || !(row.kinds & kinds)) continue;
    if ((found.updatesCondition || found.saturates) &&
        (row.form == BRANCH || row.form == RETURN || row.form == KILLING))
      continue;
    found.opcode = row.opcode;
    return found;
  }
  return {};
}

PPParser::Statement PPParser::PPParserParseStatement() {
  const TextPart* read = PPParserGetPart(false);
  if (!read) return TEXT_ENDS;
  const TextPart part = *read;
  if (!fragment_ && part == "ADDRESS") return PPParserParseAddressDeclaration(), DONE;
  if (part == "TEMP") return PPParserParseTempDeclaration(), DONE;
  if (part == "PARAM") return PPParserParseParameterDeclaration(), DONE;
  if (part == "ATTRIB") return declareBinding(TEXT_ATTRIBUTE), DONE;
  if (part == "OUTPUT") return declareBinding(TEXT_OUTPUT), DONE;
  if (part == "ALIAS") return PPParserParseAliasDeclaration(), DONE;
  if (const auto name = instructionName(part.text)) return PPParserParseOperation(*name), DONE;
  if (version2_ && take(":")) return PPParserParseLabel(part.text), DONE;
  if (scope().macros.contains(std::string(part.text))) return PPParserExpandMacro(part), DONE;
  if (part == "OPTION") throw PP_ERROR_LATE_OPTION;
  parts_.PPParserReturnPart();
  return NO_STATEMENT;
}

void PPParser::PPParserParseLabel(std::string_view name) {
  if (!labels_.emplace(name).second) throw PP_ERROR_LABEL_TAKEN;
  PPStreamAddLabel(stream_, std::string(name));
}

void PPParser::testName(std::string_view name) const {
  const std::span<const std::string_view> reserved = fragment_ ? fpDclList : vpDclList;
  if (std::ranges::find(reserved, name) != reserved.end() || instructionName(name)) throw PP_ERROR_NAME;
}

PPParserIdentifier& PPParser::declare(const TextPart& name, PPParserIdentifier identifier) {
  testName(name.text);
  const auto [place, added] = scope().identifiers.emplace(name.text, identifier);
  if (!added) throw PP_ERROR_NAME_TAKEN;
  return place->second;
}

void PPParser::PPParserParseAddressDeclaration() {
  std::int64_t& count = scope().addressRegisters;
  for (;;) {
    // The number has one bit; beyond the limit it no longer matters, the text is refused at its semicolon.
    declare(must(false), {TEXT_ADDRESS, static_cast<std::uint32_t>(count++) & 1});
    const TextPart part = must(false);
    if (part == ";") break;
    if (!(part == ",")) throw PP_ERROR_NO_COMMA;
  }
  if (count > limits_.addressRegisters) throw PP_ERROR_ADDRESS_LIMIT;
  PPStreamAddAddressUsage(stream_, count);
}

void PPParser::PPParserParseTempDeclaration() {
  std::int64_t& count = scope().temporaries;
  for (;;) {
    PPParserIdentifier& identifier =
        declare(must(false), {TEXT_TEMPORARY, static_cast<std::uint32_t>(std::min(count, std::int64_t{1} << 30))});
    if (take("[")) {
      identifier.isArray = true;
      identifier.size = PPParserGetInteger();
      expect("]", PP_ERROR_ARRAY);
    }
    count += identifier.size;
    const TextPart part = must(false);
    if (part == ";") break;
    if (!(part == ",")) throw PP_ERROR_NO_COMMA;
  }
  if (count > limits_.temporaries) throw PP_ERROR_TEMPORARY_LIMIT;
  PPStreamAddTempUsage(stream_, count);
}

void PPParser::PPParserParseParameterDeclaration() {
  const TextPart name = must(false);
  PPParserIdentifier& identifier =
      declare(name, {TEXT_PARAMETER, static_cast<std::uint32_t>(stream_.parameters.size())});
  std::int64_t size = 0;
  if (take("[")) {
    identifier.isArray = true;
    if (!take("]")) {
      size = PPParserGetInteger();
      expect("]", PP_ERROR_ARRAY);
    }
  }
  expect("=", PP_ERROR_DECLARATION);
  identifier.size = PPParserParseParamBinding(identifier.isArray);
  if (size && size != identifier.size) throw PP_ERROR_ELEMENTS;
  expect(";", PP_ERROR_DECLARATION);
}

void PPParser::declareBinding(TextFile file) {
  const std::size_t slot = file == TEXT_OUTPUT ? stream_.outputs.size() : stream_.attributes.size();
  declare(must(false), {file, static_cast<std::uint32_t>(slot)});
  expect("=", PP_ERROR_DECLARATION);
  file == TEXT_OUTPUT ? PPParserParseOutputBinding() : PPParserParseAttributeBinding();
  expect(";", PP_ERROR_DECLARATION);
}

// The value's own aliases are resolved here and now, so its length is the most that a use can add to the text.
void PPParser::PPParserParseAliasDeclaration() {
  const std::string name(must(false).text);
  expect("=", PP_ERROR_DECLARATION);
  std::string value;
  for (TextPart part = must(); !(part == ";"); part = must()) {
    value.append(part.text) += ' ';
    if (value.size() > 255) throw PP_ERROR_DECLARATION;
  }
  if (value.empty()) throw PP_ERROR_DECLARATION;
  scope().macros.try_emplace(name, PPParserMacro{value, {}});
}

// ---- Instructions

void PPParser::PPParserParseOperation(const InstructionName& name) {
  const MnemonicRow& row = rowOf(name.opcode);
  PPOperation operation;
  switch (row.form) {
    case BRANCH:
      operation.label = must(false).text;
      operation.destination = PPParserParseBranchCondition();
      break;
    case RETURN:
      operation.destination = PPParserParseBranchCondition();
      break;
    case KILLING:
      break;
    case ADDRESS_SCALAR:
    case ADDRESS:
    case ADDRESS_NAME:
      operation.destination = PPParserParseAddressDestination();
      break;
    default:
      operation.destination = PPParserParseDestination();
  }
  for (std::uint32_t i = 0; i < row.sources; i++) {
    if (row.form != KILLING) expect(",", PP_ERROR_NO_COMMA);
    bool scalar = false;
    if (row.form == SWIZZLED)
      operation.source[i] = i ? PPParserParseSwizzleCode() : PPParserParseSourceVar(scalar);
    else if (row.form == TEXTURED && i)
      operation.source[i] = PPParserParseTextureSourceVar();
    else if (row.form == ADDRESS_NAME)
      operation.source[i] = REGISTER(PPParserParseAddressSourceVar());
    else
      operation.source[i] = PPParserParseSwizzleSourceVar(scalar);
    if (!scalar && (row.form == SCALARS || (row.form == ADDRESS_SCALAR && !version2_))) throw PP_ERROR_NOT_SCALAR;
  }
  expect(";", PP_ERROR_NO_SEMICOLON);
  if (static_cast<std::int64_t>(stream_.operations.size()) >= limits_.instructions) throw PP_ERROR_INSTRUCTION_LIMIT;
  operation.operation = OPCODE(name.opcode) | UPDATES_CONDITION(name.updatesCondition) | SATURATES(name.saturates) |
                        SOURCE_COUNT(row.sources);
  PPStreamAddOperation(stream_, std::move(operation));
}

std::uint32_t PPParser::PPParserParseDestination() {
  const TextPart part = must();
  const auto found = scope().identifiers.find(std::string(part.text));
  std::uint32_t word;
  if (found != scope().identifiers.end()) {
    const PPParserIdentifier& identifier = found->second;
    if (identifier.file != TEXT_TEMPORARY && identifier.file != TEXT_OUTPUT) throw PP_ERROR_DESTINATION;
    std::uint32_t element = 0;
    const bool indexed = take("[");
    if (indexed != identifier.isArray) throw indexed ? PP_ERROR_NOT_ARRAY : PP_ERROR_IS_ARRAY;
    if (indexed) {
      element = below(PPParserGetInteger(), identifier.size, PP_ERROR_INDEX);
      expect("]", PP_ERROR_ARRAY);
    }
    word = REGISTER(identifier.base + element) | DESTINATION_FILE(static_cast<std::uint32_t>(identifier.file));
  } else {
    if (!(part == "result")) throw PP_ERROR_NO_DESTINATION;
    parts_.PPParserReturnPart();
    word = REGISTER(static_cast<std::uint32_t>(stream_.outputs.size())) | DESTINATION_FILE(TEXT_OUTPUT);
    PPParserParseOutputBinding();
  }
  word |= take(".") ? PPParserParseDestinationMask() : WRITE_MASK(15);
  return word | PPParserParseBranchCondition();
}

std::uint32_t PPParser::PPParserParseAddressDestination() {
  const TextPart part = must();
  const auto found = scope().identifiers.find(std::string(part.text));
  if (found == scope().identifiers.end()) throw PP_ERROR_NO_DESTINATION;
  if (found->second.file != TEXT_ADDRESS) throw PP_ERROR_NOT_ADDRESS;
  const std::uint32_t word = REGISTER(found->second.base);
  if (version2_) {
    const std::uint32_t mask = take(".") ? PPParserParseDestinationMask() : WRITE_MASK(15);
    return word | mask | PPParserParseBranchCondition();
  }
  expect(".", PP_ERROR_MASK);
  expect("x", PP_ERROR_MASK);
  return word | WRITE_MASK(8);
}

std::uint32_t PPParser::PPParserParseDestinationMask() {
  std::uint32_t mask = 0;
  const std::string_view letters = must(false).text;
  for (const char letter : letters) {
    const int place = component(letter, letters[0]);
    if (place < 0 || mask & 8u >> place) throw PP_ERROR_MASK;
    mask |= 8u >> place;
  }
  return WRITE_MASK(mask);
}

std::uint32_t PPParser::PPParserParseBranchCondition() {
  if (!version2_ || !take("(")) return 0;
  constexpr std::string_view names[] = {"TR", "EQ", "GE", "GT", "LE", "LT", "NE", "FL"};
  const auto* name = std::ranges::find(names, must(false).text);
  if (name == std::end(names)) throw PP_ERROR_CONDITION;
  std::uint32_t word = CONDITION(static_cast<std::uint32_t>(name - names));
  if (take(".")) word |= CONDITION_SELECT(PPParserParseSourceSwizzle(must(false).text, PP_ERROR_CONDITION));
  expect(")", PP_ERROR_CONDITION);
  return word;
}

// The place of a letter, or -1. Fragment programs have a second set of names, but not beside the first.
int PPParser::component(char letter, char beside) const {
  constexpr std::string_view positions = "xyzw", colours = "rgba";
  const bool colour = fragment_ && colours.find(beside) != colours.npos;
  const std::size_t place = (colour ? colours : positions).find(letter);
  return place == positions.npos ? -1 : static_cast<int>(place);
}

// One letter stands for all four.
std::uint32_t PPParser::PPParserParseSourceSwizzle(std::string_view letters, PPErrorCode otherwise) const {
  if (letters.size() != 1 && letters.size() != 4) throw otherwise;
  std::uint32_t select = 0;
  for (std::size_t i = 0; i < 4; i++) {
    const int place = component(letters[i % letters.size()], letters[0]);
    if (place < 0) throw otherwise;
    select |= static_cast<std::uint32_t>(place) << 2 * i;
  }
  return select;
}

std::uint32_t PPParser::PPParserParseSwizzleSourceVar(bool& scalar) {
  const bool negate = takeWord("-");
  if (!negate) takeWord("+");
  std::uint32_t word = PPParserParseSourceVar(scalar) | NEGATE(negate);
  if (!take(".")) return word;
  const TextPart letters = must(false);
  word &= ~SOURCE_SELECT(0xFF);
  word |= SOURCE_SELECT(PPParserParseSourceSwizzle(letters.text, PP_ERROR_SWIZZLE));
  scalar = letters.text.size() == 1;
  return word;
}

std::uint32_t PPParser::PPParserParseSourceVar(bool& scalar) {
  const TextPart part = must();
  const auto found = scope().identifiers.find(std::string(part.text));
  if (found != scope().identifiers.end()) {
    const PPParserIdentifier& identifier = found->second;
    if (identifier.file == TEXT_OUTPUT || identifier.file == TEXT_ADDRESS) throw PP_ERROR_SOURCE;
    const std::uint32_t word = SOURCE_FILE(static_cast<std::uint32_t>(identifier.file)) | SOURCE_SELECT(identitySelect);
    const bool indexed = take("[");
    if (indexed != identifier.isArray) throw indexed ? PP_ERROR_NOT_ARRAY : PP_ERROR_IS_ARRAY;
    return word | (indexed ? PPParserParseIndirectArray(identifier) : REGISTER(identifier.base));
  }
  const bool number = wholeNumber(part.text).has_value();
  parts_.PPParserReturnPart();
  if (part == (fragment_ ? "fragment" : "vertex")) {
    const std::uint32_t word = REGISTER(static_cast<std::uint32_t>(stream_.attributes.size()));
    PPParserParseAttributeBinding();
    return word | SOURCE_FILE(TEXT_ATTRIBUTE) | SOURCE_SELECT(identitySelect);
  }
  if (!number && !(part == "{") && !(part == "program") && !(part == "state")) {
    must(false);
    throw PP_ERROR_NO_SOURCE;
  }
  scalar = number;
  const std::uint32_t word = REGISTER(static_cast<std::uint32_t>(stream_.parameters.size()));
  PPParserParseParamBinding(false);
  return word | SOURCE_FILE(TEXT_PARAMETER) | SOURCE_SELECT(number ? 0 : identitySelect);
}

std::uint32_t PPParser::PPParserParseIndirectArray(const PPParserIdentifier& array) {
  const TextPart first = must();
  std::uint32_t word;
  if (wholeInteger(first.text)) {
    parts_.PPParserReturnPart();
    word = REGISTER(array.base + below(PPParserGetInteger(), array.size, PP_ERROR_INDEX));
  } else {
    parts_.PPParserReturnPart();
    word = REGISTER(array.base) | RELATIVE(1) | RELATIVE_REGISTER(PPParserParseAddressSourceVar());
    expect(".", PP_ERROR_SWIZZLE);
    const TextPart letter = must(false);
    const int place = letter.text.size() == 1 ? component(letter.text[0], 'x') : -1;
    if (place < 0 || (place && !version2_)) throw PP_ERROR_SWIZZLE;
    word |= RELATIVE_COMPONENT(static_cast<std::uint32_t>(place));
    if (const std::optional<std::int64_t> offset = wholeInteger(must().text)) {
      const std::int64_t reach = version2_ ? 256 : 64;
      if (*offset < -reach || *offset >= reach) throw PP_ERROR_OFFSET;
      word |= RELATIVE_OFFSET(static_cast<std::uint32_t>(*offset));
    } else {
      parts_.PPParserReturnPart();
    }
  }
  expect("]", PP_ERROR_ARRAY);
  return word;
}

std::uint32_t PPParser::PPParserParseAddressSourceVar() {
  const auto found = scope().identifiers.find(std::string(must().text));
  if (found == scope().identifiers.end()) throw PP_ERROR_NO_SOURCE;
  if (found->second.file != TEXT_ADDRESS) throw PP_ERROR_NOT_ADDRESS;
  return found->second.base;
}

// Four bits a component: 0 to 3 the letters, 4 more when negated; 8 one, 9 zero, 10 minus one.
std::uint32_t PPParser::PPParserParseSwizzleCode() {
  std::uint32_t select = 0;
  char first = 0;
  for (std::uint32_t i = 0; i < 4; i++) {
    if (i) expect(",", PP_ERROR_EXTENDED_SWIZZLE);
    std::string_view text = must().text;
    const bool minus = text.starts_with('-'), sign = minus || text.starts_with('+');
    if (sign) text = text.size() > 1 ? text.substr(1) : must().text;
    if (text.size() != 1) throw PP_ERROR_EXTENDED_SWIZZLE;
    std::uint32_t code;
    if (text[0] == '0') {
      code = 9;
    } else if (text[0] == '1') {
      code = minus ? 10 : 8;
    } else {
      if (std::string_view("xyzwrgba").find(text[0]) == std::string_view::npos) throw PP_ERROR_EXTENDED_SWIZZLE;
      if (!first) first = text[0];
      const int place = component(text[0], first);
      if (place < 0) throw PP_ERROR_SWIZZLE;
      code = static_cast<std::uint32_t>(place) + (minus ? 4 : 0);
    }
    select |= code << 4 * i;
  }
  return EXTENDED_SELECT(select);
}

// An image unit has one target in the whole program.
std::uint32_t PPParser::PPParserParseTextureSourceVar() {
  expect("texture", PP_ERROR_TEXTURE);
  const std::uint32_t unit = below(PPParserParseDefaultArray(), limits_.textureUnits, PP_ERROR_TEXTURE_LIMIT);
  expect(",", PP_ERROR_NO_COMMA);
  constexpr std::string_view names[] = {"CUBE", "3D", "RECT", "2D", "1D"};
  const auto* name = std::ranges::find(names, must(false).text);
  if (name == std::end(names)) throw PP_ERROR_TEXTURE;
  const auto target = static_cast<std::uint32_t>(name - names);
  const auto [place, added] = textureTargets_.emplace(unit, target);
  if (!added && place->second != target) throw PP_ERROR_TARGET;
  return TEXTURE_TARGET(target) | TEXTURE_UNIT(unit);
}
