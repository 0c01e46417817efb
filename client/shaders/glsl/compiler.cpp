/*
 * Walks the syntax tree, sends each node to the routine for its kind and gives the names in it
 * their registers. The routines call back into the traversal for their children and exchange
 * values on operandStack, so a node that yields a value must leave one there even after an error.
 * Names are bound at their first use in a function; later uses find the symbol in that function's
 * symbolMap. Once a limit is exceeded, `stopped` makes the remaining traversal return placeholders
 * until all levels have ended, and compile reports the failure.
 */
#include "client/shaders/glsl/compiler.h"

#include <algorithm>

#include "client/shaders/glsl/source_text.h"

using namespace glslang;

namespace glsl {

namespace {

// Maximum depth of the syntax tree: each level takes stack space, and shaders are untrusted input.
constexpr int maxDepth = 500;
// More than any program may have. Stops shaders that copy large arrays again and again.
constexpr std::size_t maxTokens = 2'000'000;

// Symbol ids for built-ins that the compiler refers to itself, whether or not the source does.
long long GetStoredBuiltInSymbolId(std::string_view name) {
  // All names but the first two share -3, so only one more built-in can be told apart. A further
  // one needs a number of its own.
  return name == "gl_Vertex" ? -1 : name == "gl_ModelViewProjectionMatrix" ? -2 : -3;
}

}  // namespace

// Resets all state first, so the same object can compile again after a failure. A null root
// generates nothing and counts as success.
bool TZOXCompiler::compile(TIntermNode* root) {
  haveValidObjectCode = hasLoop = stopped = parameterPass = false;
  compileSucceeded = true;
  functions.clear();
  globalScope = {};
  currentFunction = &globalScope;
  // Destroys the old symbols before the allocator for the new compilation is requested, while the
  // memory they were made with is still in place.
  symbols.reset();
  symbols.emplace(getNewCompilationAllocator());
  structures.clear();
  samplerPlaces.clear();
  structureTypes.clear();
  texts.clear();
  operandStack.clear();
  unrolledLoops.clear();
  currentLoop = nullptr;
  loopInitializer = nullptr;
  finishedCode = 0;
  depth = 0;
  TraverseStatement(root);
  haveValidObjectCode = compileSucceeded;
  return haveValidObjectCode;
}

// Records the failure but lets the traversal go on; giveUp also ends it.
void TZOXCompiler::internalError(const char* message) {
  compileSucceeded = false;
  infoSink.info.append("Internal compiler error:").append(message).append("\n");
}

// Only the first reason is reported, however many limits are exceeded while the open levels
// return.
void TZOXCompiler::giveUp(const char* message) {
  if (!stopped) internalError(message);
  stopped = true;
}

// A temporary for the node's value. Structures with samplers cannot have one: that is an error, although the front end
// accepts them in selections, constructors and returns.
Operand TZOXCompiler::nodeTemp(const TIntermTyped* node) {
  const SymbolType type = GetTypeFromNode(node);
  // An error in the source, so it has the form of a front end message with a line number and does
  // not go through giveUp, which would call it internal.
  if (type.samplers() && !stopped) {
    infoSink.info.append("ERROR: 0:").append(std::to_string(node->getLoc().line).c_str());
    infoSink.info.append(": a structure with samplers can only be a uniform or a parameter\n");
    compileSucceeded = false;
    stopped = true;
  }
  // Also returned after the error, so that callers have a valid operand.
  return operandOn(GetNewTemp(type));
}

// ---- Nodes ----------------------------------------------------------------------------------------------------------

void TZOXCompiler::TraverseNode(TIntermNode* node) {
  if (!node) return;
  // depth counts the open levels above this node: the 501st nested node finds 500 and stops. It
  // grows in steps of one, so it cannot skip the limit.
  if (depth == maxDepth) giveUp("nested too deeply");
  // Checked between nodes, so a single node may pass the limit before the next one notices.
  if (finishedCode + currentFunction->code.size() > maxTokens) giveUp("too many instructions");
  // Callers pop a value for each operand. The zero gives them one, and TraverseStatement drops it
  // where none is wanted.
  if (stopped) return push(constantOperand(SWIZ_ZERO));
  ++depth;
  const std::size_t values = operandStack.size();
  if (TIntermBinary* binary = node->getAsBinaryNode())
    TraverseBinaryNode(binary);
  else if (TIntermUnary* unary = node->getAsUnaryNode())
    TraverseUnaryNode(unary);
  else if (TIntermSymbol* symbol = node->getAsSymbolNode())
    TraverseSymbolNode(symbol);
  else if (TIntermConstantUnion* constant = node->getAsConstantUnion())
    TraverseConstantNode(constant);
  else if (TIntermAggregate* aggregate = node->getAsAggregate())
    TraverseAggregateNode(aggregate);
  else if (TIntermSelection* selection = node->getAsSelectionNode())
    TraverseSelectionNode(selection);
  else if (TIntermBranch* branch = node->getAsBranchNode())
    TraverseBranchNode(branch);
  else if (TIntermLoop* loop = node->getAsLoopNode())
    TraverseLoopNode(loop);
  else
    internalError("unexpected operator");
  // Statements leave the stack as it was. Without the comparison, narrow would change an operand
  // that belongs to a node further up.
  if (operandStack.size() > values) narrow(node->getAsTyped());
  --depth;
}

// Removes components beyond the node's size, which some instructions write. Operands with a run-time component index
// are left alone: ReadOperand selects the component later.
void TZOXCompiler::narrow(const TIntermTyped* node) {
  // Whole arrays, matrices, structures and samplers have no single vector size to cut to.
  if (top().indexSymbol || !node || node->isArray() || node->isMatrix() || node->isStruct() ||
      node->getBasicType() == EbtSampler)
    return;
  // For a vec2 this clears components 2 and 3; for a vec4 it does nothing.
  for (int c = node->getVectorSize(); c < 4; ++c) top().setSelect(c, SWIZ_NONE);
}

// The node must exist and yield a value: a null node pushes nothing, and pop would take an operand
// of the caller.
void TZOXCompiler::TraverseValue(TIntermNode* node) {
  TraverseNode(node);
  push(ReadOperand(pop()));
}

void TZOXCompiler::TraverseStatement(TIntermNode* node) {
  const std::size_t values = operandStack.size();
  TraverseNode(node);
  // The minimum keeps resize from filling the stack with default operands if it has become
  // shorter.
  operandStack.resize(std::min(values, operandStack.size()));
}

// ---- Registers ------------------------------------------------------------------------------------------------------

std::uint32_t TZOXCompiler::reserve(std::int32_t& counter, std::int32_t registers, std::int32_t limit) {
  // The size is tested before the sum is formed, so a huge type cannot make the addition overflow.
  if (registers >= registerLimit || counter + registers > limit) {
    giveUp("too many registers");
    return 0;
  }
  counter += registers;
  // The first of the new registers: with the counter at 5, a request for 4 returns 5 and leaves 9.
  return static_cast<std::uint32_t>(counter - registers);
}

Symbol* TZOXCompiler::newSymbol(SymbolFreq freq, const SymbolType& type, std::uint32_t ilId, std::string name) {
  // A deque does not move its elements when it grows at the end, so the pointers kept in the maps
  // and lists of the functions stay valid.
  Symbol& symbol = symbols->emplace_back();
  symbol.SetName(std::move(name));
  symbol.SetFreq(freq);
  symbol.SetType(type);
  symbol.SetILID(ilId);
  return &symbol;
}

// Temporaries have three ranges: arguments below globalTemporaries, globals from there up to
// ownTemporaries, and a function's own from there up to 0x10000. The limits passed to reserve keep
// each range out of the next.
std::uint32_t TZOXCompiler::GetFreeTemp(const SymbolType& type) {
  return ownTemporaries + reserve(currentFunction->tempRegisters, type.GetRegisterUsed(), 0x10000 - ownTemporaries);
}

std::uint32_t TZOXCompiler::GetFreeGlobalTemp(const SymbolType& type) {
  return globalTemporaries +
         reserve(currentFunction->globalTempRegisters, type.GetRegisterUsed(), ownTemporaries - globalTemporaries);
}

Symbol* TZOXCompiler::GetArgTemp(const SymbolType& type) {
  return newSymbol(FREQ_TEMPORARY, type,
                   reserve(currentFunction->argumentRegisters, type.GetRegisterUsed(), globalTemporaries));
}

// ---- Names ----------------------------------------------------------------------------------------------------------

// Shaders can read their outputs back, so they write a temporary. The program moves it to the output when it ends.
Symbol* TZOXCompiler::bindOutput(Symbol* output) {
  currentFunction->outputs.push_back(output);
  const SymbolType& type = output->GetType();
  Symbol* const copy = newSymbol(FREQ_TEMPORARY, type, GetFreeGlobalTemp(type), output->GetName());
  currentFunction->globals.push_back(copy);
  return copy;
}

// Copies the argument from its register, which the next call uses again.
void TZOXCompiler::bindParameter(Symbol& symbol, TStorageQualifier qualifier) {
  symbol.SetIsOutOrInOut(qualifier == EvqOut || qualifier == EvqInOut);
  // Reserved for `out` parameters too, although nothing is copied in, so the parameters after them
  // keep their places. Parameters must therefore be bound in the order of their declaration.
  Symbol* const argument = GetArgTemp(symbol.GetType());
  if (qualifier != EvqOut) moveValue(operandOn(&symbol), operandOn(argument));
}

void TZOXCompiler::TraverseSymbolNode(TIntermSymbol* node) {
  ZOXFunction& function = *currentFunction;
  const long long id = node->getId();
  // Unnamed parameters all have the id 0.
  if (const auto known = function.symbolMap.find(id); id && known != function.symbolMap.end())
    return push(operandOn(known->second));

  const TStorageQualifier qualifier = node->getQualifier().storage;
  const SymbolType type = GetTypeFromNode(node);
  // Constants with known values need no symbol. Others fall through to the temporaries below.
  if (qualifier == EvqConst && node->getConstArray().size()) return addConstant(node->getConstArray(), type);

  const std::int32_t registers = type.GetRegisterUsed();
  const auto make = [&](SymbolFreq freq, std::uint32_t ilId) {
    Symbol* const symbol = newSymbol(freq, type, ilId, originalNames(node->getName().c_str()));
    symbol->arbType = GetARBTypeFromTType(node->getType());
    return symbol;
  };
  // Also enters the symbol in one of the function's lists. Locals and parameters are in none of
  // them.
  const auto listed = [&](std::vector<Symbol*>& list, SymbolFreq freq, std::uint32_t ilId) {
    return list.emplace_back(make(freq, ilId));
  };
  Symbol* symbol = nullptr;
  switch (qualifier) {
    case EvqTemporary:
    case EvqConst:
      symbol = make(FREQ_VARIABLE, GetFreeTemp(type));
      break;
    case EvqGlobal:
      symbol = listed(function.globals, FREQ_VARIABLE, GetFreeGlobalTemp(type));
      break;
    case EvqIn:
    case EvqConstReadOnly:
    case EvqOut:
    case EvqInOut:
      if (isSampler(type.dimension)) {
        // The mask tells a parameter's number from that of a sampler uniform, since both count
        // from 0 in each function.
        symbol = make(FREQ_UNIFORM, SAMPLER_ARG_MASK | reserve(function.samplerParameterCount, registers, 128));
      } else {
        symbol = make(FREQ_VARIABLE, GetFreeTemp(type));
        // Such a structure needs registers for its values and, counted separately, numbers for its
        // samplers.
        if (type.samplers())
          symbol->samplerPlace = {
              symbol, 0, static_cast<std::int32_t>(reserve(function.samplerParameterCount, type.samplers(), 128))};
        bindParameter(*symbol, qualifier);
      }
      break;
    case EvqUniform:
      if (isSampler(type.dimension)) {
        symbol = listed(function.samplers, FREQ_UNIFORM, reserve(function.samplerCount, registers, 128));
      } else {
        symbol = listed(function.uniforms, FREQ_UNIFORM,
                        UNIFORM_MASK | reserve(function.uniformRegisters, registers, UNIFORM_MASK));
        // reserve may just have given up on a structure that is too large; its members are not
        // listed then.
        if (type.structure && !stopped) buildUniformInfo(symbol->uniformInfo, *type.structure, texts);
        if (type.samplers()) symbol->samplerPlace = {symbol};
      }
      break;
    case EvqVaryingIn:
    case EvqVaryingOut: {
      // Attributes arrive with the same qualifier as the inputs of a fragment shader, so the
      // language decides.
      if (qualifier == EvqVaryingIn && language == SH_VERTEX) {
        symbol =
            listed(function.attributes, FREQ_ATTRIBUTE, reserve(function.attributeRegisters, registers, registerLimit));
        break;
      }
      // Negative for the shader's own varyings, which get the next free registers. Built-in ones
      // have a fixed row, and row 0 is the texture coordinates.
      const int row = builtInVarying(node->getName().c_str());
      if (row < 0)
        symbol = listed(function.varyings, FREQ_VARYING, reserve(function.varyingRegisters, registers, registerLimit));
      else
        symbol =
            listed(function.varyings, row ? FREQ_BUILT_IN_VARYING : FREQ_TEXCOORDS, static_cast<std::uint32_t>(row));
      // The list keeps the varying itself, while the map below gets the temporary, so later uses
      // in this function read and write the copy.
      if (qualifier == EvqVaryingOut) symbol = bindOutput(symbol);
      break;
    }
    case EvqPosition:
      symbol = bindOutput(make(FREQ_POSITION, 0));
      break;
    case EvqPointSize:
      symbol = bindOutput(make(FREQ_POINT_SIZE, 0));
      break;
    case EvqClipVertex:
      symbol = bindOutput(make(FREQ_CLIP_VERTEX, 0));
      break;
    case EvqFragColor:
      symbol = bindOutput(make(FREQ_FRAGMENT_COLOR, 0));
      break;
    case EvqFragDepth:
      symbol = bindOutput(make(FREQ_FRAGMENT_DEPTH, 0));
      break;
    case EvqFace:
      symbol = listed(function.globals, FREQ_TEMPORARY, GetFreeGlobalTemp(type));
      break;
    case EvqFragCoord:
      symbol = make(FREQ_FRAGMENT_POSITION, 0);
      function.usesFragCoord = true;
      break;
    default:
      internalError("unexpected qualifier");
      // Returns before the symbol is entered in the map, but still leaves a value for the caller.
      return push(nodeTemp(node));
  }
  function.symbolMap[id] = symbol;
  push(operandOn(symbol));
}

// The tree can contain a symbol of the same name as well; the linker merges them by name.
Operand TZOXCompiler::CreateBuiltInSymbol(const char* name, SymbolDimension dimension, const TType& type) {
  ZOXFunction& function = *currentFunction;
  // A reference to the map entry, so the assignments below also store the symbol for the next
  // request.
  Symbol*& symbol = function.symbolMap[GetStoredBuiltInSymbolId(name)];
  if (symbol) return operandOn(symbol);
  // The registers follow from the requested dimension; `type` decides between uniform and
  // attribute and supplies arbType.
  const SymbolType shape = {dimension};
  const std::int32_t registers = shape.GetRegisterUsed();
  if (type.getQualifier().storage == EvqUniform)
    symbol = function.uniforms.emplace_back(newSymbol(
        FREQ_UNIFORM, shape, UNIFORM_MASK | reserve(function.uniformRegisters, registers, UNIFORM_MASK), name));
  else
    symbol = function.attributes.emplace_back(
        newSymbol(FREQ_ATTRIBUTE, shape, reserve(function.attributeRegisters, registers, registerLimit), name));
  symbol->arbType = GetARBTypeFromTType(type);
  return operandOn(symbol);
}

}  // namespace glsl
