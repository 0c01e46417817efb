// Parses statements: declarations, labels, and the names of instructions.
#include <algorithm>

#include "client/shaders/arb/text_grammar.h"

// clang-format off
#define OP(name) {#name, PP_##name}
const PPKeyword vpOpsList[45] = {
    OP(MOV), OP(LIT), OP(ABS), OP(FRC), OP(FLR), OP(RCP), OP(RSQ), OP(EX2), OP(EXP), OP(LG2), OP(LOG), OP(ADD), OP(SUB),
    OP(MUL), OP(DP3), OP(DP4), OP(DPH), OP(DST), OP(MIN), OP(MAX), OP(XPD), OP(SLT), OP(SGE), OP(POW), OP(MAD), OP(SWZ),
    OP(ARL), {},
    {},
    OP(SSG), OP(COS), OP(RCC), OP(SEQ), OP(SFL), OP(SGT), OP(SLE), OP(SNE), OP(STR), OP(ARR), OP(ARA), {},
    OP(BRA), OP(CAL), OP(RET), {}};
const PPKeyword fpOpsList[37] = {
    OP(MOV), OP(LIT), OP(ABS), OP(FRC), OP(FLR), OP(RCP), OP(RSQ), OP(EX2), OP(LG2), OP(SIN), OP(SCS), OP(COS), OP(ADD),
    OP(SUB), OP(MUL), OP(DP3), OP(DP4), OP(DPH), OP(DST), OP(MIN), OP(MAX), OP(XPD), OP(SLT), OP(SGE), OP(POW), OP(CMP),
    OP(LRP), OP(MAD), OP(SWZ), OP(TEX), OP(TXB), OP(TXP), {},
    OP(KIL), {},
    {},
    {}};
#undef OP

const PPKeyword vpDclList[13] = {{"program", 0}, {"result", 0}, {"state", 0}, {"vertex", 0}, {"OPTION", 0},
                                 {"ADDRESS", 0}, {"TEMP", 0}, {"PARAM", 0}, {"ATTRIB", 0}, {"OUTPUT", 0},
                                 {"ALIAS", 0}, {"END", 0}, {}};
const PPKeyword fpDclList[13] = {{"program", 0}, {"result", 0}, {"state", 0}, {"fragment", 0}, {"texture", 0},
                                 {"OPTION", 0}, {"TEMP", 0}, {"PARAM", 0}, {"ATTRIB", 0}, {"OUTPUT", 0},
                                 {"ALIAS", 0}, {"END", 0}, {}};
// clang-format on

namespace {

struct InstructionName {
  std::uint32_t opcode;
  bool updatesCondition, saturates;
};

// In version 2, a fourth letter C makes an instruction update the condition codes. In fragment programs _SAT can
// follow.
std::optional<InstructionName> instructionName(const PPParser& parser, std::string_view name) {
  const bool saturates = parser.fragment && name.ends_with("_SAT");
  const std::string_view plain = name.substr(0, name.size() - (saturates ? 4 : 0));
  const bool updates = parser.version2 && plain.size() == 4 && plain[3] == 'C';
  if (plain.size() != 3 && !updates) return {};
  const PPKeyword* keyword = parser.fragment ? fpOpsList : vpOpsList;
  for (int group = 1; group <= 4; keyword++) {
    if (!keyword->name) {
      group++;
      continue;
    }
    if (plain.substr(0, 3) != keyword->name) continue;
    if (group == 1 || (group == 3 && parser.version2)) return InstructionName{keyword->code, updates, saturates};
    if ((group == 2 && !saturates) || (group == 4 && parser.version2 && !updates))
      return InstructionName{keyword->code, false, false};
  }
  return {};
}

bool isName(std::string_view text) {
  const auto letter = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || c == '$'; };
  return letter(text[0]) && std::ranges::all_of(text, [&](char c) { return letter(c) || (c >= '0' && c <= '9'); });
}

void testName(const PPParser& parser, std::string_view name) {
  if (!isName(name)) throw PP_ERROR_NAME;
  for (const PPKeyword* reserved = parser.fragment ? fpDclList : vpDclList; reserved->name; reserved++)
    if (name == reserved->name) throw PP_ERROR_NAME;
  if (instructionName(parser, name)) throw PP_ERROR_NAME;
}

// Reads a name and declares it.
PPParserIdentifier& declare(PPParser& parser, PPFile file, std::uint32_t base) {
  const std::string name = nextPart(parser, false);
  testName(parser, name);
  PPHeld<PPParserIdentifier> identifier(PPParserIdentifierCreate(), PPParserIdentifierFree);
  PPParserIdentifierSetName(*identifier, name);
  identifier->file = file;
  identifier->base = base;
  if (!PPParserScopeAddIdentifier(currentScope(parser), identifier.get())) throw PP_ERROR_NAME_TAKEN;
  return *identifier.release();
}

// True: another name follows.
bool moreNamesFollow(PPParser& parser) {
  if (take(parser, ";")) return false;
  expect(parser, ",", PP_ERROR_NO_COMMA);
  return true;
}

}  // namespace

