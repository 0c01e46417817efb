// Code generator: translates the front end's syntax tree to IL instructions.
//
// Operands are kept on operandStack. Each Traverse... routine generates code for one kind of node and pushes the node's
// value; statements push nothing. An Add...Op pops its destination, then its sources in order, and pushes the
// destination as the result. An operand can refer to a variable, so code that changes variables first copies such
// operands to temporaries (KeepValues).
#pragma once

#include <functional>
#include <initializer_list>
#include <map>
#include <optional>

#include "client/shaders/glsl/front_end.h"
#include "client/shaders/glsl/handles.h"

namespace glsl {

class TZOXCompiler : public TCompiler {
 public:
  using TCompiler::TCompiler;
  bool compile(TIntermNode* root) override;

 protected:
  // 1 - value. Fragment programs do that with a source modifier, vertex programs need an instruction.
  virtual void AddLogicalNot(glslang::TIntermUnary* node) = 0;

  // ---- Nodes, registers and names (compiler.cpp) ----
  void TraverseNode(TIntermNode* node);
  void TraverseValue(TIntermNode* node);      // also selects the component of a run-time index
  void TraverseStatement(TIntermNode* node);  // also discards its value
  void TraverseSymbolNode(glslang::TIntermSymbol* node);
  void bindParameter(Symbol& symbol, glslang::TStorageQualifier qualifier);
  Symbol* bindOutput(Symbol* output);
  void narrow(const glslang::TIntermTyped* node);
  void internalError(const char* message);
  void giveUp(const char* message);  // stops code generation
  // Allocates consecutive registers of one kind. Calls giveUp if they exceed `limit`.
  std::uint32_t reserve(std::int32_t& counter, std::int32_t registers, std::int32_t limit);
  Symbol* newSymbol(SymbolFreq freq, const SymbolType& type, std::uint32_t ilId, std::string name = {});
  Symbol* GetNewTemp(const SymbolType& type) { return newSymbol(FREQ_TEMPORARY, type, GetFreeTemp(type)); }
  Symbol* GetNewTemp(SymbolDimension dimension) { return GetNewTemp(SymbolType{dimension}); }
  Symbol* GetArgTemp(const SymbolType& type);
  std::uint32_t GetFreeTemp(const SymbolType& type);
  std::uint32_t GetFreeGlobalTemp(const SymbolType& type);
  Operand another(const Operand& temporary) { return operandOn(GetNewTemp(temporary.symbol->GetType())); }
  Operand nodeTemp(const glslang::TIntermTyped* node);  // a temporary for its value
  Operand CreateBuiltInSymbol(const char* name, SymbolDimension dimension, const glslang::TType& type);
  std::int32_t GetRegNumber(const Symbol* symbol) const { return symbol->GetRegId(); }

  // ---- Types (types.cpp) ----
  SymbolType GetTypeFromTType(const glslang::TType& type);
  SymbolType GetTypeFromNode(const glslang::TIntermTyped* node) { return GetTypeFromTType(node->getType()); }

  // ---- Operand stack and instructions (instructions.cpp) ----
  // Comments of routines list the operands that they take from the stack, the top one last.
  void push(const Operand& operand) { operandStack.push_back(operand); }
  Operand& top() { return operandStack.back(); }
  Operand pop();
  void StackSwap();
  void StackReverse(std::size_t count);
  void KeepValues(std::size_t consumed = 0);  // copies variables on the stack, except the top `consumed` operands
  Operand kept(const Operand& operand);
  Operand ReadOperand(const Operand& operand);
  void appendOpCode(std::uint32_t op, const Operand& dst, std::span<const Operand> srcs);
  void flow(std::uint32_t token) { currentFunction->code.push_back(token); }
  template <class Write>
  void writeFromStack(int count, const Write& write);
  void AddVectorOp(std::uint32_t op, int count);  // `count`: operands, including the destination
  void AddScalarOp(std::uint32_t op, int count);  // for scalar instructions; emits one for each written component
  void AddComponentWiseVectorOp(std::uint32_t op);
  void AddSelectOp(ILRelation relation, std::uint32_t compareValue);
  void AddCompareOp(ILRelation relation, bool reduce, std::uint32_t combine);
  void AddMatrixOp();
  void AddReverseMatrixOp();
  void AddMatrixTimesMatrixOp();
  void AddComponentSelectOp();
  void AddIfConditionOp(ILRelation relation, Swiz value);
  void AddCallOp(std::size_t site);
  // As above, with operands that are not on the stack.
  Operand vectorOp(std::uint32_t op, const Operand& destination, std::initializer_list<Operand> sources);
  Operand scalarOp(std::uint32_t op, const Operand& destination, std::initializer_list<Operand> sources);
  Operand selectOp(ILRelation relation, std::uint32_t compareValue, const Operand& result, const Operand& tested,
                   const Operand& holds, const Operand& fails);

  // ---- Constants (literals.cpp) ----
  void TraverseConstantNode(glslang::TIntermConstantUnion* node);
  void addConstant(const glslang::TConstUnionArray& values, const SymbolType& type);
  Operand GetConstOperand(int index);
  void initialize(Symbol& global, const glslang::TIntermTyped* value);
  Symbol* AddFloatConstantDef(const float (&values)[4]);
  void defineConstant(std::uint32_t number, const Words& values);

