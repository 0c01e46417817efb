// Grammar of ARB program texts, with one routine per rule. The tokens are called parts. Rules throw errors as
// PPErrorCode, and the message names the last part that was read.
#pragma once

#include <optional>
#include <utility>

#include "client/shaders/arb/text_parser.h"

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
  X(34, INVARIANT_POSITION, "use of result.position illegal with ARB_position_invariant") \
  X(35, INDEX, "out of range array index") \
  X(36, OFFSET, "out of range indirect offset") \
  X(37, ELEMENTS, "incorrect array component count") \
  X(38, ARGUMENTS, "incorrect argument count for macro") \
  X(39, OPTION_PAIR, "conflicting option specification") \
  X(40, TARGET, "conflicting texture target") \
  X(41, IMPOSSIBLE_ARRAY, "impossible array") \
  X(42, TEXT_END, "unexpected end of program") \
  X(43, ENV_LIMIT, "program env limit exceeded") \
  X(44, LOCAL_LIMIT, "program local limit exceeded") \
  X(45, MATRIX_LIMIT, "program matrices limit exceeded") \
  X(46, MATRIX_DEPTH, "program matrix stack depth exceeded") \
  X(47, INSTRUCTION_LIMIT, "program instruction count exceeded") \
  X(48, TEMPORARY_LIMIT, "program temporary count exceeded") \
  X(49, PARAMETER_LIMIT, "program parameter count exceeded") \
  X(50, ATTRIBUTE_LIMIT, "program attribute count exceeded") \
  X(51, OUTPUT_LIMIT, "program attribute count exceeded") \
  X(52, ADDRESS_LIMIT, "program address registers limit exceeded") \
  X(53, TEXTURE_LIMIT, "texture unit limit exceeded") \
  X(54, VERTEX_UNIT_LIMIT, "vertex unit limit exceeded") \
  X(55, PALETTE_LIMIT, "palette matrix limit exceeded") \
  X(56, CLIP_PLANE_LIMIT, "clip plane limit exceeded") \
  X(57, LIGHT_LIMIT, "light limit exceeded") \
  X(58, GENERIC_LIMIT, "vertex attribute limit exceeded")
// clang-format on

enum PPErrorCode : int {
  PP_MACRO_ERROR = 2,  // errorMessage is already set
#define CODE(number, name, text) PP_ERROR_##name = number,
  PP_ERRORS(CODE)
#undef CODE
};

// ---- Names ----------------------------------------------------------------------------------------------------------

PPParserScope* PPParserScopeCreate(PPParser& parser);  // with the built-in macros
PPParserScope* PPParserScopeCreateFromScope(const PPParserScope& scope);
void PPParserScopeFree(PPParserScope* scope);
void PPParserScopeAttachStream(PPParserScope& scope, PPStream* stream);
void PPParserAddScope(PPParser& parser, PPParserScope* scope);  // makes it the current one
void PPParserRemoveScope(PPParser& parser, PPParserScope* scope);
inline PPParserScope& currentScope(const PPParser& parser) { return *parser.scopes.back(); }

// The scope takes ownership. False: the name exists already, and nothing has changed.
bool PPParserScopeAddIdentifier(PPParserScope& scope, PPParserIdentifier* identifier);
bool PPParserScopeAddMacro(PPParserScope& scope, PPParserMacro* macro);
void PPParserScopeRemoveIdentifier(PPParserScope& scope, PPParserIdentifier* identifier);
void PPParserScopeRemoveMacro(PPParserScope& scope, PPParserMacro* macro);
PPParserIdentifier* PPParserScopeFindIdentifier(const PPParserScope& scope, std::string_view name);  // or null
PPParserMacro* PPParserScopeFindMacro(const PPParserScope& scope, std::string_view name);

PPParserIdentifier* PPParserIdentifierCreate();
PPParserIdentifier* PPParserIdentifierCreateFromIdentifier(const PPParserIdentifier& identifier);
void PPParserIdentifierSetName(PPParserIdentifier& identifier, std::string_view name);
void PPParserIdentifierFree(PPParserIdentifier* identifier);

PPParserMacro* PPParserMacroCreate();
PPParserMacro* PPParserMacroCreateFromMacro(const PPParserMacro& macro);
void PPParserMacroSetSearchString(PPParserMacro& macro, std::string_view name);
void PPParserMacroSetReplaceString(PPParserMacro& macro, std::string_view text);  // must be normalised
void PPParserMacroSetParamStringsCount(PPParserMacro& macro, std::size_t count);
void PPParserMacroSetParamString(PPParserMacro& macro, std::size_t number, std::string_view name);
void PPParserMacroFree(PPParserMacro* macro);
// The replacement text, with the parameters replaced by arguments.
std::string PPParserMacroGetReplaceString(const PPParserMacro& macro, const std::vector<std::string>& arguments);

// ---- Reading --------------------------------------------------------------------------------------------------------

