// Vertex-engine code for each IL instruction, written as short programs:
//
//   "slt t0, a, 0; slt t1, -a, 0; add D, t1, -t0"
//
// D is the destination, a b c the sources, a1 a2 a3 the registers after a, t0 ... scratch temporaries, K0 ... K12 the
// internal constants, r the reference value of SELECT, 0 and 1 constants that need no register.
// A destination can have a write mask. A source can have a swizzle: one component for all lanes, or four, where _ is
// the lane's own. It is applied on top of the operand's own swizzle and negation.
#pragma once

#include <cstdint>
#include <string_view>

#include "client/shaders/vertex/pvs_instruction.h"

enum class ExpansionBase : std::uint8_t { None, A, B, C, Scratch, Internal, Zero, One, Reference };

struct ExpansionSource {
  ExpansionBase base = ExpansionBase::None;
  std::uint8_t index = 0;                // offset from the register of a, b or c; or the number of t or K
  std::uint8_t lanes[4] = {0, 1, 2, 3};  // 0-3: components of the operand, 4: zero, 5: one
  std::uint8_t negate = 0;               // one bit per lane
};

struct ExpansionStep {
  PvsOperation operation = PVS_NOP;
  bool writesResult = false;  // D, not a scratch temporary
  std::uint8_t index = 0;     // offset from D, or the number of t
  std::uint8_t mask = 0;
  ExpansionSource sources[3];
  std::uint8_t sourceCount = 0;
};

struct Expansion {
  ExpansionStep steps[17];
  std::uint8_t stepCount = 0;
  std::uint8_t scratch = 0;       // temporaries t0 to t(n-1)
  std::uint8_t results = 0;       // steps that write D
  std::uint8_t resultRows = 0;    // destination registers, starting at D
  bool readsAfterResult = false;  // a source is read after part of D has been written
};

namespace expansion_detail {

struct OperationName {
  std::string_view name;
  PvsOperation operation;
};
inline constexpr OperationName operationNames[] = {
    {"dp", PVS_DOT_PRODUCT},      {"mul", PVS_MULTIPLY},        {"add", PVS_ADD},
    {"mad", PVS_MULTIPLY_ADD},    {"dst", PVS_DISTANCE_VECTOR}, {"frc", PVS_FRACTION},
    {"max", PVS_MAXIMUM},         {"min", PVS_MINIMUM},         {"sge", PVS_SET_GREATER_THAN_EQUAL},
    {"slt", PVS_SET_LESS_THAN},   {"flr", PVS_FLT2FIX_DX},      {"rnd", PVS_FLT2FIX_DX_RND},
    {"exp2dx", PVS_EXP_BASE2_DX}, {"log2dx", PVS_LOG_BASE2_DX}, {"expe", PVS_EXP_BASE_E},
    {"lit", PVS_LIGHT_COEFF_DX},  {"pow", PVS_POWER_FUNC_FF},   {"rcpdx", PVS_RECIP_DX},
    {"rcpff", PVS_RECIP_FF},      {"rsqdx", PVS_RECIP_SQRT_DX}, {"rsqff", PVS_RECIP_SQRT_FF},
    {"exp2", PVS_EXP_BASE2},      {"log2", PVS_LOG_BASE2},      {"sin", PVS_SINE},
    {"cos", PVS_COSINE},
};

// Runs at compile time only: a malformed text is a compile error.
struct Parser {
  std::string_view rest;

  consteval void require(bool good) {
    if (!good) throw "bad expansion";
  }
  consteval void skipSpace() {
    while (!rest.empty() && (rest.front() == ' ' || rest.front() == ',')) rest.remove_prefix(1);
  }
  consteval bool accept(char c) {
    if (rest.empty() || rest.front() != c) return false;
    rest.remove_prefix(1);
    return true;
  }
  consteval std::uint8_t number() {
    std::uint8_t value = 0;
    while (!rest.empty() && rest.front() >= '0' && rest.front() <= '9') {
      value = static_cast<std::uint8_t>(value * 10 + rest.front() - '0');
      rest.remove_prefix(1);
    }
    return value;
  }
  consteval std::uint8_t lane(std::uint8_t own) {
    require(!rest.empty());
    const std::size_t found = std::string_view("xyzw01_").find(rest.front());
    require(found != std::string_view::npos);
    rest.remove_prefix(1);
    return found == 6 ? own : static_cast<std::uint8_t>(found);
  }
  consteval bool atLane() { return !rest.empty() && rest.front() != ',' && rest.front() != ';' && rest.front() != ' '; }

  consteval ExpansionSource source() {
    ExpansionSource result;
    if (accept('-')) result.negate = 15;
    if (accept('0')) {
      result.base = ExpansionBase::Zero;
    } else if (accept('1')) {
      result.base = ExpansionBase::One;
    } else {
      require(!rest.empty());
      const std::size_t found = std::string_view("abctKr").find(rest.front());
      constexpr ExpansionBase bases[] = {ExpansionBase::A,       ExpansionBase::B,        ExpansionBase::C,
                                         ExpansionBase::Scratch, ExpansionBase::Internal, ExpansionBase::Reference};
      require(found != std::string_view::npos);
      result.base = bases[found];
      rest.remove_prefix(1);
      result.index = number();
    }
    if (!accept('.')) return result;
    unsigned count = 0;
    for (; atLane(); ++count) {
      require(count < 4);
      if (accept('-')) result.negate ^= static_cast<std::uint8_t>(1 << count);
      result.lanes[count] = lane(static_cast<std::uint8_t>(count));
    }
    require(count == 1 || count == 4);
    if (count == 1)
      for (unsigned i = 1; i < 4; ++i) result.lanes[i] = result.lanes[0];
    return result;
  }

  consteval ExpansionStep step() {
    ExpansionStep result;
    const std::size_t length = rest.find(' ');
    const std::string_view name = rest.substr(0, length);
    rest.remove_prefix(length);
    for (const auto& known : operationNames)
      if (known.name == name) result.operation = known.operation;
    require(result.operation != PVS_NOP);

    skipSpace();
    result.writesResult = accept('D');
    require(result.writesResult || accept('t'));
    result.index = number();
    if (accept('.'))
      while (atLane()) result.mask |= static_cast<std::uint8_t>(1 << lane(0));
    else
      result.mask = 15;
    for (skipSpace(); !rest.empty() && rest.front() != ';'; skipSpace()) {
      require(result.sourceCount < 3);
      result.sources[result.sourceCount++] = source();
    }
    require(result.sourceCount > 0);
    return result;
  }
};

constexpr std::uint8_t larger(std::uint8_t a, unsigned b) { return a > b ? a : static_cast<std::uint8_t>(b); }

}  // namespace expansion_detail

consteval Expansion expand(std::string_view text) {
  expansion_detail::Parser parser{text};
  Expansion result;
  for (parser.skipSpace(); !parser.rest.empty(); parser.skipSpace()) {
    const ExpansionStep step = parser.step();
    for (const ExpansionSource& source : step.sources) {
      if (source.base == ExpansionBase::Scratch)
        result.scratch = expansion_detail::larger(result.scratch, source.index + 1u);
      if (result.results && source.base >= ExpansionBase::A && source.base <= ExpansionBase::C)
        result.readsAfterResult = true;
    }
    if (step.writesResult) {
      ++result.results;
      result.resultRows = expansion_detail::larger(result.resultRows, step.index + 1u);
    } else {
      result.scratch = expansion_detail::larger(result.scratch, step.index + 1u);
    }
    result.steps[result.stepCount++] = step;
    parser.accept(';');
  }
  return result;
}
