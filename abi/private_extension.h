// Wire protocol of the display driver's own X extension.
#pragma once

#include "abi/word.h"

namespace vavedarivuv {

constexpr const char* name = "VAVEDARIVUV";
constexpr int majorVersion = 8, minorVersion = 13;

enum Minor : std::uint8_t { queryVersion = 0, getDrawableInfo = 1, getVisualConfigPrivates = 2 };

struct RequestHead {
  std::uint8_t major;
  std::uint8_t minor;
  std::uint16_t length;  // in 4-byte units, as in the replies
};

struct GetDrawableInfoRequest {
  RequestHead head;
  std::uint32_t screen;
  std::uint32_t drawable;
};

struct GetVisualConfigPrivatesRequest {
  RequestHead head;
  std::uint32_t screen;
};

struct ReplyHead {
  std::uint8_t type;
  std::uint8_t unused;
  std::uint16_t sequence;
  std::uint32_t length;
};

struct QueryVersionReply {
  ReplyHead head;
  std::uint16_t major;
  std::uint16_t minor;
  std::uint32_t fill[5];
};

// Followed by the clip rectangles.
struct GetDrawableInfoReply {
  ReplyHead head;
  std::uint32_t index;  // in the shared page's table of drawables
  std::uint32_t stamp;
  std::int16_t x, y, width, height;
  std::uint32_t clipCount;
  std::uint32_t fill;
};

struct VisualPrivate {
  std::uint32_t visualId;
  std::uint32_t samples;
};

// Followed by the VisualPrivates.
struct GetVisualConfigPrivatesReply {
  ReplyHead head;
  std::uint32_t count;
  std::uint32_t fill[5];
};

}  // namespace vavedarivuv
