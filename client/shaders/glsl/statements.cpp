// Statements, functions and calls. The shader language has structured blocks, but no return: a return that something
// could follow sets a flag, and what follows stands in a block that the flag closes.
#include <utility>

#include "client/shaders/glsl/generator.h"
#include "client/shaders/glsl/loop_analysis.h"

using namespace glslang;

namespace glsl {

namespace {

const TConstUnion* constantCondition(TIntermTyped* condition) {
  TIntermConstantUnion* const constant = condition->getAsConstantUnion();
  return constant ? &constant->getConstArray()[0] : nullptr;
}

}  // namespace

void CodeGenerator::statement(TIntermNode* node) {
  TIntermUnary* const unary = node ? node->getAsUnaryNode() : nullptr;
  const TOperator op = unary ? unary->getOp() : EOpNull;
  if (!stopped_ && (op == EOpPostIncrement || op == EOpPostDecrement))
    increment(unary, false);
  else
    TraverseNode(node);
}

void CodeGenerator::sequence(std::span<TIntermNode* const> nodes) {
  bool guarded = false;
  for (std::size_t i = 0; i < nodes.size() && !stopped_; ++i) {
    const std::uint32_t before = returns_;
    if (TIntermLoop* loop = nodes[i] ? nodes[i]->getAsLoopNode() : nullptr)
      TraverseLoopNode(loop, i ? nodes[i - 1] : nullptr);
    else
      statement(nodes[i]);
    // Inside a loop a return has left it.
    if (returns_ == before || currentLoop_ || i + 1 == nodes.size()) continue;
    if (guarded) AddEarlyReturnEndIf();
    AddEarlyReturnIf();
    guarded = true;
  }
  if (guarded) AddEarlyReturnEndIf();
}

// Between them stands what a return skips.
void CodeGenerator::AddEarlyReturnIf() { AddIfConditionOp(IL_LE, operandOn(returnFlag_)); }
void CodeGenerator::AddEarlyReturnEndIf() { flow(IL_ENDIF); }

// ---- Functions ------------------------------------------------------------------------------------------------------

void CodeGenerator::functionDefinition(TIntermAggregate* node) {
  const TIntermSequence& parts = node->getSequence();
  TIntermNode* const body = parts.size() > 1 ? parts[1] : nullptr;
  ZOXFunction& function = target_.functions.emplace_back();
  function.name = node->getName().c_str();
  function_ = &function;
  symbolMap_.clear();
  const std::uint32_t outerReturns = returns_;

  if (node->getBasicType() != EbtVoid) function.result = newSymbol(FREQ_VARIABLE, GetTypeFromNode(node));
  if (!parts.empty())
    for (TIntermNode* parameter : parts[0]->getAsAggregate()->getSequence())
      function.parameters.push_back(TraverseSymbolNode(parameter->getAsSymbolNode()).symbol);
  returnFlag_ = FunctionHasEarlyReturn(body) ? newSymbol(FREQ_VARIABLE, {}) : nullptr;
  if (returnFlag_) AddVectorOp(IL_MOV, operandOn(returnFlag_), {constantOperand(IL_0)});
  statement(body);

  finished_ += code().size();
  returns_ = outerReturns;
  returnFlag_ = nullptr;
  function_ = &target_.globalScope;
  symbolMap_.clear();
}

bool CodeGenerator::samplerArgument(TIntermNode* node, CallSite& call) {
  TIntermTyped* const argument = node->getAsTyped();
  call.samplers.emplace_back();
  if (!argument || argument->getBasicType() != EbtSampler) return false;
  const Operand sampler = TraverseNode(node);
  if (!sampler.symbol || !isSampler(sampler.type.dimension)) return true;
  if (sampler.symbol->type.isArray) {
    if (sampler.type.isArray)
      sampler.symbol->useAllElements();
    else
      sampler.symbol->AddArrayElementUsed(sampler.registerOffset);
  }
  call.samplers.back() = reference(sampler, 0);
  return true;
}

// Arguments are moved straight into the parameters, which the linker finds, once all of them are known.
Operand CodeGenerator::functionCall(TIntermAggregate* node) {
  const TIntermSequence& nodes = node->getSequence();
  CallSite call;
  call.callee = node->getName().c_str();
  struct Argument {
    Operand value, target;
    Mark after;
    bool sampler, in, out;
  };
  std::vector<Argument> arguments;
  for (std::size_t i = 0; i < nodes.size() && !stopped_; ++i) {
    const TStorageQualifier qualifier = node->getQualifierList()[i];
    Argument argument = {};
    argument.sampler = samplerArgument(nodes[i], call);
    if (!argument.sampler) {
      argument.in = qualifier != EvqOut;
      argument.out = qualifier == EvqOut || qualifier == EvqInOut;
      argument.target = TraverseNode(nodes[i]);
      if (argument.in) argument.value = ReadOperand(argument.target);
      // The place is decided now, whatever the call does to the index.
      if (argument.out && argument.target.index) {
        const Operand index = GetNewTemp(DIMENSION_SCALAR);
        move(index, *argument.target.index);
        argument.target.index = &indices_.emplace_back(index);
      }
    }
    for (std::size_t k = arguments.size(); k-- > 0;)
      if (arguments[k].in) arguments[k].value = Preserve(arguments[k].value, arguments[k].after);
    argument.after = mark();
    arguments.push_back(argument);
  }
  if (stopped_) return constantOperand(IL_0);

  const auto site = static_cast<std::uint32_t>(function_->calls.size());
  const auto parameter = [&](std::size_t i, const SymbolType& type) {
    Symbol* const symbol = newSymbol(FREQ_ARGUMENT, type);
    symbol->number = static_cast<std::int32_t>(i);
    symbol->call = site;
    return operandOn(symbol);
  };
  for (std::size_t i = 0; i < arguments.size(); ++i)
    if (arguments[i].in && !arguments[i].sampler)
      move(parameter(i, GetTypeFromNode(nodes[i]->getAsTyped())), arguments[i].value);
  ++effects_;
  AddCallOp(site);

  Operand result;
  if (node->getBasicType() != EbtVoid) {
    result = GetNewTemp(node);
    call.resultRegisters = result.type.GetRegisterUsed();
    Operand returned = parameter(0, result.type);
    returned.symbol->number = -1;
    move(result, returned);
  }
  for (std::size_t i = 0; i < arguments.size(); ++i)
    if (arguments[i].out) assign(arguments[i].target, parameter(i, GetTypeFromNode(nodes[i]->getAsTyped())));
  function_->calls.push_back(std::move(call));
  return result;
}

// ---- Flow -----------------------------------------------------------------------------------------------------------

Operand CodeGenerator::TraverseSelectionNode(TIntermSelection* node) {
  const bool isStatement = node->getBasicType() == EbtVoid;
  if (const TConstUnion* known = constantCondition(node->getCondition())) {
    TIntermNode* const taken = known->getBConst() ? node->getTrueBlock() : node->getFalseBlock();
    if (!isStatement) return Value(taken);
    statement(taken);
    return {};
  }
  const Operand condition = Value(node->getCondition());
  if (isStatement) {
    AddIfConditionOp(IL_GT, condition);
    statement(node->getTrueBlock());
    if (node->getFalseBlock()) {
      flow(IL_ELSE);
      statement(node->getFalseBlock());
    }
    flow(IL_ENDIF);
    return {};
  }

  const Mark before = mark();
  const Operand holds = Value(node->getTrueBlock());
  const Mark between = mark();
  const Operand fails = Value(node->getFalseBlock());
  const Operand result = GetNewTemp(node);
  if (before.effects == effects_) return AddSelectOp(IL_GT, 0, result, condition, holds, fails);

  // Only one side may happen.
  move(result, fails);
  flow(IL_ENDIF);
  insertAt(between.position, [&] {
    move(result, holds);
    flow(IL_ELSE);
  });
  insertAt(before.position, [&] { AddIfConditionOp(IL_GT, condition); });
  return result;
}

void CodeGenerator::TraverseBranchNode(TIntermBranch* node) {
  switch (node->getFlowOp()) {
    case EOpKill: {
      Operand minusOne = constantOperand(IL_1, 4);
      minusOne.negate = true;
      assign(CreateBuiltInSymbol(killRegisterName, FREQ_GLOBAL, DIMENSION_VEC4, 0), minusOne);
      return;
    }
    case EOpReturn:
      if (TIntermTyped* value = node->getExpression()) {
        const Operand returned = Value(value);
        if (function_->result) assign(operandOn(const_cast<Symbol*>(function_->result)), returned);
      }
      ++returns_;
      if (!returnFlag_) return;
      AddVectorOp(IL_MOV, operandOn(returnFlag_), {constantOperand(IL_1)});
      if (currentLoop_) flow(IL_BREAK);
      return;
    case EOpBreak:
      return flow(IL_BREAK);
    case EOpContinue:
      loopEnd(currentLoop_);
      return flow(IL_CONTINUE);
    default:
      internalError("unexpected operator");
  }
}

// What stands between the body and the next pass.
void CodeGenerator::loopEnd(TIntermLoop* node) {
  if (!node) return;
  if (node->testFirst()) return statement(node->getTerminal());
  AddIfConditionOp(IL_LE, Value(node->getTest()));
  flow(IL_BREAK);
  flow(IL_ENDIF);
}

void CodeGenerator::TraverseLoopNode(TIntermLoop* node, TIntermNode* before) {
  if (options_.unrollLoops && unroll(node, before)) return;
  target_.hasLoop = true;
  TIntermLoop* const outer = currentLoop_;
  const std::uint32_t returnsBefore = returns_;
  currentLoop_ = node;
  flow(IL_LOOP);
  const TConstUnion* const known = node->getTest() ? constantCondition(node->getTest()) : nullptr;
  if (node->testFirst() && node->getTest() && !(known && known->getBConst())) {
    AddIfConditionOp(IL_LE, Value(node->getTest()));
    flow(IL_BREAK);
    flow(IL_ENDIF);
  }
  statement(node->getBody());
  loopEnd(node);
  flow(IL_ENDLOOP);
  currentLoop_ = outer;
  if (!outer || returns_ == returnsBefore) return;
  AddIfConditionOp(IL_GT, operandOn(returnFlag_));
  flow(IL_BREAK);
  flow(IL_ENDIF);
}

// The body once for each pass, with the counter as a constant. Not when a loop inside stays: one is as bad as two.
bool CodeGenerator::unroll(TIntermLoop* node, TIntermNode* before) {
  constexpr std::size_t maxUnrolled = 2048;
  UnrollableLoop loop;
  if (keptLoops_.contains(node) || !LoopCanBeUnrolled(before, node, loop)) return false;
  const std::size_t start = code().size(), calls = function_->calls.size();
  const bool hadLoop = std::exchange(target_.hasLoop, false);
  const auto isShort = [&](std::int32_t passes) {
    return (code().size() - start) * static_cast<std::size_t>(loop.count) / static_cast<std::size_t>(passes) <=
           maxUnrolled;
  };
  unrolled_.push_back({loop.counter->getId(), loop.start});
  bool fits = true;
  for (std::int32_t pass = 1; pass <= loop.count && fits && !stopped_; ++pass) {
    statement(node->getBody());
    unrolled_.back().value += loop.step;
    fits = isShort(pass) && !target_.hasLoop;
  }
  const std::int32_t end = unrolled_.back().value;
  unrolled_.pop_back();
  target_.hasLoop = hadLoop;
  if (fits) {
    assign(TraverseSymbolNode(loop.counter), GetConstOperand(static_cast<float>(end)));
    return true;
  }
  keptLoops_.insert(node);
  code().resize(start);
  function_->calls.resize(calls);
  return false;
}

}  // namespace glsl
