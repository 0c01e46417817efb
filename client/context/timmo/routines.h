// What the parts of the recording call of one another.
//
// An entry of the recording's tables either records or matches its call, or hands it on: submit what there is, then
// call the same slot of dispatch.immediateDispatch with the same arguments. A call that has left the recording must not
// touch its streams again in that call. Recorded and replayed glBegin alike set dirty.inBeginEnd, and leave
// commands.primitive null.
#pragma once

#include <limits>
#include <type_traits>

#include "client/context/context.h"
#include "client/context/current_context.h"
#include "client/context/timmo/signals.h"
#include "client/context/timmo/timmo_state.h"
#include "client/core/chip_entries.h"

// --- Operations that all of them share ---

inline std::uintptr_t& addressSlot(const TimmoBuffer& buffer, const std::uint32_t* position) {
  return buffer.addressBase[position - buffer.checksumBase];
}
inline BoxRecord* boxAt(const TimmoBuffer& buffer, const std::uint32_t* marker) {
  return reinterpret_cast<BoxRecord*>(addressSlot(buffer, marker));
}
// Where the data of a position begin, in the data area. The word there must have been written.
inline std::uint32_t* dataAddress(const TimmoBuffer& buffer, const std::uint32_t* position) {
  const std::uintptr_t address =
      *position == TIMMO_GROUP ? boxAt(buffer, position)->address : addressSlot(buffer, position);
  return reinterpret_cast<std::uint32_t*>(address);
}
inline std::uint32_t* dataAddress(const TimmoState& timmo, const std::uint32_t* position) {
  return dataAddress(*timmo.currentBuffer, position);
}
inline std::uint32_t& shadowWord(const TimmoState& timmo, const std::uint32_t* position) {
  return timmo.currentBuffer->shadowBase[position - timmo.currentBuffer->checksumBase];
}

inline std::uint32_t dwordsBetween(const std::uint32_t* from, const std::uint32_t* to) {
  return to > from ? static_cast<std::uint32_t>(to - from) : 0;
}
// The same place for the chip and, in the data area, for the processor.
inline std::uint32_t chipAddressOf(const TimmoState& timmo, const std::uint32_t* data) {
  return timmo.currentBuffer->dataArea.chipAddress + 4 * static_cast<std::uint32_t>(data - timmo.dataBase);
}
inline std::uint32_t* dataAreaOf(const TimmoState& timmo, const std::uint32_t* data) {
  return reinterpret_cast<std::uint32_t*>(timmo.currentBuffer->dataArea.cpuAddress) + (data - timmo.dataBase);
}

// Recording. Data first, then its word: the slot is where the next call's data begin.
inline void appendSlot(TimmoState& timmo) {
  *timmo.addressCursor++ = reinterpret_cast<std::uintptr_t>(dataAreaOf(timmo, timmo.dataCursor));
}
inline void appendWord(TimmoState& timmo, std::uint32_t word) {
  *timmo.checksumCursor++ = word;
  appendSlot(timmo);
}
inline void resetBox(BoxRecord* box) {
  constexpr float most = std::numeric_limits<float>::max();
  *box = {{most, most, most}, {-most, -most, -most}, 0, 0, nullptr};
}
inline void widenBox(BoxRecord* box, float x, float y, float z) {
  const float point[] = {x, y, z};
  for (int i = 0; i < 3; i++) {  // what is not a number changes nothing
    if (box->low[i] > point[i]) box->low[i] = point[i];
    if (point[i] > box->high[i]) box->high[i] = point[i];
  }
}
inline void nextPrimitiveRecord(TimmoState& timmo) {
  timmo.primitiveCursor++;
  timmo.currentBuffer->recordCount++;
}

// Is the recorded primitive of this mode, with vertices as the present state needs them?
inline bool beginsAs(const TimmoState& timmo, const PrimitiveRecord& record, GLenum mode) {
  const TimmoFormat format{record.format};  // none: it has no vertices
  return (*record.position & ~std::uint32_t{TIMMO_NEW_STATE}) == mode &&
         (!format.word || format.inputs() == timmo.inputSignature);
}

// From the streams that arrays would have; kept in TimmoState::inputs.
TimmoInputs timmoInputs(const ContextRecord* ctx);