// Normalises a text, see NormalText. `header`: copies the first ten characters unchanged.
NormalText PPParserPreprocessString(std::string_view text, bool header);
// One character forwards or backwards. False: end or beginning of the text. Line ends are returned as blanks.
bool PPParserGetCharacter(PPParser& parser, char& c);
bool PPParserReturnCharacter(PPParser& parser, char& c);
// Reads the next part. False: end of the text; a part that is too long also ends it. `expand`: replaces aliases.
bool PPParserGetPart(PPParser& parser, std::string& part, bool expand);
void PPParserReturnPart(PPParser& parser);

std::string nextPart(PPParser& parser, bool expand = true);  // throws at the end of the text
bool take(PPParser& parser, std::string_view text);          // reads the next part if it is this one
bool takeWord(PPParser& parser, std::string_view text);      // the same, but replaces aliases
void expect(PPParser& parser, std::string_view text, PPErrorCode otherwise);

// Both convert the whole text, independent of the locale. Empty: not a number.
std::optional<std::int64_t> wholeInteger(std::string_view text);  // 010 is 8, 0x10 is 16
std::optional<float> wholeNumber(std::string_view text);

std::int64_t PPParserGetInteger(PPParser& parser);
void PPParserGetScalars(PPParser& parser, std::span<float> values);  // at least one
std::int64_t PPParserParseArray(PPParser& parser);                   // [n]
std::int64_t PPParserParseDefaultArray(PPParser& parser);            // [n], or nothing: 0
// Reads [first..last], or [n] for both. A range is an error without `array`.
std::pair<std::int64_t, std::int64_t> PPParserParseRangeArray(PPParser& parser, bool array);
std::uint32_t below(std::int64_t n, std::int64_t limit, PPErrorCode otherwise);

// ---- Statements -----------------------------------------------------------------------------------------------------

enum PPStatement { STATEMENT_DONE, TEXT_ENDS, NO_STATEMENT };
PPStatement PPParserParseStatement(PPParser& parser);

void PPParserBuildErrorString(PPParser& parser, int code, const char* macro);
void PPParserInitFromParent(PPParser& child, const PPParser& parent);
void PPParserInherit(PPParser& child, const PPParser& parent);
void PPParserExpandMacro(PPParser& parser, const PPParserMacro& macro);
void PPParserParseOptionIdentifier(PPParser& parser);

void PPParserParseAddressDeclaration(PPParser& parser);
void PPParserParseTempDeclaration(PPParser& parser);
void PPParserParseParameterDeclaration(PPParser& parser);
void PPParserParseAttributeDeclaration(PPParser& parser);
void PPParserParseOutputDeclaration(PPParser& parser);
void PPParserParseAliasDeclaration(PPParser& parser);
void PPParserParseLabel(PPParser& parser, const std::string& name);

// Nothing calls these two but tests: no statement of ARB programs leads to them.
void PPParserParseMacroDeclaration(PPParser& parser);
void PPParserParseBlock(PPParser& parser);

// ---- Instructions ---------------------------------------------------------------------------------------------------

struct PPKeyword {
  const char* name;  // null ends a group
  std::uint32_t code;
};
// Opcodes in four groups: common ones, those without suffix, those that version 2 adds, and its branches.
extern const PPKeyword vpOpsList[45], fpOpsList[37];
extern const PPKeyword vpDclList[13], fpDclList[13];

void PPParserParseOperation(PPParser& parser, std::uint32_t opcode, bool updatesCondition, bool saturates);
// These return the operand's word, or some fields of it.
std::uint32_t PPParserParseDestination(PPParser& parser);
std::uint32_t PPParserParseAddressDestination(PPParser& parser);
std::uint32_t PPParserParseDestinationMask(PPParser& parser);
std::uint32_t PPParserParseBranchCondition(PPParser& parser);
std::string PPParserParseBranchLabel(PPParser& parser);
std::uint32_t PPParserParseSwizzleSourceVar(PPParser& parser, bool& scalar);
std::uint32_t PPParserParseSourceVar(PPParser& parser, bool& scalar);
std::uint32_t PPParserParseSourceSwizzle(const PPParser& parser, std::string_view letters, PPErrorCode otherwise);
std::uint32_t PPParserParseIndirectArray(PPParser& parser, const PPParserIdentifier& array);
std::uint32_t PPParserParseSwizzleCode(PPParser& parser);
std::uint32_t PPParserParseTextureSourceVar(PPParser& parser);
std::uint32_t PPParserParseAddressSourceVar(PPParser& parser);

// ---- Bindings, which are appended to the stream ---------------------------------------------------------------------

// `size`: declared number of elements, 0 if there is none; afterwards the actual number.
void PPParserParseParamBinding(PPParser& parser, bool array, std::int64_t& size);
void bindParameter(PPParser& parser, ParameterKind kind, std::uint32_t fields = 0);
void PPParserParseAttributeBinding(PPParser& parser);
void bindAttribute(PPParser& parser, std::uint32_t kind, std::uint32_t fields = 0);
void PPParserParseOutputBinding(PPParser& parser);
