// Assembler and disassembler for the intermediate language (IL), for tests and debugging. Not part of the drivers.
//
//   vertex                       the header; or: fragment, or: header HEX HEX
//   dp4 pos0, v0, c0             destination, then sources
//   mad r1.xy__^sat, r0.-x0w1, c2[a0.x], -r3
//   set.lt r0, r1, c1            the relation; other control bits as HEX: rcp#3 r0, r1
//   def c5, 1.0, 0.5, 0, 0x7fc00000
//   loop i0 / call 3 / comment 6c6c6568 0000006f / end
//
// Registers: c float constant, i integer constant, a address, r temporary, v input, psize, pos, g generic varying, fog,
// t texture coordinate, col, sec (secondary colour), face, wpos, out, depth, clip; any other type as type26:3. A
// destination component is its own name if written, _ if kept, or forced to 0 or 1. A source component is one of
// xyzw01, optionally negated. Short forms are accepted, but never printed: r0.x and r0.yw as destinations, r0.w and -r0
// as sources.
#pragma once

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "client/context/shaders/tokens.h"

namespace il_text {

struct OpcodeName {
  std::uint32_t number;
  const char* name;
};
inline constexpr OpcodeName opcodeNames[] = {
#define IL_OPCODE_NAME(number, name, form) {number, #name},
    IL_OPCODES(IL_OPCODE_NAME)
#undef IL_OPCODE_NAME
};

struct RegisterName {
  std::uint32_t type;
  const char* name;
};
inline constexpr RegisterName registerNames[] = {
    {IL_REG_CONST, "c"},         {IL_REG_INT, "i"},           {IL_REG_ADDRESS, "a"},
    {IL_REG_TEMP, "r"},          {IL_REG_INPUT, "v"},         {IL_REG_POINT_SIZE, "psize"},
    {IL_REG_POSITION, "pos"},    {IL_REG_GENERIC, "g"},       {IL_REG_FOG, "fog"},
    {IL_REG_TEXCOORD, "t"},      {IL_REG_COLOR, "col"},       {IL_REG_SECONDARY, "sec"},
    {IL_REG_FACING, "face"},     {IL_REG_WINDOW_POS, "wpos"}, {IL_REG_COLOR_OUT, "out"},
    {IL_REG_DEPTH_OUT, "depth"}, {IL_REG_CLIP_VERTEX, "clip"}};

// Modifier flags, above the bits of swizzle or write mask.
struct Flag {
  std::uint32_t bits, mask;
  const char* name;
};
inline constexpr Flag sourceFlags[] = {{ilComplement, ilComplement, "inv"},
                                       {ilBias, ilBias, "bias"},
                                       {ilDouble, ilDouble, "x2"},
                                       {ilSign, ilSign, "sgn"},
                                       {1u << ilDivideShift, 7u << ilDivideShift, "div1"},
                                       {2u << ilDivideShift, 7u << ilDivideShift, "div2"},
                                       {3u << ilDivideShift, 7u << ilDivideShift, "div3"},
                                       {ilAbsolute, ilAbsolute, "abs"}};
inline constexpr Flag destinationFlags[] = {{1u << ilScaleShift, 15u << ilScaleShift, "x2"},
                                            {2u << ilScaleShift, 15u << ilScaleShift, "x4"},
                                            {3u << ilScaleShift, 15u << ilScaleShift, "x8"},
                                            {4u << ilScaleShift, 15u << ilScaleShift, "d2"},
                                            {5u << ilScaleShift, 15u << ilScaleShift, "d4"},
                                            {6u << ilScaleShift, 15u << ilScaleShift, "d8"},
                                            {ilSaturate, ilSaturate, "sat"}};

inline constexpr const char* relationNames[] = {"ne", "eq", "ge", "gt", "le", "lt"};
constexpr bool hasRelation(std::uint32_t opcode) {
  return opcode == IL_BREAKC || opcode == IL_CONTINUEC || opcode == IL_IFC || opcode == IL_SELECT || opcode == IL_SET;
}

inline std::string hex(std::uint32_t value) {
  char text[16];
  std::snprintf(text, sizeof text, "%x", value);
  return text;
}

inline std::string lower(std::string_view text) {
  std::string result(text);
  std::ranges::transform(result, result.begin(), [](unsigned char c) { return static_cast<char>(std::tolower(c)); });
  return result;
}

// ---- Tokens to text ------------------------------------------------------------------------------------------------

template <std::size_t N>
std::string flagText(std::uint32_t bits, const Flag (&flags)[N]) {
  std::string text;
  for (const Flag& flag : flags)
    if (flag.bits == (bits & flag.mask)) text += std::string("^") + flag.name, bits &= ~flag.mask;
  if (bits) text += "^#" + hex(bits);
  return text;
}

inline std::string registerText(const ILOperand& operand) {
  const auto* name = std::ranges::find(registerNames, operand.type(), &RegisterName::type);
  std::string text = name != std::end(registerNames) ? name->name : "type" + std::to_string(operand.type()) + ":";
  text += std::to_string(operand.number());
  if (operand.isRelative()) {
    const std::uint32_t relative = operand.relative;
    if (relative == ilLoopRelative)
      text += "[loop]";
    else if (relative >> ilAddressComponentShift < 4 && !(relative & ilLoopRelative))
      text += "[a" + std::to_string(relative & 0xFFFF) + "." + "xyzw"[relative >> ilAddressComponentShift] + "]";
    else
      text += "[#" + hex(relative) + "]";
  }
  return text;
}

inline std::string sourceText(const ILOperand& operand) {
  std::string text = registerText(operand);
  if (!(operand.token & ilHasModifier)) return text;
  text += '.';
  for (unsigned i = 0; i < 4; ++i) {
    if (ilNegated(operand.modifier, i)) text += '-';
    text += "xyzw0167"[ilSelectOf(operand.modifier, i)];
  }
  return text + flagText(operand.modifier & ~0xFFFFu, sourceFlags);
}

inline std::string destinationText(const ILOperand& operand) {
  std::string text = registerText(operand);
  if (!(operand.token & ilHasModifier)) return text;
  text += '.';
  for (unsigned i = 0; i < 4; ++i) {
    const std::uint32_t control = ilWriteControl(operand.modifier, i);
    text += control == IL_WRITE ? "xyzw"[i] : "_ 01"[control];
  }
  return text + flagText(operand.modifier & ~0xFFu, destinationFlags);
}

inline std::string literalText(std::uint32_t word, bool isInteger) {
  if (isInteger) return std::to_string(static_cast<std::int32_t>(word));
  const float value = std::bit_cast<float>(word);
  if (!std::isfinite(value)) return "0x" + hex(word);
  char text[32];
  return {text, std::to_chars(text, text + sizeof text, value).ptr};
}

inline std::string instructionText(std::span<const std::uint32_t> program, const ILInstruction& instruction) {
  const std::uint32_t opcode = instruction.opcode();
  std::string text = lower(std::ranges::find(opcodeNames, opcode, &OpcodeName::number)->name);
  const std::uint32_t control = instruction.control();
  if (hasRelation(opcode) && control < 6)
    text += std::string(".") + relationNames[control];
  else if (control)
    text += "#" + hex(control);

  const ILFormParts& parts = ilFormParts[static_cast<unsigned>(instruction.form)];
  std::string separator = " ";
  const auto add = [&](const std::string& part) { text += std::exchange(separator, ", ") + part; };
  if (parts.destinations) add(destinationText(instruction.dst));
  for (unsigned i = 0; i < parts.sources; ++i) add(sourceText(instruction.src[i]));
  const bool isInteger = opcode == IL_DEFB || instruction.dst.type() == IL_REG_INT;
  for (unsigned i = 0; i < parts.literals; ++i) add(literalText(instruction.literal[i], isInteger));
  if (parts.label) add(std::to_string(instruction.label));
  for (std::uint32_t i = 0; i < instruction.blockLength; ++i) text += " " + hex(program[instruction.blockAt + i]);
  if (opcode == IL_DCLINPUT && instruction.token >> 31) add("#" + hex(instruction.literal[0]));
  return text;
}

// ---- Text to tokens ------------------------------------------------------------------------------------------------

class Assembler {
 public:
  std::vector<std::uint32_t> tokens;

