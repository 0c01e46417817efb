// Parses instructions and their operands.
#include <algorithm>
#include <span>

#include "client/shaders/arb/text_grammar.h"

namespace {

// Two bits per component with x lowest: x=0, y=1, z=2, w=3 gives 0b11100100, the select of a
// source without a suffix.
constexpr std::uint32_t identitySelect = 0xE4;

// Depends on the order of the opcodes: each comparison takes what the ones above left over, so a
// new opcode must be placed in the range with its number of sources.
constexpr std::uint32_t sourceCount(std::uint32_t opcode) {
  if (opcode <= PP_COS) return 1;
  if (opcode <= PP_POW) return 2;
  if (opcode <= PP_MAD) return 3;
  if (opcode <= PP_TXB) return 2;  // the second one is the texture
  // Branches read no source. Their label and condition are parsed as the destination.
  return opcode >= PP_BRA && opcode <= PP_RET ? 0 : 1;
}

// ARL needs a scalar in version 1 because it writes just the x of the address register. In version
// 2 it has a write mask and can take a vector.
bool takesScalars(const PPParser& parser, std::uint32_t opcode) {
  return (opcode >= PP_RCP && opcode <= PP_COS) || opcode == PP_POW || (opcode == PP_ARL && !parser.version2);
}

// Component of a letter; -1: none. Fragment programs can also use rgba, but not mixed with xyzw (`beside`: the first
// letter).
int component(const PPParser& parser, char letter, char beside) {
  constexpr std::string_view positions = "xyzw", colours = "rgba";
  // The first letter picks the alphabet for the whole suffix. In "xg" the g is looked up in
  // "xyzw", is not found and gives -1.
  const bool colour = parser.fragment && colours.find(beside) != colours.npos;
  // Both alphabets list the components in the same order, so the position is the component number,
  // 0 to 3.
  const std::size_t place = (colour ? colours : positions).find(letter);
  return place == positions.npos ? -1 : static_cast<int>(place);
}

// Gives the word for whatever stands before the first source. For branches that is the condition,
// which is stored in the destination word. `label` stays empty unless the opcode jumps to one.
std::uint32_t destination(PPParser& parser, std::uint32_t opcode, std::string& label) {
  switch (opcode) {
    case PP_KIL:
      return 0;
    case PP_BRA:
    case PP_CAL:
      // The label must be read before the condition, as in "BRA L2 (GT.x)".
      label = PPParserParseBranchLabel(parser);
      return PPParserParseBranchCondition(parser);
    case PP_RET:
      return PPParserParseBranchCondition(parser);
    case PP_ARL:
    case PP_ARR:
    case PP_ARA:
      return PPParserParseAddressDestination(parser);
    default:
      return PPParserParseDestination(parser);
  }
}

// `number` is the place of the operand, from 0. SWZ and the texture opcodes use another grammar
// for their second operand.
std::uint32_t source(PPParser& parser, std::uint32_t opcode, std::uint32_t number) {
  bool scalar = false;
  // The first operand of SWZ is read without sign and suffix, because the second operand carries
  // both.
  if (opcode == PP_SWZ) return number ? PPParserParseSwizzleCode(parser) : PPParserParseSourceVar(parser, scalar);
  if (opcode >= PP_TEX && opcode <= PP_TXB && number) return PPParserParseTextureSourceVar(parser);
  if (opcode == PP_ARA) return REGISTER(PPParserParseAddressSourceVar(parser));
  const std::uint32_t word = PPParserParseSwizzleSourceVar(parser, scalar);
  // Can only be checked after parsing: a plain number or a one-letter suffix sets `scalar`, so
  // "RCP R0, vertex.color" fails here.
  if (!scalar && takesScalars(parser, opcode)) throw PP_ERROR_NOT_SCALAR;
  return word;
}

// Reads an opening bracket. It must follow the names of arrays, and no others.
bool takeBracket(PPParser& parser, const PPParserIdentifier& identifier) {
  const bool indexed = take(parser, "[");
  if (indexed != identifier.isArray) throw indexed ? PP_ERROR_NOT_ARRAY : PP_ERROR_IS_ARRAY;
  return indexed;
}

// Reads a constant index and adds it to the first register of the array. With four elements, -1
// and 4 are both refused with PP_ERROR_INDEX.
std::uint32_t element(PPParser& parser, const PPParserIdentifier& array) {
  const std::int64_t n = PPParserGetInteger(parser);
  if (n < 0) throw PP_ERROR_INDEX;
  return REGISTER(array.base + below(n, array.size, PP_ERROR_INDEX));
}

// Returns the register of the last binding. If an equal binding exists, the last one is removed and the register of the
// first is used: programs can repeat bindings more often than there are registers.
std::uint32_t boundRegister(PPParser& parser, PPChunkType type, std::uint32_t& count) {
  PPStream& stream = *currentScope(parser).stream;
  PPStreamChunkList &list = *stream.lists[type], &constants = *stream.lists[PP_CHUNK_CONSTANT];
  // The caller must have parsed a binding just before, so that the last chunk is the new one.
  PPStreamChunk* const last = list.chunks.back();
  const auto isConstant = [type](std::uint32_t word) {
    return type == PP_CHUNK_PARAMETER && PARAMETER_KIND.of(word) == PARAMETER_CONSTANT;
  };
  // A constant's word holds its index in the constant list, which differs for each copy. Two
  // constants are therefore compared by their values, and other bindings by their words.
  const auto isSame = [&](const PPStreamChunk* other) {
    const std::uint32_t a = last->words[0], b = other->words[0];
    if (!isConstant(a) || !isConstant(b)) return PPStreamParamBindingIsEqual(a, b);
    return PPStreamChunkCompare(*constants.chunks[PARAMETER_INDEX.of(a)], *constants.chunks[PARAMETER_INDEX.of(b)]);
  };
  // Options bind their attributes first. These are skipped, because the text does not use them.
  const auto uses = std::span(list.chunks).subspan(type == PP_CHUNK_ATTRIBUTE ? parser.optionAttributes : 0);
  // The search finds at least `last` itself, so the result can be dereferenced.
  const PPStreamChunk* const first = *std::ranges::find_if(uses, isSame);
  const std::uint32_t word = REGISTER(BOUND_SLOT.of(first->words[0]));
  if (first == last) return word;
  // The values of a repeated constant were appended last, so they are at the back. This must
  // happen while `last` still exists, since its word tells whether it is a constant.
  if (isConstant(last->words[0])) {
    PPStreamChunkListRemoveChunk(constants, constants.chunks.back());
    --parser.counts.constants;
  }
  PPStreamChunkListRemoveChunk(list, last);
  // Keeps the counter equal to the length of the list. Otherwise it would grow with each repeated
  // operand until the limit is reached.
  --count;
  return word;
}

}  // namespace