  // ---- Operators (binary_operators.cpp, unary_operators.cpp) ----
  void TraverseBinaryNode(glslang::TIntermBinary* node);
  void addOperator(glslang::TIntermBinary* node);
  void combineValues(glslang::TIntermBinary* node);
  void assignOperator(glslang::TIntermBinary* node);
  void divideIntegers(const glslang::TIntermTyped* node);
  void addLogical(glslang::TIntermBinary* node);
  void TraverseUnaryNode(glslang::TIntermUnary* node);
  void addIncrement(glslang::TIntermUnary* node);

  // ---- Parts of values (value_parts.cpp) ----
  Operand GetSubElement(const Operand& base, int index);
  Operand member(const Operand& structure, std::size_t index);
  Operand part(const Operand& whole, int index);  // element, column or member
  void indexDirect(int index);
  void indexIndirect(glslang::TIntermBinary* node);
  void swizzle(glslang::TIntermBinary* node);

  // ---- Samplers (samplers.cpp) ----
  std::uint32_t samplerAt(const Symbol& symbol, std::int32_t registers);  // sampler id within the function
  Operand indexSamplers(const Operand& base, const Operand& index, std::int32_t step, std::int32_t count);
  void forEachPlace(const Operand& samplers, const std::function<void(std::int32_t registers)>& use);
  void callWith(const CallEntry& call, std::span<const Operand> samplers, std::vector<std::uint32_t>& passed);
  void moveValue(const Operand& to, const Operand& from);

  // ---- Constructors (constructors.cpp) ----
  static void FoldConstants(glslang::TIntermSequence& arguments);
  std::size_t traverseArguments(glslang::TIntermSequence& arguments);
  void Construct(SymbolDimension dimension, glslang::TIntermSequence& arguments);
  void ConstructMatrix(SymbolDimension dimension, glslang::TIntermSequence& arguments);
  void AddArbitraryMovToMatrix(int size, const Operand& matrix, int start, int count);
  void constructParts(glslang::TIntermAggregate* node);

  // ---- Aggregates (aggregates.cpp, built_ins.cpp, textures.cpp) ----
  void TraverseAggregateNode(glslang::TIntermAggregate* node);
  void traverseSequence(const glslang::TIntermSequence& nodes);
  void defineFunction(glslang::TIntermAggregate* node);
  void traverseParameters(const glslang::TIntermSequence& parameters);
  void callFunction(glslang::TIntermAggregate* node);
  void addBuiltIn(glslang::TIntermAggregate* node);
  void addMod(const Operand& result);
  void addSmoothStep(const Operand& result);
  void addRefract(const Operand& result);
  void addAtan2(const Operand& result);
  void addFtransform();
  void AddAtanOp();
  void AddAtanQuadrantSelect(const Operand& x, const Operand& y, const Operand& steep);
  void AddSamplerTextureOp(glslang::TIntermAggregate* node, bool hasThirdArgument, bool projective, bool shadow);
  void AddNewStyleTextureOp(std::uint32_t op, bool projective);
  void AddNoiseOp(glslang::TIntermUnary* node);

  // ---- Control flow (flow.cpp) ----
  void TraverseSelectionNode(glslang::TIntermSelection* node);
  void TraverseBranchNode(glslang::TIntermBranch* node);
  void TraverseLoopNode(glslang::TIntermLoop* node);
  bool unroll(glslang::TIntermLoop* node, TIntermNode* before);
  void endDoWhile(glslang::TIntermLoop* node);
  bool AddEarlyReturnIf();
  void AddEarlyReturnEndIf() { flow(IL_ENDIF); }
  void addReturnFlagTest(ILRelation relation);

  ZOXFunction* currentFunction = &globalScope;
  std::vector<Operand> operandStack;
  std::optional<std::pmr::deque<Symbol>> symbols;  // of all functions
  std::deque<StructMembers> structures;
  std::deque<std::vector<std::int32_t>> samplerPlaces;  // register offsets that run-time sampler indices can select
  std::map<const glslang::TTypeList*, SymbolType> structureTypes;
  Texts texts;                   // names of the members of uniform structures
  std::size_t finishedCode = 0;  // tokens of all previous functions
  int depth = 0;
  bool compileSucceeded = true, stopped = false;
  bool parameterPass = false;  // while `out` parameters are copied to the argument registers

  glslang::TIntermLoop* currentLoop = nullptr;
  TIntermNode* loopInitializer = nullptr;  // the statement before the next loop
  struct UnrolledLoop {
    long long counter;  // the front end's id
    int index;          // its value in this iteration
  };
  std::vector<UnrolledLoop> unrolledLoops;
};

class TZOXVertexCompiler : public TZOXCompiler {
 public:
  TZOXVertexCompiler() : TZOXCompiler(SH_VERTEX) {}

 protected:
  void AddLogicalNot(glslang::TIntermUnary* node) override;
};

class TZOXFragmentCompiler : public TZOXCompiler {
 public:
  TZOXFragmentCompiler() : TZOXCompiler(SH_FRAGMENT) {}

 protected:
  void AddLogicalNot(glslang::TIntermUnary* node) override;
};

}  // namespace glsl
