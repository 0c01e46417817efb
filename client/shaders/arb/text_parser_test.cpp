/*
 * Tests the parser from single parts up to whole programs: how text is split, which errors are
 * reported and where, and which words the parsed stream contains. Whole programs go through
 * `parse`, which calls readText with one shared set of limits and fills the stream that the caller
 * owns. Tests of parts, macros and blocks drive a PPParser directly and give it text with
 * readFrom. Errors are compared as plain numbers, so the tables depend on the numbering in
 * PP_ERRORS.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "client/shaders/arb/read_text.h"
#include "client/shaders/arb/text_grammar.h"

namespace {

// The fields left out keep their defaults, such as 1024 instructions and 256 parameters. The error
// tables use the first value past these limits, for example program.env[128].
constexpr PPLimits limits = {.envParameters = 128,
                             .localParameters = 128,
                             .programMatrices = 32,
                             .textureCoords = 8,
                             .textureUnits = 16,
                             .vertexUnits = 4,
                             .clipPlanes = 6,
                             .lights = 8,
                             .vertexAttributes = 16};

using Parser = PPHeld<PPParser>;
using Stream = PPHeld<PPStream>;

TextReport parse(const std::string& text, PPStream* stream, PPKind kind = PP_VERTEX) {
  return readText(text, kind, limits, stream);
}
// For tests that look only at the report. The stream is freed on return.
TextReport parse(const std::string& text) {
  const Stream stream(PPStreamCreate(), PPStreamFree);
  return parse(text, stream.get());
}

// `times` must not be negative, since the loop stops only when it reaches zero.
std::string repeat(const std::string& text, int times) {
  std::string all;
  while (times--) all += text;
  return all;
}

// Declares n0, n1 ... with the same binding.
std::string declared(const std::string& kind, const std::string& thing, int times) {
  // Two attributes give "ATTRIB n0 = vertex.position;ATTRIB n1 = vertex.position;".
  std::string all;
  for (int i = 0; i < times; ++i) all += kind + " n" + std::to_string(i) + " = " + thing + ";";
  return all;
}

// Normalises without expecting a header and then attaches the result as it is, so positions count
// in the normalised text. Calling it again replaces the text but keeps scopes, declarations and
// stream, which the macro test relies on.
void readFrom(PPParser& parser, std::string_view text) {
  std::string normal;
  for (const TextCharacter& c : PPParserPreprocessString(text, false)) normal += c.value;
  PPParserAttachString(parser, normal, false);
}

TEST(TextParts, AreNamesNumbersAndOperators) {
  // The minus is the difficult case: between names it is an operator, before a number it joins it
  // even across a blank, and in an exponent it stays inside. Likewise "0..3" must not be read as a
  // decimal point.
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
    const Parser parser(PPParserCreate(PP_VERTEX), PPParserFree);
    readFrom(*parser, text);
    // The loop ends when no part is left.
    std::string found, part;
    while (PPParserGetPart(*parser, part, false)) found += (found.empty() ? "" : " ") + part;
    EXPECT_EQ(found, expected);
  }
}

TEST(TextParts, CanBePutBack) {
  const Parser parser(PPParserCreate(PP_VERTEX), PPParserFree);
  readFrom(*parser, "one\n\ntwo # three\nfour");
  std::string part;
  char c = 0;
  // Nothing has been read yet, so there is no character to put back.
  EXPECT_FALSE(PPParserReturnCharacter(*parser, c));
  // Reading a part also takes the separators after it. After "one" both line ends are passed, so
  // the line is already 2. After "two" it is 3, and "four" has no line end behind it.
  for (const std::uint32_t lines : {2u, 3u, 3u}) {
    PPParserGetPart(*parser, part, false);
    EXPECT_EQ(parser->line, lines);
  }
  EXPECT_EQ(part, "four");
  EXPECT_FALSE(PPParserGetCharacter(*parser, c));
  // Goes back over "four" and then "two", which also takes back the line end between them.
  PPParserReturnPart(*parser);
  PPParserReturnPart(*parser);
  EXPECT_EQ(parser->line, 2u);
  // "one" and its two line ends are five characters, so "two" starts at 5.
  EXPECT_EQ(PPParserPosition(*parser), 5);
  EXPECT_TRUE(PPParserGetCharacter(*parser, c));
  EXPECT_EQ(c, 't');
}

// `hint`: the part that the message names. The error position is after it.
struct Refused {
  std::string body;
  int code;
  std::string hint;
};

TEST(VertexText, ReportsErrorsAndTheirPositions) {
  // Declarations for the cases that need operands: two temporaries, an array of four parameters
  // and an address register.
  const std::string t = "TEMP R0, R1; PARAM c[] = { program.env[0..3] }; ADDRESS A0; ";
  // Some sizes are chosen with care. The three temporaries arrays add up to 4294967298, which
  // would wrap to 2 in 32 bits and seem to fit. The alias that contains itself yields "1" again
  // and again until the parameter limit stops it. The 257 declarations with one binding exceed the
  // limit because declared names are not merged, unlike bindings written as operands.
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
      {"TEMP $a, 1a;", 18, "1a"},
      {"TEMP ,;", 18, ","},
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
      {"PARAM p[0] = { program.env[0] };", 37, "]"},
      {t + "MVMULT R0, c;", 38, ";"},
      {t + "MOV R0", 42, "R0"},
      {"PARAM p = program.env[128];", 43, "]"},
      {"PARAM p = program.local[128];", 44, "]"},
      {"PARAM p = state.matrix.program[32].row[0];", 45, "]"},
      {t + repeat("MOV R0, R1;", 1025), 47, ";"},
      {"TEMP a[2147483647], b[2147483647], c[4];", 48, ";"},
      {"PARAM p[] = { program.env[0..127], program.local[0..127], 1 };", 49, "1"},
      {"ALIAS a = 1, a; PARAM p[] = { a };", 49, "1"},
      {t + declared("ATTRIB", "vertex.position", 257), 50, "position"},
      {t + declared("OUTPUT", "result.position", 257), 51, "position"},
      {"ADDRESS a, b;", 52, ";"},
      {"OUTPUT o = result.texcoord[32];", 53, "]"},
      {"PARAM p = state.matrix.texture[8].row[0];", 53, "]"},
      {"PARAM p = state.matrix.modelview[4].row[0];", 54, "]"},
      {"PARAM p = state.clip[6].plane;", 56, "]"},
      {"PARAM p = state.lightprod[200].ambient;", 57, "]"},
      {"ATTRIB a = vertex.attrib[16];", 58, "]"},
  };
  for (const Refused& c : cases) {
    // Code 42 is the unexpected end of the program, so that case must go without END.
    const std::string end = c.code == 42 ? "" : " END";
    const std::string text = "!!ARBvp1.0\r\n" + c.body + end;
    const TextReport report = parse(text);
    // The text is cut in the output because some cases repeat an instruction a thousand times.
    EXPECT_EQ(report.code, c.code) << text.substr(0, 300);
    EXPECT_EQ(report.message,
              "Error on line 2: " + std::string(programErrorText(c.code)) + " (hint: '" + c.hint + "')");
    // The header and its line end take 12 characters, so an error in the body has to lie behind
    // them.
    EXPECT_GT(report.position, 12) << text.substr(0, 300);
    EXPECT_LE(report.position, static_cast<int>(text.size()));
  }
}

TEST(VertexText, ReportsHeaderErrorsAndLines) {
  EXPECT_EQ(parse("!!ARBvp1.0 END").code, 0);
  // When the text ends too early, the message names the last part that was read.
  EXPECT_EQ(parse("!!ARBvp1.0\n").message, "Error on line 1: unexpected end of program (hint: '!!ARBvp1.0')");
  EXPECT_EQ(parse("!!ARBvp1.1\nEND").message, "Error on line 1: missing or invalid version (hint: '!!ARBvp1.1')");
  // The header of a fragment program is refused for a vertex program.
  EXPECT_EQ(parse("!!ARBfp1.0\nEND").code, 4);
  const std::string text = "!!ARBvp1.0 # comment\nTEMP a;\r\nMOV a,\rb ; END";
  const TextReport report = parse(text);
  EXPECT_EQ(report.message, "Error on line 4: undefined source identifier (hint: 'b')");
  // The position is that of the next unread character, the semicolon after "b" and its blank.
  EXPECT_EQ(report.position, static_cast<int>(text.find(" ; END") + 1));
  // A single very long part at the end of the text must also end in an ordinary error.
  EXPECT_EQ(parse("!!ARBvp1.0 " + std::string(300, 'a')).code, 42);
  // MVMULT is known without a declaration. An error in its body names the macro, and its line is
  // counted in the body.
  EXPECT_EQ(parse("!!ARBvp1.0 MVMULT R0, c, v; END").message,
            "Error in macro MVMULT on line 1: undefined destination identifier (hint: 'R0')");
}

TEST(VertexText, IsEncodedAsWords) {
  const Stream stream(PPStreamCreate(), PPStreamFree);
  // An empty stream has eleven header words and one closing word. The section offsets are in the
  // upper half: 0xB is 11, where the instructions would start, and 0xC is 12, where the constants
  // would.
  EXPECT_EQ(PPStreamGetStream(*stream),
            (PPStreamBlock{0, 0, 0xB0000, 0xB0000, 0xB0000, 0xB0000, 0xB0000, 0xB0000, 0xB0000, 0xB0000, 0xC0000, 0}));
  ASSERT_EQ(parse("!!ARBvp1.0 TEMP t; PARAM p[] = { state.matrix.mvp, program.local[5], {1,2} }; ADDRESS A;"
                  "ALIAS out = result.position; ARL A.x, p[4].x; MOV out.zx, -p[A.x-2].wzyx; "
                  "SWZ t, vertex.color, -x, 1, 0, -1; EXP t, 2.0; MVMULT t, p, vertex.position; END",
                  stream.get())
                .message,
            "");
  const PPStreamBlock block = PPStreamGetStream(*stream);
  const auto parameters = sectionWords(block, PP_PARAMETERS), attributes = sectionWords(block, PP_ATTRIBUTES);
  const auto operations = operationsOf(block);
  // state.matrix.mvp fills four parameters, one per row, so parameter 2 is row 2 and
  // program.local[5] follows as number 4.
  EXPECT_EQ(parameters[2], BOUND_SLOT(2) | PARAMETER_KIND(PARAMETER_MATRIX_ROW) | MATRIX_ROW(2));
  EXPECT_EQ(parameters[4], BOUND_SLOT(4) | PARAMETER_KIND(PARAMETER_LOCAL) | PARAMETER_INDEX(5));
  // The array runs from 0 to 5: four matrix rows, one local parameter and one constant.
  EXPECT_EQ(sectionWords(block, PP_PARAMETER_ARRAYS)[0], ARRAY_FIRST(0) | ARRAY_LAST(5));
  EXPECT_EQ(sectionCount(block, PP_PARAMETER_ARRAYS), 1u);
  // Missing components of a vector are filled with 0 for z and 1 for w, while the bare number 2.0
  // below fills all four.
  EXPECT_EQ(constantsOf(block)[0], (std::array<float, 4>{1, 2, 0, 1}));
  EXPECT_EQ(constantsOf(block)[1], (std::array<float, 4>{2, 2, 2, 2}));
  // ARL, MOV, SWZ and EXP give one instruction each, and MVMULT expands to four.
  ASSERT_EQ(operations.size(), 8u);
  const PPOperation& move = operations[1];
  // The alias stands for the output binding. "zx" sets the bits for x and z, whatever their order.
  EXPECT_EQ(move.destination, WRITE_MASK(0b1010) | DESTINATION_FILE(3) | REGISTER(0));
  // The array starts at register 0, so no register bits are set. The offset -2 is 0x1FE in nine
  // bits and "wzyx" is 0x1B.
  EXPECT_EQ(move.source[0], RELATIVE(1) | RELATIVE_OFFSET(0x1FE) | NEGATE(1) | SOURCE_FILE(2) | SOURCE_SELECT(0x1B));
  // From the lowest four bits up: -x is 4, 1 is 8, 0 is 9 and -1 is 10.
  EXPECT_EQ(operations[2].source[1], EXTENDED_SELECT(0xA984));
  EXPECT_EQ(attributes.size(), 2u);  // equal bindings share one
  EXPECT_FALSE(PPStreamAttribBindingIsEqual(attributes[0], attributes[1]));

  EXPECT_EQ(block[PP_TEMPORARIES], 0x10u);
  const std::uint32_t instructions = SECTION_OFFSET.of(block[PP_INSTRUCTIONS]);
  const std::uint32_t end = SECTION_OFFSET.of(block[PP_RASTER_OPERATIONS]);
  EXPECT_EQ(block[instructions], operations[0].operation);
  // The word behind the last instruction still tells the number of sources of that instruction,
  // here 2.
  EXPECT_EQ(block[end], PREVIOUS_COUNT(2));
  // Constants start at the next multiple of four words behind the closing word. The two of them
  // take the eight words counted below.
  EXPECT_EQ(SECTION_OFFSET.of(block[PP_CONSTANTS]), (end / 4 + 1) * 4);
  EXPECT_EQ(block.size(), SECTION_OFFSET.of(block[PP_CONSTANTS]) + 8);

  const Stream again(PPStreamCreate(), PPStreamFree);
  // Reads the block back into a second stream, which must compare equal and give the same block
  // again.
  PPStreamAttachStream(*again, block);
  EXPECT_TRUE(PPStreamCompare(*stream, *again));
  EXPECT_EQ(PPStreamGetStream(*again), block);
  // One changed bit in an operand must be enough to make the streams differ.
  again->lists[PP_CHUNK_OPERATION]->chunks[1]->words[2] ^= 1;
  EXPECT_FALSE(PPStreamCompare(*stream, *again));
}

// A repeated binding takes one register.
TEST(VertexText, SharesRegistersOfRepeatedBindings) {
  std::string text = "!!ARBvp1.0 OPTION ARB_position_invariant; PARAM c[] = { program.env[0..7] }; TEMP t;";
  // Without sharing, the three parameters of each round would add up to 900, far above the limit
  // of 256.
  for (int i = 0; i < 300; ++i) text += "MAD t, vertex.color, program.local[3], 0.5; MOV result.color, {1, 2, 3};";
  const Stream stream(PPStreamCreate(), PPStreamFree);
  ASSERT_EQ(parse(text + " END", stream.get()).message, "");
  const PPStreamBlock block = PPStreamGetStream(*stream);
  // Four matrix rows from the option, eight elements of the array, and one each for
  // program.local[3], 0.5 and {1, 2, 3}.
  EXPECT_EQ(sectionCount(block, PP_PARAMETERS), 4u + 8 + 3);
  EXPECT_EQ(constantsOf(block), (std::vector<std::array<float, 4>>{{0.5f, 0.5f, 0.5f, 0.5f}, {1, 2, 3, 1}}));
  // Compares the last MOV with the first one: both read the same register although 299 repeats lie
  // between them.
  EXPECT_EQ(operationsOf(block)[599].source[0], operationsOf(block)[1].source[0]);
}

TEST(ParsedStreams, HaveListsThatCanBeSortedAndReplaced) {
  const Stream stream(PPStreamCreate(), PPStreamFree);
  // The slots are out of order and 2 occurs twice, for the lookup of duplicates and for sorting.
  for (const std::uint32_t slot : {2u, 0u, 2u, 1u})
    PPStreamAddParamBinding(*stream, BOUND_SLOT(slot) | PARAMETER_KIND(PARAMETER_ENV));
  PPStreamChunkList& list = *stream->lists[PP_CHUNK_PARAMETER];
  PPStreamChunk *first = list.chunks[0], *third = list.chunks[2];
  EXPECT_EQ(PPStreamFindDuplicateChunk(*stream, *third), first);
  // The lookup goes by slot, not by place in the list, and gives the first chunk with that slot.
  EXPECT_EQ(PPStreamChunkListChunkAtIndex(list, 2), first);
  EXPECT_EQ(PPStreamChunkListChunkAtIndex(list, 3), nullptr);
  EXPECT_EQ(PPStreamChunkListGetMaxIndex(list), 2u);
  // The slots are then 0, 1, 2, 2. The chunks themselves stay where they are, so the pointers
  // taken above remain valid.
  PPStreamChunkListSort(list);
  EXPECT_EQ(list.chunks[2], first);  // equal ones keep their order
  EXPECT_EQ(list.chunks[3], third);

  PPStreamChunkList* copy = PPStreamChunkListCreateFromChunkList(list);
  EXPECT_TRUE(PPStreamChunkListCompare(*copy, list));
  // The copy must keep its four chunks when the original loses one.
  PPStreamChunkListRemoveChunk(list, third);
  EXPECT_FALSE(PPStreamChunkListCompare(*copy, list));
  PPStreamAttachParamBindingsChunkList(*stream, copy);
  // The list is fetched from the stream again, since the copy has taken the place of the one that
  // `list` refers to.
  EXPECT_EQ(stream->lists[PP_CHUNK_PARAMETER]->chunks.size(), 4u);

  // Equal constants are both kept here. Merging them is the work of the parser.
  PPStreamAddConstant(*stream, {1, 2, 3, 4});
  PPStreamAddConstant(*stream, {1, 2, 3, 4});
  EXPECT_EQ(PPStreamChunkListGetMaxIndex(*stream->lists[PP_CHUNK_CONSTANT]), 2u);  // constants have no slots
}

TEST(VertexText, HasBranchesInVersion2) {
  const Stream stream(PPStreamCreate(), PPStreamFree);
  ASSERT_EQ(
      parse("!!ARBvp2.0 TEMP a; BRA L2 (GT.x); L1: MOVC a.xy (EQ), a; L2: RET; BRA L1; END", stream.get()).message, "");
  const auto operations = operationsOf(PPStreamGetStream(*stream));
  // Targets are instruction indices: L2 stands before the third instruction, so its index is 2.
  // This jump goes forward, the one checked next goes back to L1.
  EXPECT_EQ(BRANCH_TARGET.of(operations[0].operation), 2u);
  EXPECT_EQ(BRANCH_TARGET.of(operations[3].operation), 1u);
  // GT is the fourth condition name, counted from 0.
  EXPECT_EQ(CONDITION.of(operations[0].destination), 3u);
  EXPECT_EQ(UPDATES_CONDITION.of(operations[1].operation), 1u);
  // Missing labels are noticed only after the whole text has been read, so the message names END.
  EXPECT_EQ(parse("!!ARBvp2.0 BRA nowhere; END").message, "Error on line 1: undefined branch label (hint: 'END')");
  EXPECT_EQ(parse("!!ARBvp2.0 L1: L1: END").code, 29);
  EXPECT_EQ(parse("!!ARBvp2.0 TEMP a; MOV a (XX), a; END").code, 16);
  // MOVC is an instruction only in version 2. In version 1 it is free to be used as a name.
  EXPECT_EQ(parse("!!ARBvp1.0 TEMP MOVC; END").code, 0);
  EXPECT_EQ(parse("!!ARBvp2.0 TEMP MOVC; END").code, 18);
}

// Macros and blocks, which program texts cannot declare yet.
TEST(VertexText, HasMacrosAndBlocks) {
  const Stream stream(PPStreamCreate(), PPStreamFree);
  const Parser parser(PPParserCreate(PP_VERTEX), PPParserFree);
  // The parser is driven without readText, so limits and stream have to be set by hand.
  parser->limits = limits;
  PPParserAttachStream(*parser, stream.get());
  readFrom(*parser, "{ TWICE to, from } = { MUL to, from, 2;\nADD to, to, 1; } ;");
  PPParserParseMacroDeclaration(*parser);
  // The macro is kept in the scope, so it is still known after the text has been replaced.
  readFrom(*parser, "TEMP t; TWICE t, t;");
  EXPECT_EQ(PPParserParseStatement(*parser), STATEMENT_DONE);
  // One statement expands the whole macro, which adds both instructions.
  EXPECT_EQ(PPParserParseStatement(*parser), STATEMENT_DONE);
  const auto operations = operationsOf(PPStreamGetStream(*stream));
  ASSERT_EQ(operations.size(), 2u);
  // The ADD reads `t`, the argument given for `to`: file 1 is the temporaries, its register is 0
  // and the select is the identity.
  EXPECT_EQ(operations[1].source[0], SOURCE_FILE(1) | SOURCE_SELECT(0xE4));

  readFrom(*parser, "START;");
  PPParserParseBlock(*parser);
  readFrom(*parser, "MOV t, 1;");
  EXPECT_THROW(PPParserParseStatement(*parser), PPErrorCode);  // names of the outer block are not visible
  // Replaces what the failed statement left unread. The block is still open and is closed here.
  readFrom(*parser, "END;");
  PPParserParseBlock(*parser);
  readFrom(*parser, "MOV t, 1;");
  EXPECT_EQ(PPParserParseStatement(*parser), STATEMENT_DONE);

  // Runs one grammar rule on a text and returns the code it throws, or 0. The rules are called
  // directly because the program grammar does not reach them.
  const auto codeOf = [&](const char* text, void (*rule)(PPParser&)) {
    readFrom(*parser, text);
    try {
      rule(*parser);
      return 0;
    } catch (const PPErrorCode code) {
      return static_cast<int>(code);
    }
  };
  // Only the outermost scope is left, and that one cannot be closed.
  EXPECT_EQ(codeOf("END;", PPParserParseBlock), 7);
  // The semicolon is missing and the text ends, which is reported as the end of the program.
  EXPECT_EQ(codeOf("START", PPParserParseBlock), 42);
  EXPECT_EQ(codeOf("{ A b c } = { } ;", PPParserParseMacroDeclaration), 31);
  EXPECT_EQ(codeOf("{ A b } { } ;", PPParserParseMacroDeclaration), 10);
  EXPECT_EQ(codeOf("{ A b } = { } END", PPParserParseMacroDeclaration), 30);
}

TEST(FragmentText, UsesTheFragmentProgramGrammar) {
  // Adds the header, a temporary `t` and END, so the cases hold only what they test.
  const auto read = [](const std::string& body, PPStream* stream) {
    return parse("!!ARBfp1.0 TEMP t; " + body + " END", stream, PP_FRAGMENT).code;
  };
  const Stream stream(PPStreamCreate(), PPStreamFree);
  ASSERT_EQ(read("PARAM p[] = { state.texenv[2].color, state.depth.range }; TEX_SAT t.rg, fragment.texcoord[1],"
                 "texture[3], RECT; KIL -t.a; MOV result.color, t.bgra; MOV result.depth.z, t;",
                 stream.get()),
            0);
  // Only the sampling instruction counts, not KIL or the moves.
  EXPECT_EQ(PPStreamGetTexOperationCount(*stream), 1u);
  const auto operations = operationsOf(PPStreamGetStream(*stream));
  const PPOperation& sample = operations[0];
  EXPECT_EQ(SATURATES.of(sample.operation), 1u);
  // RECT is the third target name, so its number is 2.
  EXPECT_EQ(sample.source[1], TEXTURE_TARGET(2) | TEXTURE_UNIT(3));
  // "rg" are the first two components, which have the mask bits 8 and 4.
  EXPECT_EQ(WRITE_MASK.of(sample.destination), 0b1100u);
  // "bgra" selects 2, 1, 0 and 3, with the first one in the lowest bits.
  EXPECT_EQ(SOURCE_SELECT.of(operations[2].source[0]), 0b11000110u);
  // Covers mixed alphabets, an unknown target, one unit with two targets, a unit past the limit,
  // and words that differ between the two kinds of program.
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
    // A new stream for each case, so that the remains of a refused program do not reach the next
    // one.
    const Stream broken(PPStreamCreate(), PPStreamFree);
    EXPECT_EQ(read(body, broken.get()), code) << body;
  }
  const Stream options(PPStreamCreate(), PPStreamFree);
  // Repeating the same fog mode is accepted. The third option is refused because it asks for
  // another one.
  EXPECT_EQ(
      parse("!!ARBfp1.0 OPTION ARB_fog_exp; OPTION ARB_fog_exp; OPTION ARB_fog_linear; END", options.get(), PP_FRAGMENT)
          .code,
      39);
}

TEST(VertexText, AcceptsAllNumberFormats) {
  const Stream stream(PPStreamCreate(), PPStreamFree);
  ASSERT_EQ(parse("!!ARBvp1.0 PARAM p[] = { 1.5, -.5, 1e1000, 0x10, -2e-1, {+1,- 2}, 1.e-1, 2.E3 }; END", stream.get())
                .message,
            "");
  // 1e1000 is too large for a float and becomes infinity, and 0x10 is read as hexadecimal.
  const float expected[] = {1.5f, -0.5f, std::numeric_limits<float>::infinity(), 16, -0.2f, 1, 0.1f, 2000};
  const auto constants = constantsOf(PPStreamGetStream(*stream));
  for (std::size_t i = 0; i < 8; i++) EXPECT_EQ(constants[i][0], expected[i]);
  // A leading zero means octal, as in C.
  EXPECT_EQ(wholeInteger("010"), 8);
  EXPECT_EQ(wholeInteger("-0x2"), -2);
  // The whole text must be a number: a fraction is no integer, and an empty text or trailing
  // letters are refused.
  EXPECT_FALSE(wholeInteger("1.5") || wholeInteger("") || wholeNumber("--1") || wholeNumber("1.5x"));
}

TEST(VertexText, SurvivesInvalidTexts) {
  // Together the words form a program with aliases, arrays, relative addresses, a macro and a
  // branch, so that small changes reach many grammar rules.
  const std::string words[] = {
      "ALIAS", "a",        "=",       "1",     ",",      "a",        ";",     "PARAM",   "p",    "[",       "]",
      "=",     "{",        "a",       "}",     ";",      "TEMP",     "t",     ",",       "u",    "[",       "4",
      "]",     ";",        "ADDRESS", "A",     ";",      "ARL",      "A",     ".x",      ",",    "t",       ".x",
      ";",     "MOV",      "u",       "[",     "2",      "]",        ",",     "p",       "[",    "A",       ".",
      "x",     "+",        "1",       "]",     ";",      "MVMULT",   "t",     ",",       "p",    ",",       "vertex",
      ".",     "position", ";",       "MAD",   "result", ".",        "color", ".",       "back", ",",       "t",
      ".xyzw", ",",        "-",       "state", ".",      "material", ".",     "diffuse", ",",    "program", ".",
      "env",   "[",        "3",       "]",     ";",      "L",        ":",     "BRA",     "L",    ";",       "END"};
  // The fixed seed gives the same texts on each run, so a failure can be repeated.
  std::mt19937 random(11);
  for (int run = 0; run < 5000; run++) {
    std::vector<std::string> mutated(std::begin(words), std::end(words));
    // Zero to three changes per run, which keeps much of the text valid and lets the parser get
    // far into it.
    for (unsigned n = random() % 4; n; n--) {
      // The list cannot become empty, as at most three words are erased, so the remainder is
      // defined.
      const auto at = mutated.begin() + static_cast<std::ptrdiff_t>(random() % mutated.size());
      // Taken from the original words, so it is independent of what happens to the list.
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
        // Puts a single random byte in place of a word. It can be zero or lie outside ASCII.
        default:
          *at = static_cast<char>(random());
      }
    }
    // Takes turns between the versions. Labels and branches belong to version 2, so in version 1
    // the end of the text tests errors.
    std::string text = run % 2 ? "!!ARBvp2.0" : "!!ARBvp1.0";
    for (const std::string& word : mutated) text += (random() % 4 ? " " : "\n") + word;
    const TextReport report = parse(text);
    // A mutated text can still be valid, and then there is no error position to check.
    if (!report.code) continue;
    ASSERT_GE(report.position, 0) << text;
    // The size itself is allowed, because errors at the end of the text are reported there.
    ASSERT_LE(report.position, static_cast<int>(text.size())) << text;
  }
}

}  // namespace