// Called after the name of the instruction has been read. The operation is put together locally
// and added to the stream after the semicolon, so an instruction with a syntax error adds no
// operation, though its bindings can already be in the stream.
void PPParserParseOperation(PPParser& parser, std::uint32_t opcode, bool updatesCondition, bool saturates) {
  PPOperation operation;
  std::string label;
  operation.destination = destination(parser, opcode, label);
  const std::uint32_t sources = sourceCount(opcode);
  for (std::uint32_t i = 0; i < sources; i++) {
    // KIL has no destination, so no comma precedes its source.
    if (opcode != PP_KIL) expect(parser, ",", PP_ERROR_NO_COMMA);
    operation.source[i] = source(parser, opcode, i);
  }
  expect(parser, ";", PP_ERROR_NO_SEMICOLON);
  // With a limit of 1024 the last index is 1023, the largest that fits in 10 bits.
  if (parser.counts.instructions >= parser.limits.instructions) throw PP_ERROR_INSTRUCTION_LIMIT;
  PPStream& stream = *currentScope(parser).stream;
  const auto& before = stream.lists[PP_CHUNK_OPERATION]->chunks;
  // Indices start at 0 and go on through macros, because the counts are passed to the macro's
  // parser and back. The word also keeps the source count of the instruction before it, or 0 for
  // the first one. It must be read before the new operation is added.
  operation.operation = OPCODE(opcode) | UPDATES_CONDITION(updatesCondition) | SATURATES(saturates) |
                        INSTRUCTION_INDEX(parser.counts.instructions++) | SOURCE_COUNT(sources) |
                        PREVIOUS_COUNT(before.empty() ? 0 : SOURCE_COUNT.of(before.back()->words[0]));
  PPStreamAddOperation(stream, operation, label);
}

