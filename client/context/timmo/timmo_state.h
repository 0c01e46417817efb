// A frame's geometry, recorded once and drawn again by reference while the program makes the same calls. The recording
// lies in a chain of buffers, each of which has
//
//   a data area          packets in the chip's memory, ready to run, in the order of the calls
//   a checksum stream    one word or more for each call (words.h); replay compares calls with it and nothing else
//   an address stream    slot k: where the data of the call of word k begin, slot k + 1: where they end
//   a shadow stream      in by-reference mode: for calls with pointers, a word for the place that they point to
//   records              one for each primitive of glBegin and glEnd
//   boxes                one for each group of primitives, which is drawn or left out as a whole
//
// In the comments a position is an address in the checksum stream. Data positions are addresses in the space that
// starts at dataBase: the staging area while recording, the data area as the processor sees it while replaying. Address
// slots always speak of the data area.
#pragma once

#include "client/context/entry/time_stamp.h"
#include "client/context/entry/vertex_heap.h"
#include "client/context/timmo/words.h"

// By-reference mode: a draw from arrays that lies whole in one buffer.
struct TimmoDraw {
  std::uint64_t place;               // its arguments, and where its arrays lie
  std::uint64_t written;             // when that was written; 0: not known
  std::uint32_t vertices, elements;  // 0: this is no such draw; the arrays' format
  std::uint32_t words, parts;        // behind its state word, and records behind its first
};

struct PrimitiveRecord {
  std::uint32_t mode;  // GL's
  std::uint32_t vertexCount;
  std::uint32_t repeated;   // of them, vertices that the part before has too
  std::uint32_t format;     // TimmoFormat
  std::uint32_t* position;  // of the primitive word
  TimmoDraw draw;
};

struct BoxRecord {
  float low[3], high[3];
  std::uintptr_t address;  // what the group marker's slot would hold
  std::uint32_t word;      // what the marker stands for: TIMMO_END, TIMMO_NEXT_BUFFER or an array draw's checksum
  std::uintptr_t* slot;    // the marker's; null: the box is open
};

struct TimmoBuffer {
  TimmoBuffer *next, *previous;
  std::uint32_t *checksumBase, *checksumEnd;  // the end is null until the buffer is left
  std::uint32_t* shadowBase;                  // null outside by-reference mode
  std::uintptr_t* addressBase;
  PrimitiveRecord* records;
  std::uint32_t recordCount;
  CachedVertexBuffer dataArea;
  BoxRecord* boxes;
};

// What the vertices of the present state need, in the order of the vertex program's inputs.
enum TimmoInput : int { TIMMO_INPUT_POSITION, TIMMO_INPUT_NORMAL, TIMMO_INPUT_COLOR, TIMMO_INPUT_COORDINATES };
struct TimmoInputs {
  std::uint32_t count;  // 0: something that no recording has
  TimmoInput kinds[4];
};

enum TimmoMode : std::int32_t { TIMMO_OFF = 0, TIMMO_RECORD = 1, TIMMO_REPLAY = 2 };

using TimmoElementRecorder = int (*)(ContextRecord* ctx, GLint index);
using TimmoElementEntry = void (*)(GLint index);
using TimmoArraysRoutine = int (*)(ContextRecord* ctx, GLenum mode, GLint first, GLsizei count);
using TimmoElementsRoutine = int (*)(ContextRecord* ctx, GLenum mode, GLsizei count, GLenum type, const void* indices);
constexpr int timmoFormatCount = 32;

// By the format of the arrays. Each context has its own: by-reference mode puts other routines into some places.
struct TimmoFormatRoutines {
  TimmoElementRecorder arrayElementInsert[timmoFormatCount];
  TimmoElementEntry arrayElementCompare[timmoFormatCount];
  TimmoArraysRoutine drawArraysInsert[timmoFormatCount], drawArraysCompare[timmoFormatCount];
  TimmoElementsRoutine drawElementsInsert[timmoFormatCount], drawElementsCompare[timmoFormatCount];
};

