// Statement lists, functions and calls. IL has no early return: a return that other code can follow sets a flag, and
// later code with effects outside the function is in blocks that test this flag.
#include "client/shaders/glsl/analyzer.h"
#include "client/shaders/glsl/compiler.h"
#include "client/shaders/glsl/source_text.h"

using namespace glslang;

namespace glsl {

namespace {

bool isOut(TStorageQualifier qualifier) { return qualifier == EvqOut || qualifier == EvqInOut; }

}  // namespace

// Statements, functions and calls go to their own methods, and constructors are handled before the
// built-in functions. Whatever is left has its arguments put on the operand stack in source order,
// and the operation takes them from there.
void TZOXCompiler::TraverseAggregateNode(TIntermAggregate* node) {
  const TOperator op = node->getOp();
  TIntermSequence& children = node->getSequence();
  switch (op) {
    case EOpSequence:
      return traverseSequence(children);
    case EOpFunction:
      return defineFunction(node);
    case EOpParameters:
      return traverseParameters(children);
    case EOpFunctionCall:
      return callFunction(node);
    case EOpComma: {
      // Each expression starts at the same stack depth, so the operand of the one before is
      // dropped. For `a, b, c` all three are compiled, but only what `c` pushes remains.
      const std::size_t values = operandStack.size();
      for (TIntermNode* child : children) {
        operandStack.resize(values);
        TraverseNode(child);
      }
      return;
    }
    case EOpFtransform:
      return addFtransform();
    default:
      break;
  }
  if (node->isConstructor()) {
    if (op == EOpConstructStruct || node->isArray()) return constructParts(node);
    const SymbolDimension dimension = GetTypeFromNode(node).dimension;
    return isMatrix(dimension) ? ConstructMatrix(dimension, children) : Construct(dimension, children);
  }
  for (TIntermNode* argument : children) TraverseValue(argument);
  if (!node->isTexture()) return addBuiltIn(node);
  // A third argument, such as a bias or a level, changes the texture operation. Whether it
  // compares depths is known only from the type of the sampler, the first argument.
  AddSamplerTextureOp(node, children.size() > 2, op == EOpTextureProj || op == EOpTextureProjLod,
                      children[0]->getAsTyped()->getType().getSampler().shadow);
}

void TZOXCompiler::traverseSequence(const TIntermSequence& nodes) {
  for (std::size_t i = 0; i < nodes.size() && !stopped; ++i) {
    // A `for` loop's counter is initialised in the statement before the loop, so this is kept for
    // each statement. The first one in a list has none.
    loopInitializer = i ? nodes[i - 1] : nullptr;
    TraverseStatement(nodes[i]);
  }
}

void TZOXCompiler::defineFunction(TIntermAggregate* node) {
  const TIntermSequence& parts = node->getSequence();
  ZOXFunction& function = functions.emplace_back();
  currentFunction = &function;
  function.name = originalNames(node->getName().c_str());
  function.hasEarlyReturn = TZOXAnalyzer().FunctionHasEarlyReturn(node);
  if (function.hasEarlyReturn)
    function.returnFlag = vectorOp(IL_MOV, operandOn(GetNewTemp(DIMENSION_SCALAR)), {constantOperand(SWIZ_ZERO)});
  flow(IL_FUNC);
  flow(0);
  for (TIntermNode* part : parts) TraverseStatement(part);

  // Leaves the result, then the `out` parameters, in the argument registers, where the caller reads them.
  function.argumentRegisters = 0;
  // The result must take its register before the `out` parameters do, because callFunction reads
  // them in this order. For `float f(vec3 a, out vec4 b, inout float c)` the order is result, b,
  // c.
  if (node->getBasicType() != EbtVoid) function.resultRegisters = GetArgTemp(GetTypeFromNode(node))->GetRegisterUsed();
  parameterPass = true;
  // The first part is the parameter list, gone through a second time to copy values out. This
  // needs symbolMap, which therefore is cleared only afterwards.
  if (!parts.empty()) TraverseStatement(parts[0]);
  parameterPass = false;
  function.argumentSpace += function.argumentRegisters;
  flow(IL_RET);
  function.symbolMap.clear();
  finishedCode += function.code.size();
  currentFunction = &globalScope;
}

// Runs twice for a function. The first pass declares the parameters and adds up their registers,
// and the second, with parameterPass set, copies `out` and `inout` values to the argument
// registers.
void TZOXCompiler::traverseParameters(const TIntermSequence& parameters) {
  ZOXFunction& function = *currentFunction;
  for (TIntermNode* node : parameters) {
    TIntermSymbol* const parameter = node->getAsSymbolNode();
    if (!parameterPass) {
      TraverseSymbolNode(parameter);
      function.argumentSpace += pop().symbol->GetRegisterUsed();
      continue;
    }
    if (!isOut(parameter->getQualifier().storage)) continue;
    const Operand argument = operandOn(GetArgTemp(GetTypeFromNode(parameter)));
    // An unnamed parameter is never written: only its register is reserved.
    if (parameter->getId()) vectorOp(IL_MOV, argument, {operandOn(function.symbolMap[parameter->getId()])});
  }
}

// Evaluates all arguments before it fills an argument register, since an argument can itself
// contain a call that uses the same registers. `targets` keeps where each `out` value has to go
// after the call.
void TZOXCompiler::callFunction(TIntermAggregate* node) {
  ZOXFunction& caller = *currentFunction;
  const TIntermSequence& arguments = node->getSequence();
  const TQualifierList& qualifiers = node->getQualifierList();
  const auto typeOf = [&](std::size_t i) { return GetTypeFromNode(arguments[i]->getAsTyped()); };
  std::vector<Operand> targets(arguments.size());
  for (std::size_t i = 0; i < arguments.size(); ++i) {
    TraverseNode(arguments[i]);
    Operand& target = targets[i] = top();
    // Copies the index, because the call can change it.
    if (isOut(qualifiers[i]) && target.indexSymbol) {
      Operand index = operandOn(target.indexSymbol);
      index.swizzle = target.indexSwizzle;
      index = kept(index);
      target.indexSymbol = index.symbol;
      target.indexSwizzle = index.swizzle;
    }
    const Operand value = pop();
    // An `out` argument has no value to pass, but a placeholder keeps one stack entry for each
    // argument.
    push(qualifiers[i] == EvqOut ? constantOperand(SWIZ_ZERO) : ReadOperand(value));
  }
  if (stopped) {
    // Removes the arguments and leaves one operand in their place, so the expression around the
    // call still finds something to pop. No flag test has been opened yet.
    operandStack.resize(operandStack.size() - arguments.size());
    return push(constantOperand(SWIZ_ZERO));
  }

  KeepValues(arguments.size());
  const bool guarded = caller.hasEarlyReturn && caller.returned;
  if (guarded) addReturnFlagTest(IL_LE);
  caller.argumentRegisters = 0;
  // With the stack reversed, the first pop gives the first argument, and registers are assigned in
  // the order of the parameters.
  StackReverse(arguments.size());
  std::vector<Operand> samplers;
  for (std::size_t i = 0; i < arguments.size(); ++i) {
    const Operand value = pop();
    const SymbolType type = typeOf(i);
    if (type.samplers() && value.symbol) samplers.push_back(value);
    // Samplers are passed in a list of their own and take no argument register. A structure that
    // contains samplers goes both ways.
    if (isSampler(type.dimension)) continue;
    const Operand argument = operandOn(GetArgTemp(type));
    // The register of an `out` argument is reserved but not written, so the arguments after it
    // keep their places.
    if (qualifiers[i] != EvqOut) moveValue(argument, value);
  }
  const bool hasResult = node->getBasicType() != EbtVoid;
  const std::int32_t resultRegisters = hasResult ? GetTypeFromNode(node).GetRegisterUsed() : 0;
  std::vector<std::uint32_t> passed;
  callWith({originalNames(node->getName().c_str()), 0, resultRegisters}, samplers, passed);
  // Numbering starts again, because the callee leaves its results from the first argument register
  // on. Arguments that are only `in` take no register this time.
  caller.argumentRegisters = 0;
  Symbol* const result = hasResult ? GetArgTemp(GetTypeFromNode(node)) : nullptr;
  // The result moves to a temporary of its own, since the next call reuses the argument registers.
  if (hasResult) push(vectorOp(IL_MOV, nodeTemp(node), {operandOn(result)}));
  for (std::size_t i = 0; i < arguments.size(); ++i)
    if (isOut(qualifiers[i])) vectorOp(IL_MOV, targets[i], {operandOn(GetArgTemp(typeOf(i)))});
  if (guarded) AddEarlyReturnEndIf();
}

}  // namespace glsl
