// The first page that the chip, the kernel, the display driver and every client share: it describes the command ring.
// The chip writes the first three members by itself, half a stamp at a time.
#pragma once

#include "abi/word.h"

constexpr int maxIndirectBuffers = 128;
constexpr std::uint32_t controlPageSize = 4096;

enum RingFlags : std::uint32_t {
  ringRunning = 1,
  ringNoReadIndexWriteBack = 4,  // ask the chip's registers for the read index and the stamps
  ringNoStampWriteBack = 8,      // ask the registers for the consumed stamp when a buffer is claimed
};

// How the chip's generation emits clip rectangles and cache flushes.
struct RingChipWords {
  std::uint32_t clipControlHeader;
  std::uint32_t clipControlOn;
  std::uint32_t clipControlSecond;
  std::uint32_t clipControlThird;
  std::uint32_t clipControlOff;
  std::uint32_t clipRectangleHeader;
  std::uint32_t coordinateMask;
  std::uint32_t coordinateShift;
  std::uint32_t cornerOffset;
  std::uint32_t reserved[2];
  std::uint32_t destinationCacheHeader;
};

// Indices, sizes and counts are in dwords.
struct RingState {
  std::uint32_t flags;  // 0: the ring was never started
  std::uint32_t writeIndex;
  std::uint32_t size;
  std::uint32_t reserved;
  std::uint32_t alignmentMask;
  std::uint32_t freeCount;
  std::uint32_t lastDword;
  Stamp lastCompleted;  // last one written into the ring for each of the chip's stamps
  Stamp lastConsumed;
  Stamp lastIssued;
  std::uint32_t hostPathSaved;
  std::uint32_t hostPathValue;
  RingChipWords chip;
};

struct RingControlBlock {
  Stamp completed;  // the drawing of this submission is done
  Stamp consumed;   // its buffer has been read
  std::uint32_t readIndex;
  RingState ring;
  std::uint32_t bufferOwner[maxIndirectBuffers];  // 0: free, else the id of the client that holds the buffer
  Stamp bufferAge[maxIndirectBuffers];            // the last submission that used it
};
