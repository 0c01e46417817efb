// From the front end's tree to instructions. Every Traverse... generates one kind of node and returns the node's value;
// statements return none. A value may still name a variable: whoever generates more code before using it keeps it with
// Preserve, whoever reads it goes through ReadOperand.
#pragma once

#include <initializer_list>
#include <map>
#include <set>
#include <span>
#include <unordered_map>

#include "client/shaders/glsl/front_end.h"
#include "client/shaders/glsl/handles.h"
#include "client/shaders/glsl/operand.h"

namespace glsl {

int indexOf(glslang::TIntermTyped* node);  // of a constant

class CodeGenerator {
 public:
  CodeGenerator(TZOXCompiler& target, const ShCompileOptions& options);
  // The code goes into the compiler handle. False: the handle's log says what the back end cannot do.
  bool generate(TIntermNode* root);

 private:
  // ---- Frame (generator.cpp) ----
  Operand TraverseNode(TIntermNode* node);
  Operand Value(TIntermNode* node) { return ReadOperand(TraverseNode(node)); }
  Operand TraverseSymbolNode(glslang::TIntermSymbol* node);
  Operand placeholder(const glslang::TIntermTyped* node);
  void internalError(const char* message);
  void giveUp(const char* message);  // and generate nothing more
  static bool isLarge(const SymbolType& type) { return type.GetRegisterUsed() > 4; }
  // Counts the registers that symbols take; false after the last one.
  bool reserve(std::int32_t registers);
  Symbol* newSymbol(SymbolFreq freq, const SymbolType& type, std::string name = {});
  Operand GetNewTemp(const SymbolType& type) { return operandOn(newSymbol(FREQ_TEMPORARY, type)); }
  Operand GetNewTemp(SymbolDimension dimension) { return GetNewTemp(SymbolType{dimension}); }
  Operand GetNewTemp(const glslang::TIntermTyped* node) { return GetNewTemp(GetTypeFromNode(node)); }
  Operand CreateBuiltInSymbol(const char* name, SymbolFreq freq, SymbolDimension dimension, int arbType);
  Operand varyingIn(Symbol* symbol);
  Symbol* interfaceSymbol(SymbolFreq freq, const SymbolType& type, const glslang::TIntermSymbol* node);

  // ---- Types (types.cpp) ----
  SymbolType GetTypeFromTType(const glslang::TType& type);
  SymbolType GetTypeFromNode(const glslang::TIntermTyped* node) { return GetTypeFromTType(node->getType()); }
  std::int32_t GetStructRegisterUsed(const glslang::TTypeList& members, int count);
  void buildUniformInfo(const glslang::TTypeList& members, Symbol& symbol);
  void appendRegisters(const glslang::TType& type, std::vector<std::uint8_t>& components);

  // ---- Emission (emission.cpp) ----
  std::vector<Instruction>& code() { return function_->code; }
  void flow(std::uint32_t token) { code().push_back({token}); }
  void AddCallOp(std::uint32_t site) {
    flow(IL_CALL);
    code().back().call = site;
  }
  void AddIfConditionOp(ILRelation relation, const Operand& value);  // against 0.0
  // One instruction for each register of the destination; sources of one register stay.
  Operand AddVectorOp(std::uint32_t token, const Operand& destination, std::initializer_list<Operand> sources);
  // For instructions that read one component: one for each component of the destination.
  Operand AddScalarOp(std::uint32_t token, const Operand& destination, std::initializer_list<Operand> sources);
  Operand AddSelectOp(ILRelation relation, std::uint32_t compareValue, const Operand& destination,
                      const Operand& tested, const Operand& holds, const Operand& fails);
  void move(const Operand& destination, const Operand& source);
  Operand ReadOperand(Operand operand);
  Operand assign(const Operand& destination, const Operand& source);
  struct ComponentTest;
  ComponentTest componentTest(const Operand& vector);
  void AddComponentSelectOp(const Operand& destination, const Operand& source);
  bool retarget(const Operand& destination, const Operand& source);

  struct Mark {
    std::size_t position;
    std::uint32_t effects;
  };
  Mark mark() { return {code().size(), effects_}; }
  // Generates code in front of what was generated since.
  template <class Generate>
  void insertAt(std::size_t position, Generate generate) {
    std::vector<Instruction>& all = code();
    std::vector<Instruction> tail(std::make_move_iterator(all.begin() + static_cast<std::ptrdiff_t>(position)),
                                  std::make_move_iterator(all.end()));
    all.resize(position);
    generate();
    all.insert(all.end(), std::make_move_iterator(tail.begin()), std::make_move_iterator(tail.end()));
  }
  // What the operand was at the mark, whatever has been assigned since.
  Operand Preserve(const Operand& operand, const Mark& at);
  struct Pair {
    Operand left, right;
  };
  Pair values(TIntermNode* left, TIntermNode* right);

  // ---- Constants (constants.cpp) ----
  Operand TraverseConstantNode(const glslang::TConstUnionArray& values, const glslang::TType& type);
  Operand GetConstOperand(float value);

