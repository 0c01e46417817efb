#include "client/uncalled/surface_script.h"

#include <gtest/gtest.h>

#include <sstream>
#include <string>

namespace {

std::ostringstream trace;

constexpr ScriptActions recording = {
    .constant = [](int value) { trace << value << ' '; },
    .real = [](double value) { trace << value << "f "; },
    .identifier = [](const char* name) { trace << name << ' '; },
    .newSurface = [] { trace << "new "; },
    .string = [](const char* text) { trace << text << ' '; },
    .command = [](int code) { trace << '!' << code << ' '; },
    .beginIf = [] { trace << "if "; },
    .beginElse = [] { trace << "else "; },
    .endIf = [] { trace << "end "; },
    .error = [](const char* message) { trace << "error: " << message; },
};

struct Parsed {
  int result;
  std::string actions, echoed;
};

Parsed parse(std::string script) {
  char* echoed = nullptr;
  std::size_t length = 0;
  ss_yyin = fmemopen(script.data(), script.size(), "r");
  ss_yyout = open_memstream(&echoed, &length);
  trace.str("");
  const int result = parseScript(recording);
  std::fclose(ss_yyin);
  std::fclose(ss_yyout);
  Parsed parsed = {result, trace.str(), std::string(echoed, length)};
  std::free(echoed);
  return parsed;
}

TEST(SurfaceScript, CallsActionsWithOperandsFirst) {
  const struct {
    const char *script, *actions;
  } cases[] = {
      {"k.constant[3] = {1, 2.5, -3, x};", "3 1 2.5f 3 !11 x !9 k !10 "},
      {"shader k = \"a b\"; surface s = allocsurf(64, 32);", "k \"a b\" !3 s 64 32 new !7 "},
      {"texture[0].source = s; texture[1].minfilter = 2; texture[2].magfilter = .5;", "0 s !9 !1 1 2 !29 2 0.5f !30 "},
      {"apply k; destination s; x = trunc(1.); load_texture(1,2,3,4,5,6);",
       "k !2 s !9 !8 x 1f !31 !18 1 2 3 4 5 6 !28 "},
      {"x = -1 * 2; x = -1 + 2; x = 7 - 4 - 2 * -y * 3;",
       "x 1 2 !15 !11 !18 x 1 !11 2 !13 !18 x 7 4 !14 2 y !9 3 !15 !11 !15 !14 !18 "},
      {"x = a < b + 1; x = a = b != c;", "x a !9 b !9 1 !13 !21 !18 x a !9 b !9 !25 c !9 !26 !18 "},
      {"if a if b x = 1; else y = 2;", "a !9 if b !9 if x 1 !18 else y 2 !18 end end "},
      {"if (a) { x = 1; # done\n } iff = 1;", "a !9 if x 1 !18 end iff 1 !18 "},
  };
  for (const auto& c : cases) {
    const Parsed parsed = parse(c.script);
    EXPECT_EQ(parsed.result, 0) << c.script;
    EXPECT_EQ(parsed.actions, c.actions) << c.script;
  }
}

TEST(SurfaceScript, RejectsSyntaxErrors) {
  for (const char* script :
       {"x = 1", ";", "{ }", "x = ;", "apply 3;", "x = (1;", "texture[0].constant = 1;", "}", "\"a"}) {
    EXPECT_EQ(parse(script).result, 1) << script;
    EXPECT_EQ(ss_nerrs, 1) << script;
  }
  const Parsed deep = parse("x = " + std::string(50000, '('));
  EXPECT_EQ(deep.result, 2);
  EXPECT_EQ(deep.actions, "x error: parser stack overflow");
  EXPECT_EQ(parse("x = " + std::string(9000, '(') + "1" + std::string(9000, ')') + ";").result, 0);
}

TEST(SurfaceScript, CopiesUnknownCharactersToTheOutput) {
  const Parsed parsed = parse("x & = 1;\n!\ty = 2 ? ;");
  EXPECT_EQ(parsed.result, 0);
  EXPECT_EQ(parsed.echoed, "&\n!?");
  EXPECT_EQ(parse("").result, 0);
}

}  // namespace