PPStatement PPParserParseStatement(PPParser& parser) {
  constexpr struct {
    const char* keyword;
    void (*parse)(PPParser& parser);
  } declarations[] = {{"ADDRESS", PPParserParseAddressDeclaration}, {"TEMP", PPParserParseTempDeclaration},
                      {"PARAM", PPParserParseParameterDeclaration}, {"ATTRIB", PPParserParseAttributeDeclaration},
                      {"OUTPUT", PPParserParseOutputDeclaration},   {"ALIAS", PPParserParseAliasDeclaration}};
  std::string part;
  if (!PPParserGetPart(parser, part, false)) return TEXT_ENDS;
  for (const auto& declaration : declarations) {
    if (part != declaration.keyword || (parser.fragment && part == "ADDRESS")) continue;
    declaration.parse(parser);
    return STATEMENT_DONE;
  }
  if (const auto name = instructionName(parser, part)) {
    PPParserParseOperation(parser, name->opcode, name->updatesCondition, name->saturates);
    return STATEMENT_DONE;
  }
  if (parser.version2 && take(parser, ":")) {
    PPParserParseLabel(parser, part);
    return STATEMENT_DONE;
  }
  if (const PPParserMacro* macro = PPParserScopeFindMacro(currentScope(parser), part)) {
    PPParserExpandMacro(parser, *macro);
    return STATEMENT_DONE;
  }
  if (part == "OPTION") throw PP_ERROR_LATE_OPTION;
  PPParserReturnPart(parser);
  return NO_STATEMENT;
}

void PPParserParseLabel(PPParser& parser, const std::string& name) {
  if (!parser.labels.insert(name).second) throw PP_ERROR_LABEL_TAKEN;
  PPStreamAddLabel(*currentScope(parser).stream, name, parser.counts.instructions);
}

void PPParserParseAddressDeclaration(PPParser& parser) {
  PPParserScope& scope = currentScope(parser);
  const std::int64_t first = scope.addressRegisters;
  // Register numbers have one bit. If there are too many registers, an error follows at the end of the declaration.
  do declare(parser, PP_FILE_ADDRESS, static_cast<std::uint32_t>(scope.addressRegisters++) & 1);
  while (moreNamesFollow(parser));
  if (scope.addressRegisters > parser.limits.addressRegisters) throw PP_ERROR_ADDRESS_LIMIT;
  for (std::int64_t i = first; i < scope.addressRegisters; i++)
    PPStreamAddAddressUsage(*scope.stream, static_cast<std::uint32_t>(i));
}

void PPParserParseTempDeclaration(PPParser& parser) {
  PPParserScope& scope = currentScope(parser);
  const std::int64_t first = scope.temporaries;
  do {
    const std::int64_t base = std::min(scope.temporaries, std::int64_t{1} << 30);
    PPParserIdentifier& identifier = declare(parser, PP_FILE_TEMPORARY, static_cast<std::uint32_t>(base));
    if (take(parser, "[")) {
      PPParserReturnPart(parser);
      identifier.isArray = true;
      identifier.size = PPParserParseArray(parser);
    }
    scope.temporaries += identifier.size;
  } while (moreNamesFollow(parser));
  if (scope.temporaries > parser.limits.temporaries) throw PP_ERROR_TEMPORARY_LIMIT;
  for (std::int64_t i = first; i < scope.temporaries; i++)
    PPStreamAddTempUsage(*scope.stream, static_cast<std::uint32_t>(i));
}

void PPParserParseParameterDeclaration(PPParser& parser) {
  PPParserIdentifier& identifier = declare(parser, PP_FILE_PARAMETER, parser.counts.parameters);
  std::int64_t size = 1;
  if (take(parser, "[")) {
    identifier.isArray = true;
    size = 0;
    if (!take(parser, "]")) {
      PPParserReturnPart(parser);
      size = PPParserParseArray(parser);
      if (!size) throw PP_ERROR_ELEMENTS;  // a list has at least one element
    }
  }
  expect(parser, "=", PP_ERROR_DECLARATION);
  PPParserParseParamBinding(parser, identifier.isArray, size);
  identifier.size = size;
  expect(parser, ";", PP_ERROR_DECLARATION);
}

void PPParserParseAttributeDeclaration(PPParser& parser) {
  declare(parser, PP_FILE_ATTRIBUTE, parser.counts.attributes);
  expect(parser, "=", PP_ERROR_DECLARATION);
  PPParserParseAttributeBinding(parser);
  expect(parser, ";", PP_ERROR_DECLARATION);
}

void PPParserParseOutputDeclaration(PPParser& parser) {
  declare(parser, PP_FILE_OUTPUT, parser.counts.outputs);
  expect(parser, "=", PP_ERROR_DECLARATION);
  PPParserParseOutputBinding(parser);
  expect(parser, ";", PP_ERROR_DECLARATION);
}

// Aliases in the value are replaced now, so a use cannot add more text than the length of the value.
void PPParserParseAliasDeclaration(PPParser& parser) {
  PPHeld<PPParserMacro> macro(PPParserMacroCreate(), PPParserMacroFree);
  PPParserMacroSetSearchString(*macro, nextPart(parser, false));
  expect(parser, "=", PP_ERROR_DECLARATION);
  std::string value;
  for (std::string part = nextPart(parser); part != ";"; part = nextPart(parser)) {
    value += part + ' ';
    if (value.size() > 255) throw PP_ERROR_DECLARATION;
  }
  if (value.empty()) throw PP_ERROR_DECLARATION;
  PPParserMacroSetReplaceString(*macro, value);
  if (PPParserScopeAddMacro(currentScope(parser), macro.get())) macro.release();
}