  void line(std::string_view text) {
    rest_ = text.substr(0, text.find(';'));
    line_ = text;
    skipSpace();
    if (rest_.empty()) return;
    const std::string name = lower(word());
    if (name == "vertex" || name == "fragment") {
      tokens.insert(tokens.end(), {ilVersionToken, name == "vertex" ? ilVertexHeader : ilFragmentHeader});
    } else if (name == "header") {
      tokens.push_back(number(16));
      tokens.push_back(number(16));
    } else {
      instruction(name);
    }
    skipSpace();
    if (!rest_.empty()) fail("text left over");
  }

 private:
  [[noreturn]] void fail(const std::string& why) const {
    throw std::invalid_argument(why + " in \"" + std::string(line_) + "\" before \"" + std::string(rest_) + "\"");
  }
  void skipSpace() {
    while (!rest_.empty() && (rest_.front() == ' ' || rest_.front() == '\t' || rest_.front() == ','))
      rest_.remove_prefix(1);
  }
  bool accept(std::string_view text) {
    if (!rest_.starts_with(text)) return false;
    rest_.remove_prefix(text.size());
    return true;
  }
  std::string_view word() {
    std::size_t n = 0;
    while (n < rest_.size() && std::isalnum(static_cast<unsigned char>(rest_[n]))) ++n;
    const std::string_view result = rest_.substr(0, n);
    rest_.remove_prefix(n);
    return result;
  }
  std::uint32_t number(int base = 10) {
    skipSpace();
    std::uint32_t value = 0;
    const auto [end, error] = std::from_chars(rest_.data(), rest_.data() + rest_.size(), value, base);
    if (error != std::errc()) fail("number expected");
    rest_.remove_prefix(static_cast<std::size_t>(end - rest_.data()));
    return value;
  }

