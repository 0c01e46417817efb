// A stage's code during linking: the instructions of all functions in one list, with the program's register numbers,
// and the passes that work on it, roughly in the order in which they run.
#pragma once

#include "client/shaders/glsl/linker.h"

namespace glsl {

struct LinkedOperand {
  ILRegisterType type = IL_REG_TEMP;
  std::int32_t number = -1;  // -1: no register; only 0.0 and 1.0 are read
  std::uint32_t modifier = 0;
  std::int32_t address = -1;  // component of the address register that is added to `number`; -1: none
  std::int32_t value = -1;    // used by allocateTemporaries: index of the value that the register holds here

  bool isTemporary() const { return type == IL_REG_TEMP && number >= 0; }
};

struct LinkedInstruction {
  std::uint32_t token = 0;
  LinkedOperand destination;
  LinkedOperand sources[3];
  bool testsBoolean = false;  // IL_IFC: compares a boolean, 0.0 or 1.0, with 0.0

  std::uint32_t opcode() const { return ilOpcodeOf(token); }
  const ILFormParts& parts() const { return ilFormParts[static_cast<unsigned>(ilForm(opcode()))]; }
  std::span<LinkedOperand> read() { return {sources, parts().sources}; }
  std::span<const LinkedOperand> read() const { return {sources, parts().sources}; }
  // Does it start, end or leave a block or a loop?
  bool isFlow() const { return !parts().destinations && opcode() != IL_KILL; }
};

// Masks (bit 0: x) of the components that a source reads or a destination writes, from its modifier.
std::uint32_t componentsRead(std::uint32_t modifier);
std::uint32_t componentsWritten(std::uint32_t modifier);
// Returns the modifier of a source for reading another component, if it reads only one.
std::uint32_t readingComponent(std::uint32_t modifier, std::int32_t component);

// The same IL_IFC with the inverse relation.
constexpr std::uint32_t invertedTest(std::uint32_t token) {
  constexpr std::uint32_t inverse[] = {IL_EQ, IL_NE, IL_LT, IL_LE, IL_GT, IL_GE};
  return ilOpcodeToken(IL_IFC, inverse[ilControlOf(token) & 7]);
}

struct ConstDecl {
  Words values;
  bool used[4] = {};
};

// Temporaries that are accessed with run-time indices, and therefore must stay consecutive.
struct Row {
  std::int32_t first, count;
};

struct StageCode {
  std::vector<LinkedInstruction> code;
  std::int32_t temporaries = 0;
  std::vector<std::int32_t> rowOf;  // by temporary: index in `rows`; -1: none
  std::vector<Row> rows;
  std::int32_t firstConstant = 0;    // register of the first literal, after the uniforms
  std::vector<ConstDecl> constants;  // literals, by register from firstConstant on
  std::int32_t killRegister = -1;    // discards the fragment if it is below 0.0; -1: none
  bool unrolls = false;              // loops may be unrolled

  bool isPlain(const LinkedOperand& o) const {
    return o.isTemporary() && o.address < 0 && rowOf[static_cast<std::size_t>(o.number)] < 0;
  }
  bool isLiteral(const LinkedOperand& o) const { return o.type == IL_REG_CONST && o.number >= firstConstant; }
  LinkedOperand newTemporary(std::uint32_t modifier) {
    rowOf.push_back(-1);
    return {IL_REG_TEMP, temporaries++, modifier};
  }
  std::int32_t newRow(std::int32_t count);             // returns its first register
  void append(const Tokens& tokens);                   // with the program's register numbers
  void findRows();                                     // keeps only rows that are still accessed with run-time indices
  void selectConstants(LinkedOperand& literal) const;  // replaces 0.0 and 1.0, which need no register
  bool hasLoops() const;
};

// Inlines all calls. False: the program is too long.
bool patchCode(const LinkedStage& stage, StageCode& result);
// Partial evaluation: folds constants and conditions, resolves indices and unrolls loops. False: a loop does not end or
// the code becomes too long; nothing has changed.
bool evaluate(StageCode& stage);
// Varyings are not consecutive registers, so those with run-time indices are copied to temporaries that are.
void copyAddressedVaryings(StageCode& stage, const SymbolMap& varyings);
// For the chip's fragment stage, which has no address register: replaces run-time indices of small arrays by code that
// reads or writes all possible elements. Does nothing if there are loops.
void selectElements(StageCode& stage, const SymbolMap& uniforms);
// Finds the elements of uniform arrays that the code still reads. The compiler marks all elements as used if an index
// is computed.
void findUsedElements(const StageCode& stage, SymbolMap& uniforms);
// Assigns registers to the varyings that the fragment stage reads, the same in both stages.
void placeVaryings(LinkedStage& vertex, StageCode& vertexCode, LinkedStage& fragment, StageCode& fragmentCode);
// Moves uniforms to their final registers, without unused elements at the end of arrays.
void moveUniforms(StageCode& stage, SymbolMap& uniforms);
// Eliminates dead code and empty blocks. Must not be called if there are loops.
void eliminateDeadCode(StageCode& stage);
// Replaces conditional blocks by selections between old and new values, because the chip has no branches. Does nothing
// if there are loops.
void flatten(StageCode& stage, ShLanguage language);
// Eliminates redundant moves.
void shorten(StageCode& stage);
// Merges equal literals and packs single values four to a register. Returns the number of registers saved.
std::size_t CollapseInlineConstants(StageCode& stage);
// Places literals for the chip's fragment stage, which supports few swizzles.
void placeFragmentLiterals(StageCode& stage);
// Register allocation: temporaries that are not live at the same time share registers.
void allocateTemporaries(StageCode& stage);

}  // namespace glsl