// Accepts a declared temporary or output, or a "result" binding written in place. The mask and
// then the condition follow, as in "a.xy (EQ)".
std::uint32_t PPParserParseDestination(PPParser& parser) {
  const std::string part = nextPart(parser);
  std::uint32_t word;
  if (const PPParserIdentifier* identifier = PPParserScopeFindIdentifier(currentScope(parser), part)) {
    // Also keeps out PP_FILE_ADDRESS, whose value of -1 does not fit the file field.
    if (identifier->file != PP_FILE_TEMPORARY && identifier->file != PP_FILE_OUTPUT) throw PP_ERROR_DESTINATION;
    word = REGISTER(identifier->base);
    if (takeBracket(parser, *identifier)) {
      // Elements of a destination have a constant index. Addresses with an offset are only read
      // for sources.
      word = element(parser, *identifier);
      expect(parser, "]", PP_ERROR_ARRAY);
    }
    word |= DESTINATION_FILE(static_cast<std::uint32_t>(identifier->file));
  } else {
    if (part != "result") throw PP_ERROR_NO_DESTINATION;
    // The binding parser reads the text from "result" on, so the word is put back first.
    PPParserReturnPart(parser);
    PPParserParseOutputBinding(parser);
    word = boundRegister(parser, PP_CHUNK_OUTPUT, parser.counts.outputs) | DESTINATION_FILE(PP_FILE_OUTPUT);
  }
  word |= take(parser, ".") ? PPParserParseDestinationMask(parser) : WRITE_MASK(15);
  return word | PPParserParseBranchCondition(parser);
}

// In version 1 exactly ".x" must follow the name. In version 2 the mask is optional and a
// condition can follow.
std::uint32_t PPParserParseAddressDestination(PPParser& parser) {
  const PPParserIdentifier* identifier = PPParserScopeFindIdentifier(currentScope(parser), nextPart(parser));
  if (!identifier) throw PP_ERROR_NO_DESTINATION;
  if (identifier->file != PP_FILE_ADDRESS) throw PP_ERROR_NOT_ADDRESS;
  const std::uint32_t word = REGISTER(identifier->base);
  if (parser.version2) {
    const std::uint32_t mask = take(parser, ".") ? PPParserParseDestinationMask(parser) : WRITE_MASK(15);
    return word | mask | PPParserParseBranchCondition(parser);
  }
  expect(parser, ".", PP_ERROR_MASK);
  expect(parser, "x", PP_ERROR_MASK);
  // The highest of the four mask bits stands for x.
  return word | WRITE_MASK(8);
}

std::uint32_t PPParserParseDestinationMask(PPParser& parser) {
  std::uint32_t mask = 0;
  const std::string letters = nextPart(parser, false);
  for (const char letter : letters) {
    const int place = component(parser, letter, letters[0]);
    // The shift is done before the `&`. The test for a negative place must come first, as a shift
    // by -1 is undefined. A letter that is used twice, as in "xx", is refused.
    if (place < 0 || mask & 8u >> place) throw PP_ERROR_MASK;
    // x is 8, y is 4, z is 2 and w is 1, so "zx" and "xz" both give 0b1010. In a source swizzle
    // the order of letters counts.
    mask |= 8u >> place;
  }
  return WRITE_MASK(mask);
}

// Does not check whether the label exists, because it can be declared further down.
// PPStreamResolveBranches does that after END.
std::string PPParserParseBranchLabel(PPParser& parser) { return nextPart(parser, false); }

std::uint32_t PPParserParseBranchCondition(PPParser& parser) {
  // Version 1 has no conditions, so a bracket is left unread for the caller to refuse.
  if (!parser.version2 || !take(parser, "(")) return 0;
  // The order is the encoding: GT is stored as 3.
  constexpr std::string_view names[] = {"TR", "EQ", "GE", "GT", "LE", "LT", "NE", "FL"};
  const auto* name = std::ranges::find(names, nextPart(parser, false));
  if (name == std::end(names)) throw PP_ERROR_CONDITION;
  std::uint32_t word = CONDITION(static_cast<std::uint32_t>(name - names));
  if (take(parser, "."))
    word |= CONDITION_SELECT(PPParserParseSourceSwizzle(parser, nextPart(parser, false), PP_ERROR_CONDITION));
  expect(parser, ")", PP_ERROR_CONDITION);
  return word;
}

// A single letter is used for all four components.
std::uint32_t PPParserParseSourceSwizzle(const PPParser& parser, std::string_view letters, PPErrorCode otherwise) {
  // Two or three letters are refused, so "R1.xy" is an error although it would be a valid write
  // mask.
  if (letters.size() != 1 && letters.size() != 4) throw otherwise;
  std::uint32_t select = 0;
  for (std::size_t i = 0; i < 4; i++) {
    const int place = component(parser, letters[i % letters.size()], letters[0]);
    if (place < 0) throw otherwise;
    // The first letter goes to the lowest bits: "wzyx" gives 3 + (2 << 2) + (1 << 4) + 0 = 0x1B.
    select |= static_cast<std::uint32_t>(place) << 2 * i;
  }
  return select;
}

