#include "client/shaders/arb/text_parser.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "client/shaders/arb/text_grammar.h"

namespace {

constexpr PPLimits limits = {.envParameters = 128,
                             .localParameters = 128,
                             .programMatrices = 32,
                             .textureCoords = 8,
                             .textureUnits = 16,
                             .vertexUnits = 4,
                             .clipPlanes = 6,
                             .lights = 8,
                             .vertexAttributes = 16};

PPReport parse(const std::string& text, PPStream& stream) {
  return PPParserParse(text, PP_VERTEX, limits, false, stream);
}
PPReport parse(const std::string& text) {
  PPStream stream;
  return parse(text, stream);
}

std::string repeat(const std::string& text, int times) {
  std::string all;
  while (times--) all += text;
  return all;
}

TEST(TextParts, AreTheWordsAndSignsOfTheText) {
  const std::pair<const char*, const char*> cases[] = {
      {"MOV R0.x, -1.5; # c", "MOV R0 . x , -1.5 ;"},
      {"c[A0.x+5]", "c [ A0 . x +5 ]"},
      {"a-b", "a - b"},
      {"x - y", "x - y"},
      {"- 1", "-1"},
      {"1.5e-3", "1.5e-3"},
      {"[0..3]", "[ 0 .. 3 ]"},
      {"{1,2.5}", "{ 1 , 2.5 }"},
      {"{1\n2.5,-.5}", "{ 1 2.5 , -.5 }"},
  };
  for (const auto& [text, expected] : cases) {
    TextParts parts(text, false);
    std::string found;
    while (const TextPart* part = parts.read()) found += (found.empty() ? "" : " ") + std::string(part->text);
    EXPECT_EQ(found, expected);
  }
}

// The hint is the part that the message names; the position is where the text goes on behind it.
struct Refused {
  std::string body;
  int code;
  std::string hint;
};

TEST(VertexText, SaysWhatIsWrongAndWhere) {
  const std::string t = "TEMP R0, R1; PARAM c[] = { program.env[0..3] }; ADDRESS A0; ";
  const Refused cases[] = {
      {"OPTION ARB_fog_exp;", 5, "ARB_fog_exp"},
      {"MOVE R0, R1;", 6, "MOVE"},
      {t + "OPTION ARB_position_invariant;", 8, "OPTION"},
      {"END more", 9, "more"},
      {"PARAM p = program.foo;", 10, "foo"},
      {"PARAM p = {1, 2, 3, 4, 5};", 10, ","},
      {"PARAM p = state.matrix.mvp;", 10, ";"},
      {"PARAM p = state.matrix.mvp.row[4];", 10, "4"},
      {"OUTPUT o = result.depth;", 10, "depth"},
      {"PARAM p = state.light.ambient;", 11, "."},
      {t + "MOV R0.xx, R1;", 12, "xx"},
      {t + "MOV R0.r, R1;", 12, "r"},
      {t + "ARL A0, R1.x;", 12, ","},
      {t + "MOV R0, R1.xy;", 13, "xy"},
      {t + "MOV R0, c[A0.y];", 13, "y"},
      {t + "SWZ R0, R0, x, y, z;", 15, ";"},
      {"PARAM p = state.texgen[0].eye.x;", 17, "x"},
      {"TEMP MOV;", 18, "MOV"},
      {"TEMP vertex;", 18, "vertex"},
      {"ATTRIB a = vertex.position; ATTRIB b = vertex.attrib[0];", 19, "]"},
      {"ATTRIB a = vertex.texcoord[2]; ATTRIB b = vertex.attrib[10];", 19, "]"},
      {t + "RCP R0, vertex.color;", 20, "color"},
      {"PARAM p = {};", 21, "}"},
      {t + "ARL R0.x, R1.x;", 22, "R0"},
      {t + "MOV R0, A0;", 23, "A0"},
      {t + "MOV c, R0;", 24, "c"},
      {t + "MOV R9, R0;", 25, "R9"},
      {t + "MOV R0, R9;", 26, "R9"},
      {t + "TEMP R1;", 28, "R1"},
      {t + "MOV R0, R1 MOV", 30, "MOV"},
      {t + "ADD R0, R1;", 31, ";"},
      {t + "MOV R0, R1[0];", 32, "["},
      {t + "MOV R0, c;", 33, "c"},
      {t + "MOV R0, c[4];", 35, "4"},
      {t + "MOV R0, c[-1];", 35, "-1"},
      {t + "MOV R0, c[A0.x+64];", 36, "+64"},
      {"PARAM p[3] = { program.env[0] };", 37, "}"},
      {t + "MVMULT R0, c;", 38, ";"},
      {t + "MOV R0", 42, "R0"},
      {"PARAM p = program.env[128];", 43, "]"},
      {"PARAM p = program.local[128];", 44, "]"},
      {"PARAM p = state.matrix.program[32].row[0];", 45, "]"},
      {t + repeat("MOV R0, R1;", 1025), 47, ";"},
      {"TEMP a[2147483647], b[2147483647], c[4];", 48, ";"},
      {"PARAM p[] = { program.env[0..127], program.local[0..127], 1 };", 49, "1"},
      {"ALIAS a = 1, a; PARAM p[] = { a };", 49, "1"},
      {t + repeat("MOV R0, vertex.position;", 257), 50, "position"},
      {t + repeat("MOV result.position, R0;", 257), 51, "position"},
      {"ADDRESS a, b;", 52, ";"},
      {"OUTPUT o = result.texcoord[32];", 53, "]"},
      {"PARAM p = state.matrix.texture[8].row[0];", 53, "]"},
      {"PARAM p = state.matrix.modelview[4].row[0];", 54, "]"},
      {"PARAM p = state.clip[6].plane;", 56, "]"},
      {"PARAM p = state.lightprod[200].ambient;", 57, "]"},
      {"ATTRIB a = vertex.attrib[16];", 58, "]"},
  };
  for (const Refused& c : cases) {
    const std::string end = c.code == 42 ? "" : " END";
    const std::string text = "!!ARBvp1.0\r\n" + c.body + end;
    const PPReport report = parse(text);
    EXPECT_EQ(report.code, c.code) << text.substr(0, 300);
    EXPECT_EQ(report.message,
              "Error on line 2: " + std::string(programErrorText(c.code)) + " (hint: '" + c.hint + "')");
    EXPECT_GT(report.position, 12) << text.substr(0, 300);
    EXPECT_LE(report.position, static_cast<int>(text.size()));
  }
}

TEST(VertexText, KnowsItsHeaderAndItsLines) {
  EXPECT_EQ(parse("!!ARBvp1.0 END").code, 0);
  EXPECT_EQ(parse("!!ARBvp1.0\n").message, "Error on line 1: unexpected end of program (hint: '!!ARBvp1.0')");
  EXPECT_EQ(parse("!!ARBvp1.1\nEND").message, "Error on line 1: missing or invalid version (hint: '!!ARBvp1.1')");
  EXPECT_EQ(parse("!!ARBfp1.0\nEND").code, 4);
  const std::string text = "!!ARBvp1.0 # comment\nTEMP a;\r\nMOV a,\rb ; END";
  const PPReport report = parse(text);
  EXPECT_EQ(report.message, "Error on line 4: undefined source identifier (hint: 'b')");
  EXPECT_EQ(report.position, static_cast<int>(text.find(" ; END") + 1));
  EXPECT_EQ(parse("!!ARBvp1.0 " + std::string(300, 'a')).code, 42);
  EXPECT_EQ(parse("!!ARBvp1.0 MVMULT R0, c, v; END").message,
            "Error in macro MVMULT on line 1: undefined destination identifier (hint: 'R0')");
}

TEST(VertexText, BecomesWords) {
  PPStream stream;
  EXPECT_EQ(PPStreamGetStream(stream),
            (PPStreamBlock{0, 0, 0xB0000, 0xB0000, 0xB0000, 0xB0000, 0xB0000, 0xB0000, 0xB0000, 0xB0000, 0xC0000, 0}));
  ASSERT_EQ(parse("!!ARBvp1.0 TEMP t; PARAM p[] = { state.matrix.mvp, program.local[5], {1,2} }; ADDRESS A;"
                  "ALIAS out = result.position; ARL A.x, p[4].x; MOV out.zx, -p[A.x-2].wzyx; "
                  "SWZ t, vertex.color, -x, 1, 0, -1; EXP t, 2.0; MVMULT t, p, vertex.position; END",
                  stream)
                .message,
            "");
  EXPECT_EQ(stream.parameters[2], BOUND_SLOT(2) | PARAMETER_KIND(PARAMETER_MATRIX_ROW) | MATRIX_ROW(2));
  EXPECT_EQ(stream.parameters[4], BOUND_SLOT(4) | PARAMETER_KIND(PARAMETER_LOCAL) | PARAMETER_INDEX(5));
  EXPECT_EQ(stream.parameterArrays, std::vector<std::uint32_t>{ARRAY_FIRST(0) | ARRAY_LAST(5)});
  EXPECT_EQ(stream.constants[0], (std::array<float, 4>{1, 2, 0, 1}));
  EXPECT_EQ(stream.constants[1], (std::array<float, 4>{2, 2, 2, 2}));
  ASSERT_EQ(stream.operations.size(), 8u);
  const PPOperation& move = stream.operations[1];
  EXPECT_EQ(move.destination, WRITE_MASK(0b1010) | DESTINATION_FILE(3) | REGISTER(0));
  EXPECT_EQ(move.source[0], RELATIVE(1) | RELATIVE_OFFSET(0x1FE) | NEGATE(1) | SOURCE_FILE(2) | SOURCE_SELECT(0x1B));
  EXPECT_EQ(stream.operations[2].source[1], EXTENDED_SELECT(0xA984));
  EXPECT_EQ(stream.attributes.size(), 5u);  // one for each use
  EXPECT_TRUE(sameBinding(stream.attributes[1], stream.attributes[2]));
  EXPECT_FALSE(sameBinding(stream.attributes[0], stream.attributes[1]));

  const PPStreamBlock block = PPStreamGetStream(stream);
  EXPECT_EQ(block[PP_TEMPORARIES], 0x10u);
  const std::uint32_t instructions = SECTION_OFFSET.of(block[PP_INSTRUCTIONS]);
  const std::uint32_t end = SECTION_OFFSET.of(block[PP_RASTER_OPERATIONS]);
  EXPECT_EQ(block[instructions], stream.operations[0].operation);
  EXPECT_EQ(block[end], PREVIOUS_COUNT(2));
  EXPECT_EQ(SECTION_OFFSET.of(block[PP_CONSTANTS]), (end / 4 + 1) * 4);
  EXPECT_EQ(block.size(), SECTION_OFFSET.of(block[PP_CONSTANTS]) + 8);

  PPStream again;
  PPStreamAttachStream(again, block);
  EXPECT_TRUE(PPStreamCompare(stream, again));
  EXPECT_EQ(PPStreamGetStream(again), block);
  again.operations[1].source[0] ^= 1;
  EXPECT_FALSE(PPStreamCompare(stream, again));
}

TEST(VertexText, OfTheSecondVersionBranches) {
  PPStream stream;
  ASSERT_EQ(parse("!!ARBvp2.0 TEMP a; BRA L2 (GT.x); L1: MOVC a.xy (EQ), a; L2: RET; BRA L1; END", stream).message, "");
  EXPECT_EQ(BRANCH_TARGET.of(stream.operations[0].operation), 2u);
  EXPECT_EQ(BRANCH_TARGET.of(stream.operations[3].operation), 1u);
  EXPECT_EQ(CONDITION.of(stream.operations[0].destination), 3u);
  EXPECT_EQ(UPDATES_CONDITION.of(stream.operations[1].operation), 1u);
  EXPECT_EQ(parse("!!ARBvp2.0 BRA nowhere; END").message, "Error on line 1: undefined branch label (hint: 'END')");
  EXPECT_EQ(parse("!!ARBvp2.0 L1: L1: END").code, 29);
  EXPECT_EQ(parse("!!ARBvp2.0 TEMP a; MOV a (XX), a; END").code, 16);
  EXPECT_EQ(parse("!!ARBvp1.0 TEMP MOVC; END").code, 0);
  EXPECT_EQ(parse("!!ARBvp2.0 TEMP MOVC; END").code, 18);
}

// What no program text can say yet.
TEST(VertexText, CouldHaveMacrosAndBlocksOfItsOwn) {
  PPStream stream;
  PPParser parser(PP_VERTEX, limits, false, stream);
  const auto read = [&](const char* text) { parser.PPParserAttachString(text, false); };
  read("{ TWICE to, from } = { MUL to, from, 2;\nADD to, to, 1; } ;");
  parser.PPParserParseMacroDeclaration();
  read("TEMP t; TWICE t, t;");
  EXPECT_EQ(parser.PPParserParseStatement(), PPParser::DONE);
  EXPECT_EQ(parser.PPParserParseStatement(), PPParser::DONE);
  ASSERT_EQ(stream.operations.size(), 2u);
  EXPECT_EQ(stream.operations[1].source[0], SOURCE_FILE(1) | SOURCE_SELECT(0xE4));

  read("START;");
  parser.PPParserParseBlock();
  read("MOV t, 1;");
  EXPECT_THROW(parser.PPParserParseStatement(), PPErrorCode);  // names of the block around are not seen
  read("END;");
  parser.PPParserParseBlock();
  read("MOV t, 1;");
  EXPECT_EQ(parser.PPParserParseStatement(), PPParser::DONE);

  const auto codeOf = [&](const char* text, void (PPParser::*rule)()) {
    read(text);
    try {
      (parser.*rule)();
      return 0;
    } catch (const PPErrorCode code) {
      return static_cast<int>(code);
    }
  };
  EXPECT_EQ(codeOf("END;", &PPParser::PPParserParseBlock), 7);
  EXPECT_EQ(codeOf("START", &PPParser::PPParserParseBlock), 42);
  EXPECT_EQ(codeOf("{ A b c } = { } ;", &PPParser::PPParserParseMacroDeclaration), 31);
  EXPECT_EQ(codeOf("{ A b } { } ;", &PPParser::PPParserParseMacroDeclaration), 10);
  EXPECT_EQ(codeOf("{ A b } = { } END", &PPParser::PPParserParseMacroDeclaration), 30);
}

TEST(FragmentText, HasAGrammarOfItsOwn) {
  const auto read = [](const std::string& body, PPStream& stream) {
    return PPParserParse("!!ARBfp1.0 TEMP t; " + body + " END", PP_FRAGMENT, limits, false, stream).code;
  };
  PPStream stream;
  ASSERT_EQ(read("PARAM p[] = { state.texenv[2].color, state.depth.range }; TEX_SAT t.rg, fragment.texcoord[1],"
                 "texture[3], RECT; KIL -t.a; MOV result.color, t.bgra; MOV result.depth.z, t;",
                 stream),
            0);
  EXPECT_EQ(PPStreamGetTexOperationCount(stream), 1u);
  const PPOperation& sample = stream.operations[0];
  EXPECT_EQ(SATURATES.of(sample.operation), 1u);
  EXPECT_EQ(sample.source[1], TEXTURE_TARGET(2) | TEXTURE_UNIT(3));
  EXPECT_EQ(WRITE_MASK.of(sample.destination), 0b1100u);
  EXPECT_EQ(SOURCE_SELECT.of(stream.operations[2].source[0]), 0b11000110u);
  const std::pair<const char*, int> refused[] = {
      {"MOV t.xg, t;", 12},
      {"MOV t, t.xyza;", 13},
      {"TEX t, t, texture[0], 4D;", 14},
      {"TEX t, t, texture[2], 2D; TEX t, t, texture[2], 3D;", 40},
      {"TEX t, t, texture[16], 2D;", 53},
      {"MOV t, vertex.color;", 26},
      {"ADDRESS a;", 6},
      {"TEMP KIL;", 18},
      {"TEMP MOV_SAT;", 18},
  };
  for (const auto& [body, code] : refused) {
    PPStream broken;
    EXPECT_EQ(read(body, broken), code) << body;
  }
  EXPECT_EQ(PPParserParse("!!ARBfp1.0 OPTION ARB_fog_exp; OPTION ARB_fog_exp; OPTION ARB_fog_linear; END", PP_FRAGMENT,
                          limits, false, stream = {})
                .code,
            39);
}

TEST(VertexText, HasNumbersOfAnyForm) {
  PPStream stream;
  ASSERT_EQ(parse("!!ARBvp1.0 PARAM p[] = { 1.5, -.5, 1e1000, 0x10, -2e-1, {+1,- 2} }; END", stream).message, "");
  const float expected[] = {1.5f, -0.5f, std::numeric_limits<float>::infinity(), 16, -0.2f, 1};
  for (std::size_t i = 0; i < 6; i++) EXPECT_EQ(stream.constants[i][0], expected[i]);
  EXPECT_EQ(wholeInteger("010"), 8);
  EXPECT_EQ(wholeInteger("-0x2"), -2);
  EXPECT_FALSE(wholeInteger("1.5") || wholeInteger("") || wholeNumber("--1") || wholeNumber("1.5x"));
}

TEST(VertexText, EndsHoweverItIsBroken) {
  const std::string words[] = {
      "ALIAS", "a",        "=",       "1",     ",",      "a",        ";",     "PARAM",   "p",    "[",       "]",
      "=",     "{",        "a",       "}",     ";",      "TEMP",     "t",     ",",       "u",    "[",       "4",
      "]",     ";",        "ADDRESS", "A",     ";",      "ARL",      "A",     ".x",      ",",    "t",       ".x",
      ";",     "MOV",      "u",       "[",     "2",      "]",        ",",     "p",       "[",    "A",       ".",
      "x",     "+",        "1",       "]",     ";",      "MVMULT",   "t",     ",",       "p",    ",",       "vertex",
      ".",     "position", ";",       "MAD",   "result", ".",        "color", ".",       "back", ",",       "t",
      ".xyzw", ",",        "-",       "state", ".",      "material", ".",     "diffuse", ",",    "program", ".",
      "env",   "[",        "3",       "]",     ";",      "L",        ":",     "BRA",     "L",    ";",       "END"};
  std::mt19937 random(11);
  for (int run = 0; run < 5000; run++) {
    std::vector<std::string> mutated(std::begin(words), std::end(words));
    for (unsigned n = random() % 4; n; n--) {
      const auto at = mutated.begin() + static_cast<std::ptrdiff_t>(random() % mutated.size());
      const std::string other = words[random() % std::size(words)];
      switch (random() % 4) {
        case 0:
          mutated.erase(at);
          break;
        case 1:
          mutated.insert(at, other);
          break;
        case 2:
          *at = other;
          break;
        default:
          *at = static_cast<char>(random());
      }
    }
    std::string text = run % 2 ? "!!ARBvp2.0" : "!!ARBvp1.0";
    for (const std::string& word : mutated) text += (random() % 4 ? " " : "\n") + word;
    const PPReport report = parse(text);
    if (!report.code) continue;
    ASSERT_GE(report.position, 0) << text;
    ASSERT_LE(report.position, static_cast<int>(text.size())) << text;
  }
}

}  // namespace
