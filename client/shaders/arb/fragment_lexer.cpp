#include "client/shaders/arb/fragment_lexer.h"

#include <algorithm>

#include "client/shaders/arb/decimal.h"

namespace {

constexpr bool isDigit(char c) { return c >= '0' && c <= '9'; }
constexpr bool isLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || c == '$'; }

struct TableWord {
  const char* word;
  std::uint32_t token;
  std::int32_t value;
};

// An opcode without and with _SAT.
#define OPCODE(name, kind) \
  {#name, TOKEN_##kind, FP_##name}, { #name "_SAT", TOKEN_##kind, saturatingOpcode(FP_##name) }
#define KEYWORD(name) {#name, TOKEN_IDENTIFIER, WORD_##name},

constexpr TableWord unsorted[] = {OPCODE(ABS, VECTOR),
                                  OPCODE(ADD, VECTOR_PAIR),
                                  OPCODE(CMP, TRINARY),
                                  OPCODE(COS, SCALAR),
                                  OPCODE(DP3, VECTOR_PAIR),
                                  OPCODE(DP4, VECTOR_PAIR),
                                  OPCODE(DPH, VECTOR_PAIR),
                                  OPCODE(DST, VECTOR_PAIR),
                                  OPCODE(EX2, SCALAR),
                                  OPCODE(FLR, VECTOR),
                                  OPCODE(FRC, VECTOR),
                                  {"KIL", TOKEN_KIL, FP_KIL},
                                  OPCODE(LG2, SCALAR),
                                  OPCODE(LIT, VECTOR),
                                  OPCODE(LRP, TRINARY),
                                  OPCODE(MAD, TRINARY),
                                  OPCODE(MAX, VECTOR_PAIR),
                                  OPCODE(MIN, VECTOR_PAIR),
                                  OPCODE(MOV, VECTOR),
                                  OPCODE(MUL, VECTOR_PAIR),
                                  OPCODE(POW, SCALAR_PAIR),
                                  OPCODE(RCP, SCALAR),
                                  OPCODE(RSQ, SCALAR),
                                  OPCODE(SCS, SCALAR),
                                  OPCODE(SGE, VECTOR_PAIR),
                                  OPCODE(SIN, SCALAR),
                                  OPCODE(SLT, VECTOR_PAIR),
                                  OPCODE(SUB, VECTOR_PAIR),
                                  OPCODE(SWZ, SWZ),
                                  OPCODE(TEX, TEXTURE),
                                  OPCODE(TXB, TEXTURE),
                                  OPCODE(TXP, TEXTURE),
                                  OPCODE(XPD, VECTOR_PAIR),
                                  {"ARB_fog_exp", TOKEN_OPTION_NAME, OPTION_FOG_EXP},
                                  {"ARB_fog_exp2", TOKEN_OPTION_NAME, OPTION_FOG_EXP2},
                                  {"ARB_fog_linear", TOKEN_OPTION_NAME, OPTION_FOG_LINEAR},
                                  {"ARB_precision_hint_fastest", TOKEN_OPTION_NAME, OPTION_FASTEST},
                                  {"ARB_precision_hint_nicest", TOKEN_OPTION_NAME, OPTION_NICEST},
                                  {"ARB_fragment_program_shadow", TOKEN_OPTION_NAME, OPTION_SHADOW},
                                  {"ZOX_draw_buffers", TOKEN_OPTION_NAME, OPTION_DRAW_BUFFERS},
                                  {"ALIAS", TOKEN_ALIAS, 0},
                                  {"END", TOKEN_END, 0},
                                  {"OPTION", TOKEN_OPTION, 0},
                                  {"TEMP", TOKEN_DECLARATION, DECLARE_TEMP},
                                  {"ATTRIB", TOKEN_DECLARATION, DECLARE_ATTRIB},
                                  {"PARAM", TOKEN_DECLARATION, DECLARE_PARAM},
                                  {"OUTPUT", TOKEN_DECLARATION, DECLARE_OUTPUT},
                                  {"1D", TOKEN_TARGET, FP_TARGET_1D},
                                  {"2D", TOKEN_TARGET, FP_TARGET_2D},
                                  {"3D", TOKEN_TARGET, FP_TARGET_3D},
                                  {"CUBE", TOKEN_TARGET, FP_TARGET_CUBE},
                                  {"RECT", TOKEN_TARGET, FP_TARGET_RECT},
                                  {"SHADOW1D", TOKEN_TARGET, FP_TARGET_SHADOW1D},
                                  {"SHADOW2D", TOKEN_TARGET, FP_TARGET_SHADOW2D},
                                  {"SHADOWRECT", TOKEN_TARGET, FP_TARGET_SHADOWRECT},
                                  FRAGMENT_KEYWORDS(KEYWORD)};

constexpr bool before(const TableWord& a, std::string_view b) { return a.word < b; }

constexpr std::size_t tokenTableSize = std::size(unsorted);
constexpr std::array<TableWord, tokenTableSize> tokenTable = [] {
  auto table = std::to_array(unsorted);
  std::ranges::sort(table, {}, [](const TableWord& w) { return std::string_view(w.word); });
  return table;
}();

void readWord(FragmentLexer& lexer) {
  while (lexer.cursor < lexer.text.size() && (isLetter(lexer.text[lexer.cursor]) || isDigit(lexer.text[lexer.cursor])))
    lexer.cursor++;
  const std::string_view word = lexer.word();
  const auto* found = std::lower_bound(tokenTable.begin(), tokenTable.end(), word, before);
  const bool known = found != tokenTable.end() && found->word == word;
  lexer.token = known ? found->token : std::uint32_t{TOKEN_IDENTIFIER};
  lexer.value = known ? found->value : 0;
}

}  // namespace

