// Decodes a fragment program for the translator, in two passes: the first one validates it and collects its
// declarations and needs, the second one is for translation.
#pragma once

#include "client/context/shaders/compiled.h"

struct TextureObject;

// Clears all fields except those that the caller sets (see compiled.h).
void __TavikFSInitScanState(FSScanState& scan);

// Decodes the next header token or instruction into `scan`. The result is also in `scan.error`. Not to be called after
// an instruction with opcode IL_END.
FSResult __TavikFSScanInstruction(FSScanState& scan, bool firstPass);

// Allocates `count` consecutive constant slots and returns the first one; -1: none left, `scan.error` is FS_CONSTANTS.
int __TavikFSAllocConstantSlots(FSScanState& scan, unsigned count);

// ---- The current instruction ---------------------------------------------------------------------------------------

bool fsIsTexture(std::uint32_t opcode);  // KILL, TEX, TEXLOD
// Index of the source that is a matrix, in four consecutive registers; -1: none.
int fsMatrixSource(std::uint32_t opcode);
bool __TavikFSIsShadowCompare(const FSScanState& scan);
// Can the texture unit write the result directly to the destination?
bool __TavikFSCanWriteDirect(const FSScanState& scan);
// The texture coordinate. Unless `exact`, components that the texture does not use lose their swizzle and sign.
FSSource fsCoordinate(const FSScanState& scan, bool exact);
bool fsIsProjected(const FSScanState& scan);  // does the texture unit divide by w?
// Can the texture unit read the coordinate directly from its register?
bool fsCoordinateIsDirect(const FSScanState& scan, bool exact);
// Does the expansion of the instruction swizzle its sources once more?
bool fsSwizzlesSources(std::uint32_t opcode);
// Can an ALU pair read these channels of the source directly? If so, the source's other channels get a swizzle that the
// chip supports. `isSwizzled`: the expansion swizzles the source once more, which is not supported for w, z, y.
bool fsMakeReadable(FSSource& source, std::uint8_t channels, bool isSwizzled = false);

// The texture bound to the unit; null for internal shaders, which have their own.
const TextureObject* fsBoundTexture(const FSScanState& scan, unsigned sampler);
