// Submission of a filled indirect buffer.
#pragma once

#include "abi/word.h"

enum SubmitFlags : std::uint32_t {
  submitCompletedStamp = 0x1000,
  submitReportManyRects = 0x80000000,  // return submitHadManyRects if there are more than four
};
constexpr std::uint32_t submitHadManyRects = 0x8000000;

struct SubmitRequest {
  std::uint32_t flags;
  std::uint32_t* address;
  std::uint32_t chipAddress;
  std::uint32_t dwordCount;
  std::int32_t clipCount;  // negative: draw unclipped
  const ClipRect* clips;
  Stamp stamp;  // out
};