// Skips blanks and comments, and counts lines. A line end at the very end of the text does not count.
void FragmentLexer::skipBlanks() {
  for (bool comment = false; cursor < text.size(); cursor++) {
    const char c = text[cursor];
    if (c == '\r' || c == '\n') {
      comment = false;
      if (c == '\r' && text.substr(cursor + 1).starts_with('\n')) cursor++;
      if (cursor + 1 < text.size()) line++;
    } else if (c == '#') {
      comment = true;
    } else if (!comment && c != ' ' && c != '\t') {
      return;
    }
  }
}

void FragmentLexer::readNumber() {
  const auto at = [this](std::size_t i) { return i < text.size() ? text[i] : '\0'; };
  const auto digits = [&] {
    while (isDigit(at(cursor))) cursor++;
  };
  bool integer = true;
  digits();
  if (at(cursor) == '.' && at(cursor + 1) != '.') {
    integer = false;
    cursor++;
    digits();
  }
  if (at(cursor) == 'e' || at(cursor) == 'E') {
    integer = false;
    cursor++;
    if (at(cursor) == '+' || at(cursor) == '-') cursor++;
    if (!isDigit(at(cursor))) throw ParseError{"Invalid scientific notation."};
    digits();
  }
  if (isLetter(at(cursor))) throw ParseError{"invalid suffix on number"};
  number = decimalValue(word());
  const bool fits = number <= 2147483647;
  value = fits ? static_cast<std::int32_t>(number) : 2147483647;
  token = integer && fits ? TOKEN_INTEGER : TOKEN_REAL;
}

void __glFPNextToken(FragmentLexer& lexer) {
  lexer.skipBlanks();
  const std::string_view rest = lexer.text.substr(lexer.cursor);
  if (rest.empty()) {
    lexer.token = TOKEN_TEXT_END;
    return;
  }
  lexer.start = lexer.cursor;
  const char c = rest[0], next = rest.size() > 1 ? rest[1] : '\0';
  if (isLetter(c) || (c >= '1' && c <= '3' && next == 'D')) return readWord(lexer);
  if (isDigit(c) || (c == '.' && isDigit(next))) return lexer.readNumber();
  lexer.value = 0;
  if (c == '.' && next == '.') {
    lexer.cursor += 2;
    lexer.token = TOKEN_RANGE;
    return;
  }
  constexpr std::string_view marks = ",;[]{}+-=";  // in the order of their tokens
  const std::size_t mark = marks.find(c);
  if (c != '.' && mark == marks.npos) throw ParseError{"invalid character"};
  lexer.cursor++;
  lexer.token = c == '.' ? std::uint32_t{TOKEN_DOT} : TOKEN_COMMA + static_cast<std::uint32_t>(mark);
}
