// atan: IL_ATAN is accurate between 0 and 1. Other arguments are mapped to this range and the result back, without
// branches.
#include "client/shaders/glsl/compiler.h"

namespace glsl {

namespace {

constexpr float constants[4] = {1.5707964f, 3.1415927f, 1e-18f};  // pi / 2, pi, the chip's smallest positive number
constexpr std::uint32_t compareWithOne = 2;

}  // namespace

// For x > 1, atan(x) = pi/2 - atan(1/x). Operand stack: value, result.
void TZOXCompiler::AddAtanOp() {
  const Operand result = pop(), value = pop(), one = constantOperand(SWIZ_ONE);
  const Operand halfPi = replicated(operandOn(AddFloatConstantDef(constants)), 0);
  const Operand size = vectorOp(IL_ABS, another(result), {value});
  const Operand larger = vectorOp(IL_MAX, another(result), {size, one});
  const Operand quotient = vectorOp(IL_MIN, another(result), {size, one});
  vectorOp(IL_DIV, quotient, {quotient, larger});
  scalarOp(IL_ATAN, result, {quotient});
  vectorOp(IL_SUB, quotient, {halfPi, result});
  selectOp(IL_GT, compareWithOne, result, size, quotient, result);
  vectorOp(IL_SGN, size, {value});
  push(vectorOp(IL_MUL, result, {result, size}));
}

// Computes the angle in the first octant, then mirrors it to the octant of the point. Operand stack: y, x.
void TZOXCompiler::addAtan2(const Operand& result) {
  const Operand x = pop(), y = pop();
  const Operand height = vectorOp(IL_ABS, another(result), {y}), width = vectorOp(IL_ABS, another(result), {x});
  const Operand larger = vectorOp(IL_MAX, another(result), {height, width});
  const Operand quotient = vectorOp(IL_MIN, another(result), {height, width});
  // At the origin, this replaces the divisor 0 by the chip's smallest positive number, which gives the angle 0.
  vectorOp(IL_MAX, larger, {larger, replicated(operandOn(AddFloatConstantDef(constants)), 2)});
  vectorOp(IL_DIV, quotient, {quotient, larger});
  push(scalarOp(IL_ATAN, result, {quotient}));
  AddAtanQuadrantSelect(x, y, vectorOp(IL_SUB, height, {height, width}));
}

// Mirrors the top operand, an angle in the first octant, to the octant of the point (x, y).
void TZOXCompiler::AddAtanQuadrantSelect(const Operand& x, const Operand& y, const Operand& steep) {
  const Operand angle = pop(), mirrored = another(angle);
  const Operand turns = operandOn(AddFloatConstantDef(constants));
  vectorOp(IL_SUB, mirrored, {replicated(turns, 0), angle});
  selectOp(IL_GT, 0, angle, steep, mirrored, angle);
  vectorOp(IL_SUB, mirrored, {replicated(turns, 1), angle});
  selectOp(IL_LT, 0, angle, x, mirrored, angle);
  push(selectOp(IL_LT, 0, angle, y, negated(angle), angle));
}

}  // namespace glsl
