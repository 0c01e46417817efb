// The steps of a translation, in the order in which they run. Each returns FS_OK or why the program cannot be had.
#pragma once

#include "client/context/shaders/compiled.h"
#include "client/shaders/fragment/compile/operation.h"

// Where the translator keeps things before registers get their final numbers.
enum FSRegister : std::uint16_t {
  FS_REG_COLOUR = 0,
  FS_REG_SECONDARY = 1,
  FS_REG_SETS = 2,  // eight texture sets
  FS_REG_COLOUR_OUT = 10,
  FS_REG_DEPTH_OUT = 14,
  FS_REG_TEMP = 15,  // the program's own, then the translator's
};

struct KnownConstants;

struct FSTranslation {
  FSScanState& scan;
  FSTranslateState& work;

  FSResult emit(const FSOperation& operation) const { return __TavikFSEmitOperation(work, scan, operation); }
  // One operation on whole registers, written to the channels of `mask`.
  FSResult emit(std::uint32_t opcode, std::uint16_t to, std::uint8_t mask, std::initializer_list<FSOperand> sources,
                bool clamp = false) const;
  FSResult move(std::uint16_t to, std::uint8_t mask, const FSOperand& from) const {
    return emit(IL_MOV, to, mask, {from});
  }
  // A move that may take its components in any order, each with its own sign. `to` may be the register it reads when
  // every component stays in its place.
  FSResult load(std::uint16_t to, std::uint8_t mask, const FSOperand& from, std::uint8_t scale = 0) const;
};

// ---- Operands ------------------------------------------------------------------------------------------------------

std::uint16_t __TavikFSSourceRegister(const FSScanState& scan, unsigned source, unsigned row = 0);
std::uint16_t __TavikFSDestRegister(const FSScanState& scan);
// Computes a source with all its modifiers into a register.
FSResult __TavikFSExpandSourceModifiers(const FSTranslation& t, const FSSource& source, std::uint16_t from,
                                        std::uint16_t to);

// ---- Steps ---------------------------------------------------------------------------------------------------------

// The stipple's sample goes first, then the window position gets its values.
FSResult __TavikFSEmitStippleSample(const FSTranslation& t);
FSResult __TavikFSEmitPositionSetup(const FSTranslation& t);
// The instruction that stands decoded in the scan state.
FSResult __TavikFSDispatchInstruction(const FSTranslation& t);
FSResult fsTranslateTexture(const FSTranslation& t);
// `instruction` need not say its kind.
FSResult __TavikFSAppendTextureInstruction(FSTranslateState& work, const NeutralTexture& instruction);
// Channels that the destination forces to 0 or 1.
FSResult __TavikFSWriteConstantComponents(const FSTranslation& t, std::uint16_t destination);
// Fog, stipple, copies to other targets; then marks which pairs write outputs.
FSResult __TavikFSFinishProgram(const FSTranslation& t);

// Routes texture sets (a bit for each) and colours into their registers, in the first slots of the program. Returns the
// slot behind them; their number does not depend on what is routed.
std::uint32_t __TavikFPCompileProgramInputNeutral(FSTranslateState& work, std::uint8_t sets, bool secondaryColour);

// Constants that the program itself defines and those that its instructions need go into the shader's store; `known`
// tells the optimiser about the former.
void __TavikFSLoadLiteralConstants(const FSTranslation& t, KnownConstants& known, bool floatFormat);