  void instruction(const std::string& name) {
    const auto* opcode = std::ranges::find_if(opcodeNames, [&](const OpcodeName& o) { return lower(o.name) == name; });
    if (opcode == std::end(opcodeNames)) fail("unknown instruction " + name);
    std::uint32_t control = 0;
    if (accept("#")) {
      control = number(16);
    } else if (accept(".")) {
      const std::string relation = lower(word());
      const auto* found = std::ranges::find(relationNames, relation);
      if (found == std::end(relationNames)) fail("unknown relation");
      control = static_cast<std::uint32_t>(found - relationNames);
    }
    tokens.push_back(opcode->number | control << 16);

    const ILFormParts& parts = ilFormParts[static_cast<unsigned>(ilForm(opcode->number))];
    bool isInteger = opcode->number == IL_DEFB;
    if (parts.destinations) isInteger |= ilTypeOf(operand(false)) == IL_REG_INT;
    for (unsigned i = 0; i < parts.sources; ++i) operand(true);
    for (unsigned i = 0; i < parts.literals; ++i) tokens.push_back(literal(isInteger));
    if (parts.label) tokens.push_back(number());
    if (parts.block) {
      const std::size_t length = tokens.size();
      tokens.push_back(0);
      for (skipSpace(); !rest_.empty(); skipSpace()) tokens.push_back(number(16)), ++tokens[length];
    }
    if (opcode->number == IL_DCLINPUT && control >> 15) {
      skipSpace();
      if (!accept("#")) fail("extra word expected");
      tokens.push_back(number(16));
    }
  }

  std::uint32_t literal(bool isInteger) {
    skipSpace();
    if (accept("0x")) return number(16);
    if (isInteger) {
      const bool negative = accept("-");
      const std::uint32_t value = number();
      return negative ? 0 - value : value;
    }
    float value = 0;
    const auto [end, error] = std::from_chars(rest_.data(), rest_.data() + rest_.size(), value);
    if (error != std::errc()) fail("literal expected");
    rest_.remove_prefix(static_cast<std::size_t>(end - rest_.data()));
    return std::bit_cast<std::uint32_t>(value);
  }

  // Returns the operand token.
  std::uint32_t operand(bool isSource) {
    skipSpace();
    const bool negateAll = accept("-");
    std::size_t letters = 0;
    while (letters < rest_.size() && std::isalpha(static_cast<unsigned char>(rest_[letters]))) ++letters;
    const std::string name = lower(rest_.substr(0, letters));
    rest_.remove_prefix(letters);
    std::uint32_t type;
    if (name == "type") {
      type = number();
      if (!accept(":")) fail("':' expected");
    } else {
      const auto* found = std::ranges::find_if(registerNames, [&](const RegisterName& r) { return name == r.name; });
      if (found == std::end(registerNames)) fail("unknown register " + name);
      type = found->type;
    }
    std::uint32_t token = type << 16 | number();

    std::uint32_t relative = 0;
    if (accept("[")) {
      token |= ilHasRelative;
      if (accept("loop")) {
        relative = ilLoopRelative;
      } else if (accept("#")) {
        relative = number(16);
      } else {
        if (!accept("a")) fail("address register expected");
        relative = number();
        if (!accept(".") || rest_.empty()) fail("address component expected");
        relative |= static_cast<std::uint32_t>(std::string_view("xyzw").find(rest_.front())) << ilAddressComponentShift;
        rest_.remove_prefix(1);
      }
      if (!accept("]")) fail("']' expected");
    }

    const bool hasLanes = accept(".");
    std::uint32_t modifier = isSource ? selects(hasLanes) : writeControls(hasLanes);
    if (negateAll) modifier ^= ilNegateAll;
    bool hasFlags = false;
    while (accept("^")) hasFlags = true, modifier |= isSource ? flag(sourceFlags) : flag(destinationFlags);
    const bool hasModifier = hasLanes || hasFlags || negateAll;
    if (hasModifier) token |= ilHasModifier;
    tokens.push_back(token);
    if (hasModifier) tokens.push_back(modifier);
    if (token & ilHasRelative) tokens.push_back(relative);
    return token;
  }