// Reads an optional sign, the operand and an optional suffix. `scalar` must be false on entry,
// since it is only set when a number or a suffix is found.
std::uint32_t PPParserParseSwizzleSourceVar(PPParser& parser, bool& scalar) {
  const bool negate = takeWord(parser, "-");
  if (!negate) takeWord(parser, "+");
  std::uint32_t word = PPParserParseSourceVar(parser, scalar) | NEGATE(negate);
  if (!take(parser, ".")) return word;
  const std::string letters = nextPart(parser, false);
  // The identity select must be cleared first. Combined with 0x1B for "wzyx", 0xE4 would give
  // 0xFF, which reads w four times.
  word &= ~SOURCE_SELECT(0xFF);
  word |= SOURCE_SELECT(PPParserParseSourceSwizzle(parser, letters, PP_ERROR_SWIZZLE));
  // Counts letters, not components: ".x" is a scalar and ".xxxx" is not, although both give the
  // same select.
  scalar = letters.size() == 1;
  return word;
}

// Tries declared names first, then bindings written in place. Such a binding is appended to the
// stream and boundRegister merges it with an equal earlier one.
std::uint32_t PPParserParseSourceVar(PPParser& parser, bool& scalar) {
  const std::string part = nextPart(parser);
  if (const PPParserIdentifier* identifier = PPParserScopeFindIdentifier(currentScope(parser), part)) {
    // Outputs and address registers cannot be read as operands.
    if (identifier->file == PP_FILE_OUTPUT || identifier->file == PP_FILE_ADDRESS) throw PP_ERROR_SOURCE;
    const std::uint32_t word =
        SOURCE_FILE(static_cast<std::uint32_t>(identifier->file)) | SOURCE_SELECT(identitySelect);
    return word | (takeBracket(parser, *identifier) ? PPParserParseIndirectArray(parser, *identifier)
                                                    : REGISTER(identifier->base));
  }
  // The keyword depends on the kind of program. "vertex" in a fragment program matches nothing
  // below and gives PP_ERROR_NO_SOURCE.
  if (part == (parser.fragment ? "fragment" : "vertex")) {
    PPParserReturnPart(parser);
    PPParserParseAttributeBinding(parser);
    return boundRegister(parser, PP_CHUNK_ATTRIBUTE, parser.counts.attributes) | SOURCE_FILE(PP_FILE_ATTRIBUTE) |
           SOURCE_SELECT(identitySelect);
  }
  const bool number = wholeNumber(part).has_value();
  if (!number && part != "{" && part != "program" && part != "state") throw PP_ERROR_NO_SOURCE;
  PPParserReturnPart(parser);
  // Only a bare number is a scalar. A vector in braces is not, even with a single value.
  scalar = number;
  std::int64_t size = 1;
  PPParserParseParamBinding(parser, false, size);
  // A bare number fills all four components of its constant, so selecting x four times reads the
  // same value.
  return boundRegister(parser, PP_CHUNK_PARAMETER, parser.counts.parameters) | SOURCE_FILE(PP_FILE_PARAMETER) |
         SOURCE_SELECT(number ? 0 : identitySelect);
}

// After the bracket: a number, or an address register with an offset.
std::uint32_t PPParserParseIndirectArray(PPParser& parser, const PPParserIdentifier& array) {
  // Looks at one part to choose the form, then puts it back for the parser of that form.
  const bool fixed = wholeInteger(nextPart(parser)).has_value();
  PPParserReturnPart(parser);
  std::uint32_t word;
  if (fixed) {
    word = element(parser, array);
  } else {
    // The register field keeps the start of the array. The address register, its component and the
    // offset have fields of their own.
    word = REGISTER(array.base) | RELATIVE(1) | RELATIVE_REGISTER(PPParserParseAddressSourceVar(parser));
    expect(parser, ".", PP_ERROR_SWIZZLE);
    const std::string letter = nextPart(parser, false);
    // Passing 'x' as the first letter forces "xyzw", so "A0.r" is refused in fragment programs
    // too.
    const int place = letter.size() == 1 ? component(parser, letter[0], 'x') : -1;
    if (place < 0 || (place && !parser.version2)) throw PP_ERROR_SWIZZLE;
    word |= RELATIVE_COMPONENT(static_cast<std::uint32_t>(place));
    // The offset arrives with its sign as one part, such as "+5". Without an offset the part is
    // the closing bracket, which is put back.
    if (const std::optional<std::int64_t> offset = wholeInteger(nextPart(parser))) {
      const std::int64_t reach = parser.version2 ? 256 : 64;
      // The range is -64 to 63 in version 1 and -256 to 255 in version 2. Both fit nine bits in
      // two's complement, where -2 becomes 0x1FE.
      if (*offset < -reach || *offset >= reach) throw PP_ERROR_OFFSET;
      word |= RELATIVE_OFFSET(static_cast<std::uint32_t>(*offset));
    } else {
      PPParserReturnPart(parser);
    }
  }
  expect(parser, "]", PP_ERROR_ARRAY);
  return word;
}

