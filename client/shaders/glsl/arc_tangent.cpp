// The instruction is good between 0 and 1; the rest of the circle is mirrored there and back, without branches.
#include "client/shaders/glsl/compiler.h"

namespace glsl {

namespace {

constexpr float constants[4] = {1.5707964f, 3.1415927f,
                                1e-18f};  // a quarter turn, half a turn, the chip's least number
constexpr std::uint32_t compareWithOne = 2;

}  // namespace

// atan(x) = pi/2 - atan(1/x) above 1. [value, result]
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

// The angle within the first eighth of the circle. [y, x]
void TZOXCompiler::addAtan2(const Operand& result) {
  const Operand x = pop(), y = pop();
  const Operand height = vectorOp(IL_ABS, another(result), {y}), width = vectorOp(IL_ABS, another(result), {x});
  const Operand larger = vectorOp(IL_MAX, another(result), {height, width});
  const Operand quotient = vectorOp(IL_MIN, another(result), {height, width});
  // At the origin the divisor is raised from 0 to the chip's least number, which gives the angle 0.
  vectorOp(IL_MAX, larger, {larger, replicated(operandOn(AddFloatConstantDef(constants)), 2)});
  vectorOp(IL_DIV, quotient, {quotient, larger});
  push(scalarOp(IL_ATAN, result, {quotient}));
  AddAtanQuadrantSelect(x, y, vectorOp(IL_SUB, height, {height, width}));
}

// Mirrors the topmost angle from the first eighth of the circle into the one where the point lies.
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
