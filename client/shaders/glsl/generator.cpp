#include "client/shaders/glsl/generator.h"

#include <algorithm>

using namespace glslang;

namespace glsl {

// The deepest tree: every level costs stack, and shaders come from anywhere.
constexpr int maxDepth = 500;
// More than any program may have: copies of arrays grow fast.
constexpr std::size_t maxInstructions = 400'000;

CodeGenerator::CodeGenerator(TZOXCompiler& target, const ShCompileOptions& options)
    : target_(target), options_(options), function_(&target.globalScope) {}

bool CodeGenerator::generate(TIntermNode* root) {
  statement(root);
  return succeeded_;
}

void CodeGenerator::internalError(const char* message) {
  succeeded_ = false;
  target_.infoSink.info.append("Internal compiler error:").append(message).append("\n");
}

void CodeGenerator::giveUp(const char* message) {
  if (!stopped_) internalError(message);
  stopped_ = true;
}

bool CodeGenerator::reserve(std::int32_t registers) {
  constexpr std::int32_t limit = 0x10000;
  registers_ = std::min(registers_ + registers, limit);
  if (registers >= registerLimit || registers_ == limit) giveUp("too many registers");
  return !stopped_;
}

Symbol* CodeGenerator::newSymbol(SymbolFreq freq, const SymbolType& type, std::string name) {
  Symbol& symbol = target_.symbols.emplace_back();
  symbol.name = std::move(name);
  symbol.freq = freq;
  symbol.type = type;
  // Small temporaries come and go, and literals have been counted.
  const bool counts = freq != FREQ_LITERAL && (freq != FREQ_TEMPORARY || isLarge(type));
  if (counts && !reserve(type.GetRegisterUsed())) symbol.type.count = 1;
  return &symbol;
}

Operand CodeGenerator::placeholder(const TIntermTyped* node) {
  return stopped_ || !node ? constantOperand(IL_0) : GetNewTemp(node);
}

Operand CodeGenerator::TraverseNode(TIntermNode* node) {
  if (!node) return {};
  if (depth_ == maxDepth) giveUp("nested too deeply");
  if (finished_ + code().size() > maxInstructions) giveUp("too many instructions");
  if (stopped_) return constantOperand(IL_0);
  ++depth_;
  Operand value;
  if (TIntermBinary* binary = node->getAsBinaryNode())
    value = TraverseBinaryNode(binary);
  else if (TIntermUnary* unary = node->getAsUnaryNode())
    value = TraverseUnaryNode(unary);
  else if (TIntermSymbol* symbol = node->getAsSymbolNode())
    value = TraverseSymbolNode(symbol);
  else if (TIntermConstantUnion* constant = node->getAsConstantUnion())
    value = TraverseConstantNode(constant->getConstArray(), constant->getType());
  else if (TIntermAggregate* aggregate = node->getAsAggregate())
    value = TraverseAggregateNode(aggregate);
  else if (TIntermSelection* selection = node->getAsSelectionNode())
    value = TraverseSelectionNode(selection);
  else if (TIntermBranch* branch = node->getAsBranchNode())
    TraverseBranchNode(branch);
  else if (TIntermLoop* loop = node->getAsLoopNode())
    TraverseLoopNode(loop, nullptr);
  else
    internalError("unexpected operator");
  --depth_;
  return value;
}

Symbol* CodeGenerator::interfaceSymbol(SymbolFreq freq, const SymbolType& type, const TIntermSymbol* node) {
  Symbol* const symbol = newSymbol(freq, type, node->getName().c_str());
  symbol->arbType = GetARBTypeFromTType(node->getType());
  function_->interface.push_back(symbol);
  return symbol;
}

// The front face is told by the sign of an input; as a bool it is 0.0 or 1.0.
Operand CodeGenerator::varyingIn(Symbol* symbol) {
  if (symbol->freq != FREQ_FACE) return operandOn(symbol);
  Operand facing = GetNewTemp(DIMENSION_SCALAR);
  facing.saturate = true;
  AddVectorOp(IL_SGN, facing, {operandOn(symbol)});
  facing.saturate = false;
  return facing;
}

Operand CodeGenerator::TraverseSymbolNode(TIntermSymbol* node) {
  const long long id = node->getId();
  for (const Unrolled& counter : unrolled_)
    if (counter.id == id) return GetConstOperand(static_cast<float>(counter.value));
  // Parameters without a name all have the id 0.
  if (const auto known = symbolMap_.find(id); id && known != symbolMap_.end()) return varyingIn(known->second);

  const TType& tree = node->getType();
  const TStorageQualifier storage = tree.getQualifier().storage;
  if (storage == EvqConst && node->getConstArray().size()) return TraverseConstantNode(node->getConstArray(), tree);

  const SymbolType type = GetTypeFromTType(tree);
  const bool fragment = target_.language == SH_FRAGMENT;
  const auto global = [&](SymbolFreq output) {
    Symbol* const copy = interfaceSymbol(FREQ_GLOBAL, type, node);
    copy->output = output;
    return copy;
  };
  Symbol* symbol = nullptr;
  switch (storage) {
    case EvqTemporary:
    case EvqConst:
    case EvqIn:
    case EvqOut:
    case EvqInOut:
    case EvqConstReadOnly:
      symbol = newSymbol(FREQ_VARIABLE, type, node->getName().c_str());
      break;
    case EvqGlobal:
      symbol = global(FREQ_GLOBAL);
      break;
    case EvqUniform:
      symbol = interfaceSymbol(FREQ_UNIFORM, type, node);
      if (tree.isStruct() && !stopped_) buildUniformInfo(*tree.getStruct(), *symbol);
      break;
    case EvqVaryingIn:
    case EvqVaryingOut: {
      const int row = builtInVarying(node->getName().c_str());
      const SymbolFreq varying = row < 0 ? FREQ_VARYING : FREQ_BUILT_IN_VARYING;
      if (storage == EvqVaryingOut)
        symbol = global(varying);
      else
        symbol = interfaceSymbol(fragment ? varying : FREQ_ATTRIBUTE, type, node);
      symbol->number = row;
      break;
    }
    case EvqPosition:
      symbol = global(FREQ_POSITION);
      break;
    case EvqPointSize:
      symbol = global(FREQ_POINT_SIZE);
      break;
    case EvqClipVertex:
      symbol = global(FREQ_CLIP_VERTEX);
      break;
    case EvqFragColor:
      symbol = global(FREQ_FRAGMENT_COLOR);
      break;
    case EvqFragDepth:
      symbol = global(FREQ_FRAGMENT_DEPTH);
      break;
    case EvqFace:
      symbol = newSymbol(FREQ_FACE, type);
      break;
    case EvqFragCoord:
      symbol = interfaceSymbol(FREQ_FRAGMENT_POSITION, type, node);
      break;
    default:
      internalError("unexpected qualifier");
      return placeholder(node);
  }
  symbolMap_[id] = symbol;
  return varyingIn(symbol);
}

Operand CodeGenerator::CreateBuiltInSymbol(const char* name, SymbolFreq freq, SymbolDimension dimension, int arbType) {
  for (Symbol* known : function_->interface)
    if (known->name == name) return operandOn(known);
  Symbol* const symbol = newSymbol(freq, {dimension}, name);
  symbol->arbType = arbType;
  function_->interface.push_back(symbol);
  return operandOn(symbol);
}

}  // namespace glsl
