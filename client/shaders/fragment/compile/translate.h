// Steps of the translation from IL to neutral instructions, in the order in which they run. Each returns FS_OK, or why
// the program is refused.
#pragma once

#include "client/context/shaders/compiled.h"
#include "client/shaders/fragment/compile/operation.h"

// Register numbers before register allocation.
enum FSRegister : std::uint16_t {
  FS_REG_COLOUR = 0,
  FS_REG_SECONDARY = 1,
  FS_REG_SETS = 2,  // eight texture sets
  FS_REG_COLOUR_OUT = 10,
  FS_REG_DEPTH_OUT = 14,
  FS_REG_TEMP = 15,  // the program's temporaries, then the translator's
};

struct KnownConstants;

struct FSTranslation {
  FSScanState& scan;
  FSTranslateState& work;

  FSResult emit(const FSOperation& operation) const { return __TavikFSEmitOperation(work, scan, operation); }
  // Emits one operation that writes the channels of `mask`.
  FSResult emit(std::uint32_t opcode, std::uint16_t to, std::uint8_t mask, std::initializer_list<FSOperand> sources,
                bool clamp = false) const;
  FSResult move(std::uint16_t to, std::uint8_t mask, const FSOperand& from) const {
    return emit(IL_MOV, to, mask, {from});
  }
  // Moves a register with any swizzle and any signs, in as many operations as that takes. `to` may be the source
  // register only if the swizzle is the identity.
  FSResult load(std::uint16_t to, std::uint8_t mask, const FSOperand& from, std::uint8_t scale = 0) const;
};

// ---- Operands ------------------------------------------------------------------------------------------------------

std::uint16_t __TavikFSSourceRegister(const FSScanState& scan, unsigned source, unsigned row = 0);
std::uint16_t __TavikFSDestRegister(const FSScanState& scan);
// Writes a source with all its modifiers applied to register `to`.
FSResult __TavikFSExpandSourceModifiers(const FSTranslation& t, const FSSource& source, std::uint16_t from,
                                        std::uint16_t to);

// ---- Steps ---------------------------------------------------------------------------------------------------------

// Emitted before the program's own instructions: texture lookup for the stipple, then the window position.
FSResult __TavikFSEmitStippleSample(const FSTranslation& t);
FSResult __TavikFSEmitPositionSetup(const FSTranslation& t);
// Translates the instruction that is decoded in the scan state.
FSResult __TavikFSDispatchInstruction(const FSTranslation& t);
FSResult fsTranslateTexture(const FSTranslation& t);
// The slot's `kind` is set, whatever `instruction` contains.
FSResult __TavikFSAppendTextureInstruction(FSTranslateState& work, const NeutralTexture& instruction);
// Writes the channels that the write mask forces to 0 or 1.
FSResult __TavikFSWriteConstantComponents(const FSTranslation& t, std::uint16_t destination);
// Appends fog, stipple and copies to other colour outputs, then marks the pairs that write outputs.
FSResult __TavikFSFinishProgram(const FSTranslation& t);

// Writes the input assignments, which route texture sets (a bit mask) and colours into registers, to the first slots of
// the program. Returns the next slot, which does not depend on what is routed.
std::uint32_t __TavikFPCompileProgramInputNeutral(FSTranslateState& work, std::uint8_t sets, bool secondaryColour);

// Writes constants that the program defines, and those that instruction expansions need, to the shader's constant
// slots, and adds them to `known` for the optimiser.
void __TavikFSLoadLiteralConstants(const FSTranslation& t, KnownConstants& known, bool floatFormat);