std::uint32_t PPParserParseAddressSourceVar(PPParser& parser) {
  const PPParserIdentifier* identifier = PPParserScopeFindIdentifier(currentScope(parser), nextPart(parser));
  if (!identifier) throw PP_ERROR_NO_SOURCE;
  if (identifier->file != PP_FILE_ADDRESS) throw PP_ERROR_NOT_ADDRESS;
  // Returns the bare register number, which the callers put into the field they need.
  return identifier->base;
}

// Four bits per component: 0 to 3 for x to w, 4 to 7 for the same negated, 8 for 1.0, 9 for 0.0, 10 for -1.0.
std::uint32_t PPParserParseSwizzleCode(PPParser& parser) {
  // The first component is in the lowest four bits: "-x, 1, 0, -1" gives the codes 4, 8, 9 and 10,
  // so 0xA984.
  std::uint32_t select = 0;
  char first = 0;
  for (std::uint32_t i = 0; i < 4; i++) {
    if (i) expect(parser, ",", PP_ERROR_EXTENDED_SWIZZLE);
    std::string text = nextPart(parser);
    const bool minus = text.starts_with('-'), sign = minus || text.starts_with('+');
    // The sign can be joined to the digit, as in "-1", or be a part of its own before a letter.
    if (sign) text = text.size() > 1 ? text.substr(1) : nextPart(parser);
    if (text.size() != 1) throw PP_ERROR_EXTENDED_SWIZZLE;
    std::uint32_t code;
    if (text[0] == '0') {
      // The sign of a zero is dropped, so "-0" has the same code as "0".
      code = 9;
    } else if (text[0] == '1') {
      code = minus ? 10 : 8;
    } else {
      // A character outside both alphabets gives a different error from a letter of the alphabet
      // that is not in use here, which fails below.
      if (std::string_view("xyzwrgba").find(text[0]) == std::string_view::npos) throw PP_ERROR_EXTENDED_SWIZZLE;
      // Digits do not fix the alphabet: in "0, r, g, 1" it is chosen by r.
      if (!first) first = text[0];
      const int place = component(parser, text[0], first);
      if (place < 0) throw PP_ERROR_SWIZZLE;
      code = static_cast<std::uint32_t>(place) + (minus ? 4 : 0);
    }
    select |= code << 4 * i;
  }
  return EXTENDED_SELECT(select);
}

// An image unit must have the same target in the whole program.
std::uint32_t PPParserParseTextureSourceVar(PPParser& parser) {
  expect(parser, "texture", PP_ERROR_TEXTURE);
  // The unit is used as an index into `textureTargets`, so its size bounds the unit whatever the
  // driver's limit is.
  const std::int64_t units = std::min<std::int64_t>(parser.limits.textureUnits, std::size(parser.textureTargets));
  const std::uint32_t unit = below(PPParserParseDefaultArray(parser), units, PP_ERROR_TEXTURE_LIMIT);
  expect(parser, ",", PP_ERROR_NO_COMMA);
  constexpr std::string_view names[] = {"CUBE", "3D", "RECT", "2D", "1D"};
  const auto* name = std::ranges::find(names, nextPart(parser, false));
  if (name == std::end(names)) throw PP_ERROR_TEXTURE;
  const auto target = static_cast<std::uint8_t>(name - names);
  std::uint8_t& known = parser.textureTargets[unit];
  // Unused units hold a value past the five names, so their first use is accepted and recorded. A
  // later use must agree with it.
  if (known < std::size(names) && known != target) throw PP_ERROR_TARGET;
  known = target;
  return TEXTURE_TARGET(target) | TEXTURE_UNIT(unit);
}
