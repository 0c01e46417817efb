// A small language for setting up surfaces and shaders:
//
//   surface s = allocsurf(64, 64); shader k = "blur.fs";
//   texture[0].source = s; k.constant[3] = {1, 2.5, -3, x};
//   if width < 64 apply k; else { destination s; }
//
// The parser calls an action routine for every construct, operands first, as for a stack machine.
#pragma once

#include <cstdio>

enum ScriptToken : int {
  SS_END = 0,
  SS_SHADER = 258,
  SS_IDENTIFIER,  // its text
  SS_ASSIGN,
  SS_SEMICOLON,
  SS_LEFT_BRACKET,
  SS_RIGHT_BRACKET,
  SS_TEXTURE,
  SS_SOURCE,
  SS_APPLY,
  SS_SURFACE,
  SS_DESTINATION,
  SS_LEFT_BRACE,
  SS_RIGHT_BRACE,
  SS_CONSTANT,
  SS_DOT,
  SS_ALLOCSURF,
  SS_LEFT_PAREN,
  SS_COMMA,
  SS_RIGHT_PAREN,
  SS_MINUS,
  SS_PLUS,
  SS_TIMES,
  SS_DIVIDE,
  SS_MODULO,
  SS_IF,
  SS_ELSE,
  SS_LESS,
  SS_LESS_EQUAL,
  SS_GREATER,
  SS_GREATER_EQUAL,
  SS_NOT_EQUAL,
  SS_LOAD_TEXTURE,
  SS_COMMENT,
  SS_MIN_FILTER,
  SS_MAG_FILTER,
  SS_TRUNC,
  SS_INTEGER,  // its value
  SS_STRING,   // its text, with the quotes
  SS_REAL,     // its value
};

union ScriptValue {
  int integer;
  double real;
  char* text;  // freed by the code that consumes the token
};

// The parser's actions. Texts are valid during the call.
struct ScriptActions {
  void (*constant)(int value);
  void (*real)(double value);
  void (*identifier)(const char* name);
  void (*newSurface)();
  void (*string)(const char* text);
  void (*command)(int code);
  void (*beginIf)();
  void (*beginElse)();
  void (*endIf)();
  void (*error)(const char* message);
};

// 0: a complete script; 1: a syntax error; 2: nested too deeply.
int parseScript(const ScriptActions& actions);
void dropScript();  // discards the rest of the input after an error

extern "C" {
extern FILE *ss_yyin, *ss_yyout;  // if not set before the first token is read: standard input and output
extern int ss_yylineno, ss_yyleng;
extern const char* ss_yytext;  // of the last token
extern ScriptValue ss_lval;
extern int ss_char;  // the next token; -2: not read yet
extern int ss_nerrs;

int ss_lex();
int ss_parse();
int ss_yywrap();  // 1: no further input
}