// The chip's description of such vertices in memory, and the packets with it.
struct TimmoStreams {
  std::uint32_t sizes[8];       // two streams to a word: dwords, and the stride above them
  std::uint32_t addresses[16];  // for the chip
  std::uint32_t control[8], extension[8];
};
inline void setTimmoStream(TimmoStreams& streams, std::uint32_t i, std::uint32_t dwords, std::uint32_t stride,
                           std::uint32_t address) {
  streams.sizes[i / 2] |= (dwords | stride << 8) << 16 * (i % 2);
  streams.addresses[i] = address;
}
constexpr std::uint32_t timmoStreamDwords(std::uint32_t count) {
  return 2 * ((count + 1) / 2) + count + (count + 1) / 2 + 4;
}
std::uint32_t* writeTimmoStreams(std::uint32_t* out, TimmoStreams& streams, std::uint32_t count);

// The word behind a primitive word: what its constant attributes come from.
inline std::uint32_t currentStateWord(const ContextRecord* ctx) {
  const CurrentAttributes& now = ctx->attribs.current;
  const float *c = now.color, *n = now.streamNormal[0], *t = now.texCoord[0];
  return callWordOf(0xDEADC0FFu, c[0], c[1], c[2], c[3], n[0], n[1], n[2], t[0], t[1], t[2], t[3]);
}

// How recorded and replayed glBegin and draws start: brings state and vertex engine up to date for vertices that the
// chip fetches. What is recorded or matched goes to the chip before anything else is written. False: the state has come
// to something that no recording holds. TIMMO is suspended then, and the call goes to the immediate table.
bool prepareRecorded(ContextRecord* ctx, GLenum mode);

// Replay has opened the primitive, and its next word is not the recorded one.
PrimitiveRecord* findAlike(const TimmoState& timmo, std::uint32_t word);  // a later one that has it, and all before
void jumpTo(ContextRecord* ctx, PrimitiveRecord* found);  // it is that one, and matches as far as the next word
void drawOutside(ContextRecord* ctx);  // it goes on by the ordinary road, and the recorded one may still come
int drawAtOnce(ContextRecord* ctx, int type = 1);  // the same for a draw of which nothing has matched; its result

// Before recorded data are written over: the chip may still be drawing the frame before with them.
void awaitLastFrame(ContextRecord* ctx);
// The constants of a primitive become the current values.
void followState(ContextRecord* ctx, std::uint32_t* position);
void followConstants(ContextRecord* ctx, std::uint32_t* position);  // of a later part, which has no state word
// By the ordinary road, in an open primitive. The current values stay.
void sendVertices(ContextRecord* ctx, const std::uint32_t* vertices, std::uint32_t count, TimmoFormat format);
// The box of a position's group; null: it has none.
inline BoxRecord* closedBoxAt(const TimmoBuffer& buffer, const std::uint32_t* position) {
  BoxRecord* box = buffer.boxes;
  while (box->slot && box->slot < &addressSlot(buffer, position)) box++;
  return box->slot ? box : nullptr;
}

void closePrimitiveRecord(ContextRecord* ctx);  // the open one's
// A primitive as a whole: glBegin and glEnd behind their checks, and the array draws. False: TIMMO is left or
// suspended.
bool openRecorded(ContextRecord* ctx, GLenum mode);
void closeRecorded(ContextRecord* ctx);
bool openMatched(ContextRecord* ctx, GLenum mode);
void installBaseTable(ContextRecord* ctx);  // unless a list is compiled
void stopTimmo(ContextRecord* ctx);         // for the rest of the frame: the procedures and the table without it
void destroyTimmo(ContextRecord* ctx);      // with the context

