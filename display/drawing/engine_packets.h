// Fills buffers of a screen, and copies between them, with packets in the command ring. Buffers are specified by their
// pitch and offset dword. The control dword contains the pixel type and the raster operation.
//   { EnginePackets out(record, 2 * EnginePackets::fillWords); out.fill(...); out.fill(...); }
// submits the packets at the end of the scope.
#pragma once

#include <algorithm>
#include <initializer_list>

#include "display/drawing/engine_writes.h"
#include "xf86screen.h"

class EnginePackets {
 public:
  static constexpr std::uint32_t fillWords = 6, copyWords = 7;

  EnginePackets(const MolenScreenPrivate* record, std::uint32_t words)
      : record(record), next(reserveCommands(record->drmConnection, words)) {}
  ~EnginePackets() {
    if (next) commitCommands(record, next);
  }
  EnginePackets(const EnginePackets&) = delete;

  void fill(std::uint32_t control, std::uint32_t buffer, std::uint32_t colour, const XBox& box) {
    put({0xC0049A00, control, buffer, colour, pair(box.x1, box.y1), sizeOf(box)});
  }
  void copy(std::uint32_t control, std::uint32_t from, std::uint32_t to, XPoint source, const XBox& box) {
    put({0xC0059B00, control, from, to, pair(source.x, source.y), pair(box.x1, box.y1), sizeOf(box)});
  }
  void put(std::initializer_list<std::uint32_t> words) {
    if (next) next = std::copy(words.begin(), words.end(), next);
  }

 private:
  static std::uint32_t pair(int high, int low) {
    return static_cast<std::uint32_t>(high) << 16 | (static_cast<std::uint32_t>(low) & 0xFFFF);
  }
  static std::uint32_t sizeOf(const XBox& box) { return pair(box.x2 - box.x1, box.y2 - box.y1); }

  const MolenScreenPrivate* record;
  std::uint32_t* next;
};
