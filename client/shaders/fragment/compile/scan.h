// Reads a fragment program for the translator: once to check it and to learn what it declares and needs, once more to
// translate it.
#pragma once

#include "client/context/shaders/compiled.h"

struct TextureObject;

// Clears everything but what the caller has set (compiled.h says which fields).
void __TavikFSInitScanState(FSScanState& scan);

// Takes one header token or one instruction, which then stands decoded in `scan`. The error stays in `scan` too. After
// an instruction with opcode IL_END there is no next one.
FSResult __TavikFSScanInstruction(FSScanState& scan, bool firstPass);

// `count` neighbouring constant slots that nothing uses, or -1 and the error FS_CONSTANTS.
int __TavikFSAllocConstantSlots(FSScanState& scan, unsigned count);

// ---- About the instruction at hand ---------------------------------------------------------------------------------

bool fsIsTexture(std::uint32_t opcode);  // KILL, TEX, TEXLOD
// The source whose three following registers belong to it; -1: none.
int fsMatrixSource(std::uint32_t opcode);
bool __TavikFSIsShadowCompare(const FSScanState& scan);
// The texture unit can write the result where it belongs.
bool __TavikFSCanWriteDirect(const FSScanState& scan);
// The coordinate; unless `exact`, components that the texture has no use for are as they come.
FSSource fsCoordinate(const FSScanState& scan, bool exact);
bool fsIsProjected(const FSScanState& scan);  // the texture unit divides by w
// The texture unit can read the coordinate where it is.
bool fsCoordinateIsDirect(const FSScanState& scan, bool exact);
// It reads x, y and z of its sources in other orders as well.
bool fsTurnsSources(std::uint32_t opcode);
// An ALU pair can read the source as it stands, as far as `channels` are concerned; `source` may change in others.
// Turned once more, an order with w among x, y and z is none that the chip knows.
bool fsMakeReadable(FSSource& source, std::uint8_t channels, bool isTurned = false);

// The texture that a unit samples now; null for programs that have their own.
const TextureObject* fsBoundTexture(const FSScanState& scan, unsigned sampler);