extern "C" {

// The chip's entries, which take the fall-backs' places in the tables of a context that records. Where the chip has
// none, the fall-back stays: TIMMO is suspended, and the call runs as ever.
#define GL_ENTRY(slot, name, result, parameters, arguments, imm, list, record, direct, chip) \
  GL_CHIP_##chip(, result __glim_TavikTCL##name##InsertTIMMO parameters;                     \
                 , result __glim_TavikTCL##name##CompareTIMMO parameters;                    \
                 , result __glim_TavikTCL##name##InsertTIMMOEXTREME parameters;              \
                 result __glim_TavikTCL##name##CompareTIMMOEXTREME parameters;)
#include "client/core/gl_entries.def"
#undef GL_ENTRY
void __glim_TavikTCLArrayElementCompareTIMMOGeneral(GLint index);

// --- Set-up, buffers and the decision at each glClear: frames.cpp, buffers.cpp ---

int __glZOXTCLInitializeTIMMO(ContextRecord* ctx);
void __glZOXTCLCleanupTIMMO(ContextRecord* ctx);
int __glZOXAllocateBufferTIMMO(ContextRecord* ctx);  // 0: there is none, and nothing has changed
int __glZOXNextBufferTIMMO(ContextRecord* ctx);      // replay; 0: the current one is the last
void __glZOXSetBufferTIMMO(ContextRecord* ctx, TimmoBuffer* buffer);
int __glZOXCreateTimmoDataArea(ContextRecord* ctx, CachedVertexBuffer* area);
void __glZOXTrimTimmoBuffer(ContextRecord* ctx);
void __glZOXFreeTimmoBuffers(ContextRecord* ctx);
void __glim_NeverDisableTIMMOZOX();

// --- To the chip: submission.cpp, boxes.cpp ---

void __TavikTCLIndirectBufferTIMMO(ContextRecord* ctx, std::uint32_t dwords);  // from submitMark, which does not move
// Everything that is recorded or matched, and moves the marks. Before anything else is written into the command buffer.
void __TavikTCLSendTIMMOBuffer(ContextRecord* ctx);
void __TavikTCLCheckBoundingBoxTIMMO(ContextRecord* ctx, std::uint32_t* marker);
int CheckTIMMOBBox(ContextRecord* ctx, const BoxRecord* box);  // 0: inside, 1: partly, 2: outside
void __glZOXInitBBoxTIMMO(ContextRecord* ctx, std::uint32_t word);
PrimitiveRecord* __TavikTCLFindPrimitiveRecordTIMMO(ContextRecord* ctx, const std::uint32_t* position);
void __TavikTCLSubmitRunTIMMO(ContextRecord* ctx, std::uint32_t offset, std::uint32_t dwords);  // bytes from dataBase
void __TavikTCLSubmitSplitTIMMO(ContextRecord* ctx, std::uint32_t offset, std::uint32_t dwords);

// --- Leaving and coming back: leave.cpp, reopen.cpp, switchers.cpp ---

enum TimmoLeave : int {
  TIMMO_LEAVE = 0,    // for the rest of the frame
  TIMMO_SUSPEND = 1,  // until the next glBegin or draw
  TIMMO_STAY = 2,     // a change of state between two submissions
  TIMMO_PAUSE = 3,    // the recording is at its end: the procedures without it, but replay goes on
};
void __TavikTCLUncompleteTIMMOBuffer(ContextRecord* ctx, int type);
void __TavikTCLUncompleteCombinedTIMMO(ContextRecord* ctx, int type);
// A primitive goes on without the recording, with the vertices from its data that lie before `end`.
void __TavikTCLReopenPrimitiveTIMMO(ContextRecord* ctx, std::uint32_t* position, const std::uint32_t* end, int close);
void __glZOXBeginNonTIMMO(ContextRecord* ctx, GLenum mode);
void __glim_TavikTCLBeginTIMMO(GLenum mode);
void __glim_TavikTCLDrawArraysTIMMO(GLenum mode, GLint first, GLsizei count);
void __glim_TavikTCLDrawElementsTIMMO(GLenum mode, GLsizei count, GLenum type, const void* indices);
void __TavikTCLInitializeTIMMO(ContextRecord* ctx);
void __TavikTCLInitializeTIMMOEXTREME(ContextRecord* ctx);

// --- Recording: record_primitives.cpp, make_room.cpp, embedded.cpp ---

// Room for more than so many dwords and words. 0: there is none, TIMMO is left, and the caller hands its call on.
int __TavikTCLBufferCheckInsertTIMMO(ContextRecord* ctx, std::uint32_t dwords);
int __TavikTCLBreakPrimitiveInsertTIMMO(ContextRecord* ctx);  // the same answer
int __TavikTCLContinueInNewBufferTIMMO(ContextRecord* ctx);
void __TavikTCLWriteNOPCmdCountTIMMO(ContextRecord* ctx);
// Stipples and smooth lines are drawn with other registers for each kind of primitive. 0: they must change first.
int __TavikTCLRecordStippleStateTIMMO(ContextRecord* ctx, GLenum mode);
int __TavikTCLSetupEmbeddedTIMMO(ContextRecord* ctx, GLenum mode, int opening);  // 1: such vertices cannot be recorded
int __TavikTCLBuildEmbeddedLayoutTIMMO(ContextRecord* ctx, std::uint32_t chipAddress, std::uint32_t* constants,
                                       std::uint32_t* constantMask, std::uint32_t* constantDwords,
                                       TimmoStreams* streams);

// --- Replay ---

void __TavikTCLPatchStateTIMMO(ContextRecord* ctx, std::uint32_t* position);
int __TavikTCLCompareStippleStateTIMMO(ContextRecord* ctx, GLenum mode);  // 1: they must change first
void __TavikTCLMismatchEndTIMMO(ContextRecord* ctx);

// After a mismatch. 0: the call is matched after all; else the caller hands it on. All but the draws' come with the
// cursor behind the words that they compared.
int __TavikTCLResumeBufferTIMMO(ContextRecord* ctx, std::uint32_t word);
int __TavikTCLResumeDrawArraysTIMMO(ContextRecord* ctx, std::uint32_t word);
int __TavikTCLResyncBeginTIMMO(ContextRecord* ctx, GLenum mode);
void __TavikTCLResyncEndTIMMO(ContextRecord* ctx);

// --- Arrays: tables by format, for the routines of each context ---

extern const TimmoElementRecorder TavikArrayElementInsertTIMMOTable[timmoFormatCount];
extern const TimmoElementEntry TavikArrayElementCompareTIMMOTable[timmoFormatCount];
// Record: 0 recorded, 1 the general form must do, 2 no room. Replay: 0 matched.
extern const TimmoArraysRoutine TavikDrawArrayInsertTIMMOTable[timmoFormatCount];
extern const TimmoArraysRoutine TavikDrawArrayCompareTIMMOTable[timmoFormatCount];
extern const TimmoElementsRoutine TavikDrawElementsInsertTIMMOTable[timmoFormatCount];
extern const TimmoElementsRoutine TavikDrawElementsCompareTIMMOTable[timmoFormatCount];
// `route`: the vertex program's slot for each stream.
void __TavikTCLSetStreamControlTIMMO(std::uint32_t* control, std::uint32_t* extension, std::uint32_t stream,
                                     std::uint32_t components, int normalise, const std::uint32_t* route);

// --- By-reference mode: references.cpp, combine.cpp ---

enum { TIMMO_GATHER = 2 };  // after a mismatch: the primitive is gathered, with this call
// `place`: what the call points to, as a word; 0: it has values.
int __TavikTCLResumeBufferTIMMOEXTREME(ContextRecord* ctx, std::uint32_t word, std::uint32_t place);
int __TavikTCLStartCombineTIMMO(ContextRecord* ctx, std::uint32_t place);
int __TavikTCLFinishCombineTIMMO(ContextRecord* ctx);
std::uint32_t* __TavikTCLFindVertexDataTIMMO(const TimmoBuffer& buffer, const PrimitiveRecord& record);

int __TavikTCLDrawArraysInsertTIMMOEXTREME(ContextRecord* ctx, GLenum mode, GLint first, GLsizei count);
int __TavikTCLDrawArraysCompareTIMMOEXTREME(ContextRecord* ctx, GLenum mode, GLint first, GLsizei count);
int __TavikTCLResumeDrawArraysTIMMOEXTREME(ContextRecord* ctx, GLenum mode, GLint first, GLsizei count,
                                           std::uint64_t place, std::uint64_t written);
// By the format of the arrays: the word that a draw begins with, the rest of a draw that is open, by value, and new
// values for a recorded draw of as many vertices. `alike`: it begins with the same word.
struct TimmoDrawRoutines {
  std::uint32_t (*firstWord)(ContextRecord* ctx, GLint first, GLsizei count);
  int (*matchOpen)(ContextRecord* ctx, GLint first, GLsizei count);
  void (*overwrite)(ContextRecord* ctx, GLenum mode, GLint first, GLsizei count, PrimitiveRecord* record, bool alike);
};
extern const TimmoDrawRoutines TavikDrawArrayOverwriteTIMMOEXTREMETable[timmoFormatCount];
}
