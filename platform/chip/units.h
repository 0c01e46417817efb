// The chip's units: each enters its registers and opcodes, and makes its own state.
#pragma once

#include <memory>
#include <span>

#include "platform/chip/chip.h"

namespace chip {

struct DrawState;

void addCommandUnit(Decoder& decoder);
void addWindows(Decoder& decoder);
void addBlitUnit(Decoder& decoder);
void addVertexUnit(Decoder& decoder);
void addPixelUnit(Decoder& decoder);

std::shared_ptr<CommandState> makeCommandState();
std::shared_ptr<WindowState> makeWindowState();
std::shared_ptr<BlitState> makeBlitState();
std::shared_ptr<VertexState> makeVertexState();
std::shared_ptr<PixelState> makePixelState(Chip& chip);  // and sets the registers' start values

// The vertex unit: called before a packet writes the registers from `first` to `last`, both included, for they must not
// change vertices that an open primitive already took; and at the end of each buffer that the ring started.
void beforeRegisters(Chip& chip, std::uint32_t first, std::uint32_t last);
void endOfBuffer(Chip& chip);
// Nearly all packets of immediate mode write one attribute whole, or a position. True: this one did, and it is done.
bool takeAttribute(Chip& chip, std::uint32_t header, std::span<const std::uint32_t> words);
// The 2D engine: each buffer that the ring starts finds the clip rectangle open.
void openClip(Chip& chip);

// The pixel half: takes a batch, and draws all that it took.
void drawBatch(Chip& chip, BatchPointer batch);
// What its registers say now, for a batch that comes later; null: refused. useDrawState has the next batches drawn so;
// with null the registers hold again.
std::shared_ptr<const DrawState> currentDrawState(Chip& chip);
void useDrawState(Chip& chip, std::shared_ptr<const DrawState> state);
bool mayWriteTo(const DrawState& state, std::uint64_t address, std::uint64_t size);
void finishPixels(Chip& chip);
bool drawingIsDue(const Chip& chip);  // it has taken some that it has not drawn
// The same when it goes to these bytes, which a unit is about to read.
void finishBeforeReading(Chip& chip, std::uint64_t address, std::uint64_t size);
// The same when it also reads them, for a unit that is about to write.
void finishBeforeWriting(Chip& chip, std::uint64_t address, std::uint64_t size);

}  // namespace chip
