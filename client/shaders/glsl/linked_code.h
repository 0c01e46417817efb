// A stage while its program is put together: all functions in one list, with the program's registers. The passes run in
// the order in which they stand here.
#pragma once

#include "client/shaders/glsl/linker.h"

namespace glsl {

struct LinkedOperand {
  ILRegisterType type = IL_REG_TEMP;
  std::int32_t number = -1;  // -1: no register; only 0.0 and 1.0 are read
  std::uint32_t modifier = 0;
  std::int32_t address = -1;  // the component of the address register that is added to the number
  std::int32_t value = -1;    // of a temporary, once they are numbered: what it holds here

  bool isTemporary() const { return type == IL_REG_TEMP && number >= 0; }
};

struct LinkedInstruction {
  std::uint32_t token = 0;
  LinkedOperand destination;
  LinkedOperand sources[3];
  bool asksTruth = false;  // of a block: what it compares with 0.0 is 0.0 or 1.0

  std::uint32_t opcode() const { return ilOpcodeOf(token); }
  const ILFormParts& parts() const { return ilFormParts[static_cast<unsigned>(ilForm(opcode()))]; }
  std::span<LinkedOperand> read() { return {sources, parts().sources}; }
  std::span<const LinkedOperand> read() const { return {sources, parts().sources}; }
  // Flow begins, ends or leaves here.
  bool isFlow() const { return !parts().destinations && opcode() != IL_KILL; }
};

// The components, x in bit 0, that a source reads and that a destination changes.
std::uint32_t componentsRead(std::uint32_t modifier);
std::uint32_t componentsWritten(std::uint32_t modifier);
// The same source, when the one component that it reads stands in another.
std::uint32_t readingComponent(std::uint32_t modifier, std::int32_t component);

// The same block for when its test fails.
constexpr std::uint32_t invertedTest(std::uint32_t token) {
  constexpr std::uint32_t inverse[] = {IL_EQ, IL_NE, IL_LT, IL_LE, IL_GT, IL_GE};
  return ilOpcodeToken(IL_IFC, inverse[ilControlOf(token) & 7]);
}

struct ConstDecl {
  Words values;
  bool used[4] = {};
};

// Registers that are reached by a run-time address, and therefore must stay in a row.
struct Row {
  std::int32_t first, count;
};

struct StageCode {
  std::vector<LinkedInstruction> code;
  std::int32_t temporaries = 0;
  std::vector<std::int32_t> rowOf;  // by temporary: its entry in `rows`, or -1
  std::vector<Row> rows;
  std::int32_t firstConstant = 0;    // behind the uniforms
  std::vector<ConstDecl> constants;  // by register
  std::int32_t killRegister = -1;    // below 0.0: the fragment is discarded
  bool unrolls = false;              // loops may become straight code

  bool isPlain(const LinkedOperand& o) const {
    return o.isTemporary() && o.address < 0 && rowOf[static_cast<std::size_t>(o.number)] < 0;
  }
  bool isLiteral(const LinkedOperand& o) const { return o.type == IL_REG_CONST && o.number >= firstConstant; }
  LinkedOperand newTemporary(std::uint32_t modifier) {
    rowOf.push_back(-1);
    return {IL_REG_TEMP, temporaries++, modifier};
  }
  std::int32_t newRow(std::int32_t count);             // its first register
  void append(const Tokens& tokens);                   // whose registers are the program's
  void findRows();                                     // that are still addressed
  void selectConstants(LinkedOperand& literal) const;  // 0.0 and 1.0 need no register
  bool hasLoops() const;
};

// Every called function in its caller's place. False: the program is too long.
bool patchCode(const LinkedStage& stage, StageCode& result);
// Computes what is known before the program runs, and with it conditions, indices and loops. False: a loop may go on
// for ever, or becomes too much code; nothing has changed.
bool evaluate(StageCode& stage);
// Varyings do not lie in a row. Those whose index is still unknown are copied into temporaries that do.
void copyAddressedVaryings(StageCode& stage, const SymbolMap& varyings);
// For the chip's fragment stage, which has no addresses: all elements of small arrays that an index can mean are read
// or written. Only without loops.
void selectElements(StageCode& stage, const SymbolMap& uniforms);
// Finds which elements of uniform arrays the code still reads. For a computed index the compiler has marked all of them
// as used.
void findUsedElements(const StageCode& stage, SymbolMap& uniforms);
// Gives the varyings that the fragment stage reads their registers, the same in both stages.
void placeVaryings(LinkedStage& vertex, StageCode& vertexCode, LinkedStage& fragment, StageCode& fragmentCode);
// Gives uniforms the places that their used elements leave.
void moveUniforms(StageCode& stage, SymbolMap& uniforms);
// Drops what writes registers that are not read, and blocks with nothing in them. Only without loops.
void dropUnneeded(StageCode& stage);
// The chip has no branches, so conditional blocks become selections between old and new values. Only without loops.
void flatten(StageCode& stage, ShLanguage language);
// Drops moves that are not needed.
void shorten(StageCode& stage);
// Keeps each literal value once, four to a register. Returns how many went.
std::size_t CollapseInlineConstants(StageCode& stage);
// The same for the chip's fragment stage, which knows few orders of components.
void placeFragmentLiterals(StageCode& stage);
// Gives temporaries that are not needed at the same time the same registers.
void numberTemporaries(StageCode& stage);

}  // namespace glsl