  std::uint32_t selects(bool given) {
    if (!given) return ilIdentitySelect;
    std::uint32_t lanes[4];
    unsigned count = 0;
    for (; count < 4 && !rest_.empty(); ++count) {
      const bool negative = accept("-");
      const std::size_t select =
          rest_.empty() ? std::string_view::npos : std::string_view("xyzw0167").find(rest_.front());
      if (select == std::string_view::npos) break;
      lanes[count] = static_cast<std::uint32_t>(select) | (negative ? 8 : 0);
      rest_.remove_prefix(1);
    }
    if (count != 1 && count != 4) fail("one or four selects expected");
    if (count == 1) std::fill(lanes + 1, lanes + 4, lanes[0]);
    return lanes[0] | lanes[1] << 4 | lanes[2] << 8 | lanes[3] << 12;
  }

  std::uint32_t writeControls(bool given) {
    if (!given) return ilWriteAll;
    std::size_t length = 0;
    while (length < rest_.size() && std::string_view("xyzw_01").find(rest_[length]) != std::string_view::npos) ++length;
    const std::string_view lanes = rest_.substr(0, length);
    rest_.remove_prefix(length);
    std::uint32_t controls = 0;
    if (length == 4) {
      for (unsigned i = 0; i < 4; ++i)
        controls |= (lanes[i] == '_'   ? IL_KEEP
                     : lanes[i] == '0' ? IL_WRITE_ZERO
                     : lanes[i] == '1' ? IL_WRITE_ONE
                                       : IL_WRITE)
                    << 2 * i;
      return controls;
    }
    for (const char lane : lanes) {
      const std::size_t component = std::string_view("xyzw").find(lane);
      if (component == std::string_view::npos) fail("component expected");
      controls |= IL_WRITE << 2 * component;
    }
    return controls;
  }

  template <std::size_t N>
  std::uint32_t flag(const Flag (&flags)[N]) {
    if (accept("#")) return number(16);
    const std::string name = lower(word());
    const Flag* found = std::ranges::find_if(flags, [&](const Flag& f) { return name == f.name; });
    if (found == std::end(flags)) fail("unknown flag " + name);
    return found->bits;
  }

  std::string_view line_, rest_;
};

}  // namespace il_text

// Stops at the first instruction that cannot be decoded; the last line then shows its position.
inline std::string ilDisassemble(std::span<const std::uint32_t> program) {
  if (program.size() < ilFirstInstruction) return "; no program\n";
  std::string text = program[0] != ilVersionToken     ? ""
                     : program[1] == ilVertexHeader   ? "vertex\n"
                     : program[1] == ilFragmentHeader ? "fragment\n"
                                                      : "";
  if (text.empty()) text = "header " + il_text::hex(program[0]) + " " + il_text::hex(program[1]) + "\n";
  ILInstruction instruction;
  for (std::uint32_t at = ilFirstInstruction; at < program.size();) {
    const std::uint32_t next = ilReadInstruction(program, at, instruction);
    if (!next) return text + "; broken at token " + std::to_string(at) + "\n";
    text += il_text::instructionText(program, instruction) + "\n";
    at = next;
  }
  return text;
}

// `text`: instructions separated by '\n' or '|'. Throws std::invalid_argument.
inline std::vector<std::uint32_t> ilAssemble(std::string_view text) {
  il_text::Assembler assembler;
  while (!text.empty()) {
    const std::size_t end = std::min(text.find_first_of("\n|"), text.size());
    assembler.line(text.substr(0, end));
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return std::move(assembler.tokens);
}