  // ---- Operators (operators.cpp) ----
  Operand TraverseBinaryNode(glslang::TIntermBinary* node);
  Operand arithmetic(glslang::TOperator op, const glslang::TIntermTyped* node, const Operand& left,
                     const Operand& right);
  Operand integerDivision(const Operand& result, const Operand& left, const Operand& right);
  Operand AddCompareOp(bool equal, const glslang::TType& type, const Operand& left, const Operand& right);
  Operand AddMatrixOp(const Operand& result, const Operand& vector, const Operand& matrix);
  Operand AddReverseMatrixOp(const Operand& result, const Operand& matrix, const Operand& vector);
  Operand AddMatrixTimesMatrixOp(const Operand& result, const Operand& left, const Operand& right);
  Operand logical(glslang::TIntermBinary* node);
  Operand TraverseUnaryNode(glslang::TIntermUnary* node);
  Operand AddComponentWiseVectorOp(std::uint32_t token, const Operand& result, const Operand& vector);
  Operand AddNoiseOp(const Operand& result, const Operand& value);
  Operand increment(glslang::TIntermUnary* node, bool valueNeeded);

  // ---- Selecting parts (selection.cpp) ----
  Operand GetSubElement(Operand base, std::int32_t index);
  Operand constantIndex(Operand base, std::int32_t index);
  Operand variableIndex(glslang::TIntermBinary* node);
  Operand member(glslang::TIntermBinary* node);
  static Operand ApplySwizzle(const Operand& base, std::span<const int> selection);
  Operand swizzle(glslang::TIntermBinary* node);

  // ---- Constructors (constructors.cpp) ----
  Operand Construct(glslang::TIntermAggregate* node);
  Operand ConstructMatrix(const SymbolType& type, std::span<Operand> components);
  Operand constructStruct(glslang::TIntermAggregate* node);
  void appendComponents(const Operand& value, std::size_t limit, std::vector<Operand>& components);
  void FoldConstants(std::span<Operand> components);
  Operand gather(const Operand* destination, std::span<Operand> components);

  // ---- Built-in functions (built_ins.cpp) ----
  Operand TraverseAggregateNode(glslang::TIntermAggregate* node);
  std::vector<Operand> arguments(glslang::TIntermAggregate* node);
  Operand builtIn(glslang::TIntermAggregate* node);
  Operand AddAtanOp(const Operand& result, const Operand& value);
  Operand AddAtanOp(const Operand& result, const Operand& y, const Operand& x);
  Operand AddAtanQuadrantSelect(const Operand& result, const Operand& y, const Operand& x, const Operand& steep);
  Operand refract(const Operand& result, const Operand& i, const Operand& n, const Operand& eta);
  Operand ftransform();
  Operand AddSamplerTextureOp(glslang::TIntermAggregate* node);
  Operand AddNewStyleTextureOp(std::uint32_t token, bool projective, const Operand& sampler, const Operand& coordinates,
                               const Operand& level);
  Operand compare(ILRelation relation, const Operand& result, const Operand& left, const Operand& right) {
    return AddVectorOp(ilOpcodeToken(IL_SET, relation), result, {left, right});
  }

  // ---- Statements (statements.cpp) ----
  void statement(TIntermNode* node);
  void sequence(std::span<TIntermNode* const> nodes);
  void AddEarlyReturnIf();
  void AddEarlyReturnEndIf();
  void functionDefinition(glslang::TIntermAggregate* node);
  Operand functionCall(glslang::TIntermAggregate* node);
  bool samplerArgument(TIntermNode* node, CallSite& call);
  Operand TraverseSelectionNode(glslang::TIntermSelection* node);
  void TraverseBranchNode(glslang::TIntermBranch* node);
  void TraverseLoopNode(glslang::TIntermLoop* node, TIntermNode* before);
  void loopEnd(glslang::TIntermLoop* node);
  bool unroll(glslang::TIntermLoop* node, TIntermNode* before);

  TZOXCompiler& target_;
  const ShCompileOptions options_;
  ZOXFunction* function_;
  std::unordered_map<long long, Symbol*> symbolMap_;  // of the current function, by the front end's id
  std::map<const glslang::TTypeList*, SymbolType> structures_;
  std::deque<Operand> indices_;
  std::int32_t registers_ = 0;
  std::uint32_t effects_ = 0;  // variables written so far
  std::size_t finished_ = 0;   // instructions of the functions before the current one
  int depth_ = 0;
  bool succeeded_ = true, stopped_ = false;

  // A return that is not the function's last act sets the flag; what would follow is then left out.
  Symbol* returnFlag_ = nullptr;
  std::uint32_t returns_ = 0;
  glslang::TIntermLoop* currentLoop_ = nullptr;

  struct Unrolled {
    long long id;
    std::int32_t value;
  };
  std::vector<Unrolled> unrolled_;                   // counters that are constants at the moment
  std::set<const glslang::TIntermLoop*> keptLoops_;  // those that were tried and became too long
};

}  // namespace glsl
