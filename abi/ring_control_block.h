// Control page of the command ring, which the chip, the kernel module, the display driver and every client share. The
// chip writes the first three members, and each stamp in two halves.
#pragma once

#include "abi/word.h"

constexpr int maxIndirectBuffers = 128;
constexpr std::uint32_t controlPageSize = 4096;

enum RingFlags : std::uint32_t {
  ringRunning = 1,
  ringNoReadIndexWriteBack = 4,  // the read index and the stamps must be read from registers
  ringNoStampWriteBack = 8,      // the consumed stamp must be read from registers when a buffer is claimed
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
  Stamp lastCompleted;  // last value written to the ring for each of the chip's stamps
  Stamp lastConsumed;
  Stamp lastIssued;
  std::uint32_t hostPathSaved;
  std::uint32_t hostPathValue;
  RingChipWords chip;
};

struct RingControlBlock {
  Stamp completed;  // last submission that has been drawn
  Stamp consumed;   // last submission whose buffer has been read
  std::uint32_t readIndex;
  RingState ring;
  std::uint32_t bufferOwner[maxIndirectBuffers];  // 0: free, else the id of the client that holds the buffer
  Stamp bufferAge[maxIndirectBuffers];            // the last submission that used it
};
