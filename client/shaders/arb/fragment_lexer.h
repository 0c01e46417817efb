// Lexer for ARB fragment programs.
#pragma once

#include <string_view>

#include "client/context/shaders/fragment_program.h"

enum FragmentToken : std::uint32_t {
  TOKEN_IDENTIFIER,  // `value` is a FragmentKeyword
  TOKEN_OPTION_NAME,
  TOKEN_ALIAS,
  TOKEN_VECTOR_PAIR,  // opcodes have one token per kind of operands
  TOKEN_SCALAR_PAIR,
  TOKEN_DECLARATION,
  TOKEN_END,
  TOKEN_KIL,
  TOKEN_OPTION,
  TOKEN_SCALAR,
  TOKEN_SWZ,
  TOKEN_TEXTURE,
  TOKEN_TRINARY,
  TOKEN_VECTOR,
  TOKEN_TARGET,
  TOKEN_INTEGER,
  TOKEN_REAL,
  TOKEN_DOT,
  TOKEN_RANGE,
  TOKEN_COMMA,
  TOKEN_SEMICOLON,
  TOKEN_OPEN_BRACKET,
  TOKEN_CLOSE_BRACKET,
  TOKEN_OPEN_BRACE,
  TOKEN_CLOSE_BRACE,
  TOKEN_PLUS,
  TOKEN_MINUS,
  TOKEN_EQUALS,
  TOKEN_TEXT_END,
};

enum FragmentDeclaration : std::int32_t { DECLARE_TEMP, DECLARE_ATTRIB, DECLARE_PARAM, DECLARE_OUTPUT };

enum FragmentOption : std::int32_t {
  OPTION_FOG_EXP,
  OPTION_FOG_EXP2,
  OPTION_FOG_LINEAR,
  OPTION_FASTEST,
  OPTION_NICEST,
  OPTION_SHADOW,
  OPTION_DRAW_BUFFERS,
  fragmentOptionCount,
};

// clang-format off
#define FRAGMENT_KEYWORDS(X) \
  X(ambient) X(attenuation) X(back) X(color) X(depth) X(diffuse) X(direction) X(emission) X(env) X(fog) X(fogcoord) \
  X(fragment) X(front) X(half) X(inverse) X(invtrans) X(light) X(lightmodel) X(lightprod) X(local) X(material) \
  X(matrix) X(modelview) X(mvp) X(palette) X(params) X(position) X(primary) X(program) X(projection) X(range) \
  X(result) X(row) X(scenecolor) X(secondary) X(shininess) X(specular) X(spot) X(state) X(texcoord) X(texenv) \
  X(texture) X(transpose)
// clang-format on
enum FragmentKeyword : std::int32_t {
  WORD_OTHER,
#define WORD(name) WORD_##name,
  FRAGMENT_KEYWORDS(WORD)
#undef WORD
};

// Thrown at the first error in a text.
struct ParseError {
  const char* message;
};

struct FragmentLexer {
  std::string_view text;
  std::size_t cursor = 0;
  std::size_t start = 0;  // offset of the current token; at the end of the text, of the last one
  std::uint32_t token = TOKEN_TEXT_END;
  std::int32_t value = 0;  // value of a keyword, or integer part of a number
  double number = 0;
  std::int32_t line = 1;

  std::string_view word() const { return text.substr(start, cursor - start); }
  void skipBlanks();
  void readNumber();
};

void __glFPNextToken(FragmentLexer& lexer);  // throws ParseError