// By-reference mode: a primitive whose values have changed at their places, gathered from the first such call on to
// take the recorded one's place.
struct TimmoCombine {
  struct Word {
    std::uint32_t word, vertices;  // gathered with it and before
  };
  struct Area {
    Word words[8192];
    std::uint32_t vertices[2048 * 15];
  };
  std::uint32_t* combineStart;  // position, where the cursor stays; null: nothing is gathered
  Area* combineArea;            // owned
  std::uint32_t combineWords, combineVertices;
};

// ctx->timmo: made when a context is first made current on a device that allows it, and kept.
struct TimmoState : TimmoCombine {
  // The cursors: what recording writes next, or replay looks at next
  std::uint32_t* checksumCursor;
  std::uint32_t* dataCursor;  // replay: not kept up with each call, but set from checksumCursor when it is needed
  std::uintptr_t* addressCursor;
  PrimitiveRecord* primitiveCursor;
  std::uint32_t *dataBase, *dataLimit;
  std::uintptr_t* addressLimit;
  std::uint32_t* submitMark;     // the chip has the data before it
  std::uint32_t* lastSubmitPos;  // the position that goes with it
  std::uint32_t* groupStart;     // data position where the open box begins

  // The open primitive
  std::uint32_t* openPrimitive;  // position; null outside glBegin and glEnd
  std::uint32_t primVertexCount;
  std::uint32_t vertexDwords;   // 0 until its first vertex has settled what all of them carry:
  std::uint32_t primAttribs;    // this,
  std::uint32_t constAttribs;   // while they take this from constants
  std::uint32_t vertexAttribs;  // given since glBegin
  std::uint32_t vertexFormat;   // TimmoFormat
  std::uint32_t *primVertexStart, *primControl,
      *primPacket;               // data positions: its packets, draw word, vertices' header
  std::uint32_t inputSignature;  // of inputs: 1 position, 2 colour, 4 normal, 8 coordinates

  // The last primitive, into which the next one may be merged
  std::int32_t lastPrimMode;  // -1: none
  std::uint32_t* lastEnd;     // position of its end; null: nothing may be merged
  std::uint32_t *lastPrimControl, *lastPrimPacket;

  bool latchesStale;  // there were primitives, whose attributes the chip has not got: the next glBegin outside writes
                      // all

  // Boxes
  BoxRecord* currentBox;
  bool boxValid;  // it holds every vertex of the open group
  std::uint32_t groupDwords;

  // Memory
  TimmoBuffer *firstBuffer, *currentBuffer;
  std::uint32_t* stagingArea;  // owned
  VertexHeap* bufferHeap;

  // From frame to frame
  bool initialised, enabled, active;  // active: in this frame
  bool stateAllows;                   // the present state can be recorded, when `inputs` can
  TimmoInputs inputs;
  bool recordNext;                       // whatever the last frame's size
  std::uint32_t steadyFrames, patience;  // ordinary ones in a row, and how many it takes to record again
  std::uint32_t replayedFrames;          // of this recording
  bool extreme;                          // by-reference mode
  std::int32_t mode, frameMode;          // TimmoMode, and that which the frame began with
  std::uint32_t recordedDwords, replayedDwords;
  std::uint32_t submittedDwords, lastSubmittedDwords;  // to the kernel, in this frame and the last
  std::uint32_t minFrameDwords;
  std::uint32_t smallFrames;                // recordings in a row that were not worth it
  std::uint32_t clipHintCount, shownCount;  // in this frame
  const std::uint32_t* submitStart;
  // Where the last glClear's words ended, and what had been submitted by then
  const std::uint32_t* clearedTo;
  std::uint32_t clearedDwords;
  std::uint32_t outsideDwords;  // submitted in the first replayed frame: what no recording has
  Stamp lastFrame;              // of the frame before; 0: the chip has drawn it
  std::uint32_t resyncCount, resyncSkipped;
  std::uint32_t *lastResyncPos, *lastResyncWord;
  void (*extremeInit)(ContextRecord* ctx);  // by-reference mode

  TimmoFormatRoutines routines;
};
