// The chip's units: functions that add their handlers and create their state, and those that they call of each other.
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
std::shared_ptr<PixelState> makePixelState(Chip& chip);  // also initialises its registers

// The vertex unit. beforeRegisters: called before a packet writes the registers `first` to `last`, both inclusive, as
// these must not affect vertices that the open primitive already has. endOfBuffer: called at the end of each outer
// buffer.
void beforeRegisters(Chip& chip, std::uint32_t first, std::uint32_t last);
void endOfBuffer(Chip& chip);
// Fast path for packets that write one whole attribute or a position, as nearly all of immediate mode do. False:
// another packet, which was not executed.
bool writeWholeAttribute(Chip& chip, std::uint32_t header, std::span<const std::uint32_t> words);
// The 2D engine: resets the clip rectangle at the start of each outer buffer.
void openClip(Chip& chip);

// The pixel half: queues a batch for drawing.
void drawBatch(Chip& chip, BatchPointer batch);
// The state that its registers hold now, for a batch that is drawn later; null: refused. useDrawState sets the state
// for the next batches; null: the registers apply again.
std::shared_ptr<const DrawState> currentDrawState(Chip& chip);
void useDrawState(Chip& chip, std::shared_ptr<const DrawState> state);
bool mayWriteTo(const DrawState& state, std::uint64_t address, std::uint64_t size);
void finishPixels(Chip& chip);
bool hasPendingDraws(const Chip& chip);
// Completes pending draws if they write to these bytes, which a unit is about to read.
void finishBeforeReading(Chip& chip, std::uint64_t address, std::uint64_t size);
// Completes pending draws if they read or write these bytes, which a unit is about to write.
void finishBeforeWriting(Chip& chip, std::uint64_t address, std::uint64_t size);

}  // namespace chip
