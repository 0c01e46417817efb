/*
 * Checks the fragment program parser through what it hands back: a report with message, position
 * and line, and a parsed program with registers, counts and instructions. One helper runs the
 * parser under the same two sets of limits for all tests, so many expected errors and counts
 * depend on those numbers. Refused programs come from a table, where each entry names the spot the
 * error must point at. Other tests read back the contents of accepted programs, and the last one
 * damages a valid program thousands of times to see that a refusal still carries a message and a
 * position inside the text.
 */
#include <gtest/gtest.h>

#include <random>
#include <string>

#include "client/context/shaders/fragment_program.h"

namespace {

// The numbers depend on each other. The total of 160 is the 128 ALU plus 32 texture instructions,
// so a program that breaks one of those two limits can still be within the total. Indirections
// stop at 31, one below the texture instructions, so 32 TEX in a dependent chain pass the
// instruction limit and fail only on indirections.
constexpr ArbProgramLimits small = {.instructions = 160,
                                    .temporaries = 46,
                                    .parameters = 32,
                                    .attributes = 10,
                                    .localParameters = 32,
                                    .envParameters = 32,
                                    .aluInstructions = 128,
                                    .texInstructions = 32,
                                    .texIndirections = 31};
// Four legacy units against sixteen image units lets the table tell the two apart: state.texenv[4]
// is refused, while texture[5] is accepted in a later test.
constexpr Limits limits = {.textureUnits = 4, .textureCoords = 8, .textureImageUnits = 16, .drawBuffers = 4};

// Returns the report and fills `parsed`, so a test can check both the message and the resulting
// program from one call.
ProgramTextReport parse(const std::string& text, ParsedFragmentProgram& parsed) {
  return __glParseFragmentProgram(text, small, limits, parsed);
}

// `times` must not be negative, because the countdown stops only on reaching zero. Zero gives an
// empty string.
std::string repeat(const std::string& text, int times) {
  std::string all;
  while (times--) all += text;
  return all;
}

// `at`: last occurrence in the program is the error position. All programs have one line after the header.
struct Refused {
  std::string body;
  // Takes in following characters where a shorter text would match too late. In palette[0].row[0]
  // both "0" and "0]" last occur in the row index, but "0]." picks the palette index.
  const char* at;
  const char* message;
};

TEST(FragmentParser, ReportsErrorsAndTheirPositions) {
  // Declares the temporary that many bodies need, so that they get past the undefined variable
  // check and fail on the intended error.
  const std::string t = "TEMP r; ";
  // Many bodies go just past a limit set above: p[33] against 32 parameters, texcoord[8] against 8
  // coordinates, color[4] against 4 draw buffers. Changing a limit means changing those bodies
  // too. Two entries stay under the limit by themselves, 31 bindings against 32 and 126 MOVs
  // against 128, so their errors depend on what the fog option adds.
  const Refused cases[] = {
      {"OPTION ARB_fog;", "ARB_fog;", "invalid option name"},
      {"OPTION ARB_fog_exp,", ",", "unexpected token"},
      {t + "OPTION ARB_fog_exp;", "OPTION", "invalid statement"},
      {t + "MOV r, r; @", "@", "invalid character"},
      {"PARAM p = 1e;", "1e", "Invalid scientific notation."},
      {"PARAM p = 2x;", "2x", "invalid suffix on number"},
      {"TEMP 1;", "1;", "internal error"},
      {"TEMP state;", "state", "reserved variable name"},
      {t + "TEMP r;", "r;", "redeclared variable name"},
      {t + "ALIAS 1 = r;", "1 =", "invalid variable name"},
      {"ALIAS a = b;", "b;", "undefined variable binding in alias"},
      {"PARAM p[0] = { 1 };", "0]", "invalid parameter array size"},
      {"PARAM p[33] = { 1 };", "33]", "invalid parameter array size"},
      {"PARAM p[3] = { 1, 2 };", ";", "array size and binding count mismatch"},
      {"PARAM p[2] = { 1, 2, 3 };", "3 }", "too many array initializers"},
      {"ATTRIB a = vertex.color;", "vertex", "invalid fragment attribute binding"},
      {"ATTRIB a = fragment.normal;", "normal", "invalid fragment attribute binding item"},
      {"ATTRIB a = fragment.color.[;", "[", "invalid color type"},
      {"ATTRIB a = fragment.texcoord[8];", "8", "invalid texture coordinate"},
      {"OUTPUT o = result.position;", "position", "invalid result binding"},
      {"OPTION ZOX_draw_buffers; OUTPUT o = result.color[4];", "4", "invalid output color"},
      {"OUTPUT o = result.color[0];", "[", "unexpected token"},
      {"PARAM p = fragment.color;", "fragment", "invalid parameter binding"},
      {t + "MOV r, - -1;", "-1", "consecutive sign operators"},
      {"PARAM p = {a};", "a}", "invalid constant"},
      {"PARAM p = program.other[1];", "other", "invalid program parameter type"},
      {"PARAM p = program.env[32];", "32", "invalid program environment parameter number"},
      {"PARAM p = program.local[32];", "32", "invalid program local parameter number"},
      {"PARAM p[] = { program.env[3..2] };", "2]", "invalid program parameter range"},
      {"PARAM p = state.clip[0].plane;", "clip", "invalid state binding"},
      {"PARAM p = state.depth.near;", "near", "invalid depth property"},
      {"PARAM p = state.fog.near;", "near", "invalid fog property"},
      {"PARAM p = state.light[8].ambient;", "8", "invalid light number"},
      {"PARAM p = state.lightprod[200].ambient;", "200", "invalid light number"},
      {"PARAM p = state.light[0].color;", "color", "invalid light property"},
      {"PARAM p = state.light[0].spot.half;", "half", "invalid spot light property"},
      {"PARAM p = state.lightmodel.diffuse;", "diffuse", "invalid light model property"},
      {"PARAM p = state.lightprod[0].emission;", "emission", "invalid light product property"},
      {"PARAM p = state.material.back.half;", "half", "invalid material property"},
      {"PARAM p = state.texenv[0].half;", "half", "invalid texenv property"},
      {"PARAM p = state.texenv[4].color;", "4", "invalid legacy texture unit"},
      {"PARAM p = state.matrix.color.row[0];", "color", "invalid matrix property"},
      {"PARAM p = state.matrix.modelview[1].row[0];", "1]", "invalid modelview matrix number"},
      {"PARAM p = state.matrix.palette[0].row[0];", "0].", "invalid palette matrix number"},
      {"PARAM p = state.matrix.program[32].row[0];", "32", "invalid program matrix number"},
      {"PARAM p = state.matrix.mvp.[;", "[", "invalid matrix modifier"},
      {"PARAM p = state.matrix.mvp.half;", "half", "invalid matrix row selector"},
      {"PARAM p = state.matrix.mvp.row[4];", "4", "invalid matrix row number"},
      {"PARAM p[] = { state.matrix.mvp.row[2..1] };", "]", "invalid matrix row range"},
      {"PARAM p = state.matrix.mvp;", ";", "missing matrix row selector"},
      {"MOV 1, 2;", "1,", "invalid destination register"},
      {"PARAM p = 1; MOV p, 2;", "p, 2", "invalid destination register type"},
      {"MOV r, 2;", "r,", "undefined variable"},
      {t + "MOV r.xyzwx, 2;", "xyzwx", "invalid writemask"},
      {t + "MOV r.xg, 2;", "xg", "invalid writemask components"},
      {t + "MOV r.yx, 2;", "yx", "invalid writemask order"},
      {t + "MOV r.xx, 2;", "xx", "invalid writemask order"},
      {t + "MOV r.s, 2;", "s,", "invalid component"},
      {t + "MOV r, ;", ";", "invalid source register"},
      {t + "OUTPUT o = result.color; MOV r, o;", "o;", "invalid source register type"},
      {t + "PARAM a[2] = { 1, 2 }; MOV r, a[r];", "r]", "invalid array addressing"},
      {t + "PARAM a[2] = { 1, 2 }; MOV r, a[2];", "2]", "invalid array index"},
      {t + "MOV r, r.xy;", "xy", "invalid swizzle suffix"},
      {t + "MOV r, r.xyzg;", "xyzg", "invalid swizzle suffix"},
      {t + "RCP r, r;", ";", "unexpected token"},
      {t + "SWZ r, r, x, g, 0, 1;", "g", "invalid extended swizzle selector"},
      {t + "SWZ r, r, x, 2, 0, 1;", "2", "invalid extended swizzle selector"},
      {t + "TEX r, r, r, 2D;", "r, 2D", "invalid texture image unit"},
      {t + "TEX r, r, texture[16], 2D;", "16", "invalid texture image unit number"},
      {t + "TEX r, r, texture[0], SHADOW2D;", "SHADOW2D", "invalid texture target"},
      {t + repeat("MOV r, r; ", 129), "MOV", "too many ALU instructions"},
      {t + repeat("KIL r; ", 33), "KIL", "too many texture instructions"},
      {"PARAM p[32] = {" +
           [] {
             // Fills all 32 parameters with different values, since equal constants may share a
             // slot. The 33 for q is not among 0 to 31, so it needs a slot of its own and finds
             // none.
             std::string list;
             for (int i = 0; i < 32; i++) list += (i ? "," : "") + std::to_string(i);
             return list;
           }() +
           "}; PARAM q = 33;",
       ";", "too many constants"},
      // Found after the whole text has been parsed
      {"OPTION ARB_fog_exp; OPTION ARB_fog_linear;", "END", "more than one fog option"},
      {"OPTION ARB_precision_hint_nicest; OPTION ARB_precision_hint_fastest;", "END",
       "more than one precision hint option"},
      {"TEMP a" +
           [] {
             // Together with a, the names t0 to t45 make 47 temporaries against a limit of 46.
             std::string list;
             for (int i = 0; i < 46; i++) list += ", t" + std::to_string(i);
             return list;
           }() +
           ";",
       "END", "too many temporaries"},
      {"OPTION ARB_fog_linear; PARAM p[] = { program.env[0..30] };", "END", "too many program parameters"},
      {"OPTION ARB_fog_exp; " + t + repeat("MOV r, r; ", 126), "END", "too many ALU instructions"},
      {t + repeat("TEX r, r, texture[0], 2D; ", 32), "END", "too many indirections"},
      {"ATTRIB a = fragment.color; ATTRIB b = fragment.color.secondary; ATTRIB c = fragment.fogcoord;" +
           [] {
             // Eight texture coordinates and the three attributes before them make 11 against a
             // limit of 10. No instruction reads them, so a binding alone has to count.
             std::string list;
             for (int i = 0; i < 8; i++)
               list += "ATTRIB t" + std::to_string(i) + " = fragment.texcoord[" + std::to_string(i) + "];";
             return list;
           }(),
       "END", "too many fragment attributes"},
      {t + "TEX r, r, texture[0], 2D; TEX r, r, texture[0], 3D;", "END", "multiple targets on texture context"},
  };
  for (const Refused& c : cases) {
    // The header and its newline take 11 characters, so the body starts at offset 11. For "TEMP
    // 1;" the search text "1;" is found at 16, which is the position the report must give.
    const std::string text = "!!ARBfp1.0\n" + c.body + " END";
    // A new object for each case, so `valid` cannot be left over from an earlier one.
    ParsedFragmentProgram parsed;
    const ProgramTextReport report = parse(text, parsed);
    EXPECT_STREQ(report.message, c.message) << text;
    // A search text that does not occur in the program turns into -1 here, so a typing error in
    // the table fails the test unless the report also has no position.
    EXPECT_EQ(report.position, static_cast<int>(text.rfind(c.at))) << text;
    EXPECT_EQ(report.line, 2) << text;
    EXPECT_FALSE(parsed.valid);
  }
}

// Header errors point at the first character that does not fit: 0 for a leading space, 9 for the
// last digit of 1.1, and 4, the length of the text, when the header breaks off.
TEST(FragmentParser, ReportsLinesAndHeaderErrors) {
  ParsedFragmentProgram parsed;
  EXPECT_EQ(parse(" !!ARBfp1.0\nEND", parsed).position, 0);
  EXPECT_EQ(parse("!!ARBfp1.1\nEND", parsed).position, 9);
  EXPECT_EQ(parse("!!AR", parsed).position, 4);
  EXPECT_EQ(parse("!!ARBfp1.0\r\n\n\r#c\r\n oops", parsed).line, 5);
  // Nothing but END may close the program: the x after it, at offset 15, is refused.
  EXPECT_EQ(parse("!!ARBfp1.0\nEND x", parsed).position, 15);
  char text[programReportSize];
  parse("!!ARBfp1.0" + std::string(11999, '\n') + "oops", parsed).format(text, sizeof text);
  EXPECT_STREQ(text, "invalid statement");
  // A vector with two values is accepted with a warning. The missing components become 0 for z and
  // 1 for w, giving 1, 2, 0, 1.
  const ProgramTextReport warning = parse("!!ARBfp1.0 PARAM c = {1, 2}; TEMP r; MOV r, c; END", parsed);
  warning.format(text, sizeof text);
  EXPECT_TRUE(parsed.valid);
  // A warning on an accepted program has no error position, which -1 marks.
  EXPECT_EQ(warning.position, -1);
  EXPECT_STREQ(text,
               "line 1: warning: <paramConstVector> rule match where parser is supplying some default component(s)");
  EXPECT_EQ(parsed.constants[0], (std::array<float, 4>{1, 2, 0, 1}));
}

// One program that uses aliases, ranges, repeated bindings and dependent texture reads, so that
// each count below differs from a plain count of names in the text.
TEST(FragmentParser, AllocatesRegistersAndCountsResources) {
  ParsedFragmentProgram p;
  const ProgramTextReport report = parse(
      "!!ARBfp1.0 OPTION ARB_fog_exp2; OPTION ZOX_draw_buffers;"
      "PARAM a[] = { program.env[2..4], 0.5 }; TEMP t, $u; ALIAS v = $u; ATTRIB col = fragment.color.secondary;"
      "TEX t, fragment.texcoord[3], texture[2], CUBE;"
      "MUL_SAT v.xw, a[1], -program.env[3].wzyx;"
      "MAD $u, a[3], 0.5, col;"
      "TXP $u, t, texture[5], RECT;"
      "SWZ t, col, -x, 0, -1, 1; KIL t; MOV result.color[2], $u; MOV result.depth, fragment.position; END",
      p);
  // Stops the test here on failure, because the lines below index into vectors that a refused
  // program may not have filled.
  ASSERT_TRUE(p.valid) << report.message;
  // The array binds env[2], env[3], env[4] and 0.5. The later program.env[3] and 0.5 are the same
  // bindings again and add nothing.
  EXPECT_EQ(p.parameters.size(), 4u);
  // Secondary color, texcoord[3] and position. The fog coordinate that the fog option needs is
  // reported by a flag and not counted here.
  EXPECT_EQ(p.attributes.size(), 3u);
  EXPECT_EQ(p.constants.size(), 1u);
  // v is another name for $u, so only t and $u take registers.
  EXPECT_EQ(p.temporaryCount, 2u);
  // The first TEX is in phase one. TXP reads t, which that TEX wrote, and starts phase two. KIL
  // reads the t written by SWZ and starts phase three.
  EXPECT_EQ(p.texIndirections, 3u);
  EXPECT_EQ(p.aluInstructionCount, 5u);
  // KIL counts as a texture instruction beside TEX and TXP.
  EXPECT_EQ(p.texInstructionCount, 3u);
  EXPECT_EQ(p.texCoordMask, 8u);
  // Bits 2 and 5, for texture[2] and texture[5].
  EXPECT_EQ(p.unitMask, 0x24u);
  EXPECT_EQ(p.unitTarget[5], std::uint32_t{FP_TARGET_RECT});
  EXPECT_TRUE(p.readsSecondaryColor && p.needsFogCoord && p.readsPosition && p.usesKill && p.writesDepth);
  EXPECT_EQ(p.fogMode, GLenum{GL_EXP2});
  const FragmentProgramInstruction& mul = p.instructions[1];
  EXPECT_EQ(mul.opcode, saturatingOpcode(FP_MUL));
  // Bit 0 for x plus bit 3 for w.
  EXPECT_EQ(mul.writeMask, 9u);
  // a[1] and program.env[3] are the same parameter, so both operands must share a slot. Negation
  // and swizzle belong to the operand.
  EXPECT_EQ(mul.source[0].slot, mul.source[1].slot);
  EXPECT_TRUE(mul.source[1].negate);
  EXPECT_EQ(mul.source[1].swizzle[0], 3u);
  EXPECT_EQ(p.instructions[4].source[0].swizzle[0], 6u);
  EXPECT_EQ(p.instructions[4].source[0].swizzle[2], 10u);
  // Indexed by instruction: number 6, counted from 0, is the MOV to result.color[2].
  EXPECT_EQ(p.outputColor[6], 2);
  EXPECT_EQ(p.instructions.back().opcode, FP_END);
}

// Covers values beyond the range of a float, which become infinity or zero and are not refused,
// and 4294967296, which no longer fits in 32 unsigned bits.
TEST(FragmentParser, ReadsNumbersOfAnySize) {
  ParsedFragmentProgram p;
  parse("!!ARBfp1.0 PARAM a[] = { {.5,1.,2.5e1,1e-2}, 1e1000, 1e-1000, 4294967296, -0.1 }; END", p);
  // Guards the indexing below, since the result of the parse itself is not checked.
  ASSERT_EQ(p.constants.size(), 5u);
  EXPECT_EQ(p.constants[0], (std::array<float, 4>{0.5f, 1, 25, 0.01f}));
  EXPECT_EQ(p.constants[1][0], std::numeric_limits<float>::infinity());
  EXPECT_EQ(p.constants[2][0], 0);
  EXPECT_EQ(p.constants[3][0], 4294967296.0f);
  EXPECT_EQ(p.constants[4][0], -0.1f);
}

// Any invalid text must give a message, and a position within the text.
TEST(FragmentParser, SurvivesInvalidTexts) {
  const std::string whole =
      "!!ARBfp1.0\nOPTION ARB_fog_exp;\nPARAM a[4] = { program.env[0..1], {1,2.5,-3}, state.matrix.mvp.row[1] };\n"
      "PARAM m[] = { state.matrix.texture[1].inverse };\nTEMP t, u; ALIAS v = t; OUTPUT o = result.color;\n"
      "TEX t, fragment.texcoord[0], texture[0], 2D;\nMAD_SAT u.xyz, -t.wzyx, a[2], fragment.color.x;\n"
      "SWZ v, u, 1, -x, 0, w; KIL u; # comment\nLRP o, v, m[3], state.light[1].half; END\n";
  std::vector<std::string> words;
  // Cuts the text into runs of letters and digits, and single characters for the rest, so "a[4]"
  // gives a, [, 4 and ]. Joining the pieces restores the text exactly.
  for (std::size_t i = 0; i < whole.size();) {
    std::size_t end = i + 1;
    if (std::isalnum(whole[i]))
      while (end < whole.size() && std::isalnum(whole[end])) end++;
    words.push_back(whole.substr(i, end - i));
    i = end;
  }
  // The fixed seed makes each run of the test produce the same texts, so a failure can be
  // repeated.
  std::mt19937 random(7);
  int accepted = 0;
  for (int run = 0; run < 5000; run++) {
    std::vector<std::string> mutated = words;
    // One to three changes leave most of the program intact, so errors also turn up deep in the
    // parser and not just at the start.
    for (unsigned n = 1 + random() % 3; n; n--) {
      const auto at = mutated.begin() + random() % mutated.size();
      const std::string other = words[random() % words.size()];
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
          break;
      }
    }
    std::string text;
    for (const std::string& word : mutated) text += word;
    // Cuts about one text in eight to a random shorter length, possibly zero, to end it in the
    // middle of a statement or token.
    if (random() % 8 == 0) text.resize(random() % text.size());
    ParsedFragmentProgram parsed;
    const ProgramTextReport report = parse(text, parsed);
    accepted += parsed.valid;
    if (!parsed.valid) {
      ASSERT_TRUE(*report.message) << text;
      ASSERT_GE(report.position, 0) << text;
      // The position may equal the length, as an error at the end of the text points just behind
      // the last character.
      ASSERT_LE(report.position, static_cast<int>(text.size())) << text;
    }
  }
  // Shows that some damaged texts still parse. Without this, a parser that refused everything
  // would pass.
  EXPECT_GT(accepted, 25);
}

}  // namespace
