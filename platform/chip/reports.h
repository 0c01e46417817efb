// Reports of invalid and suspicious packets, for the driver's developer. Each has the packet, the register or opcode,
// and the reason.
#pragma once

#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

namespace chip {

struct Report {
  enum Kind { refused, noted } kind;  // refused: the rest of the packet's buffer was dropped
  std::uint32_t header;               // of the packet
  std::uint32_t bufferAddress;        // GPU address of the packet's buffer
  std::uint32_t dword;                // offset of the packet in the buffer
  std::uint32_t where;                // register address, opcode or GPU address that the reason refers to
  std::string reason;
};
std::string describe(const Report& report);

class Reports {
 public:
  void add(Report report);
  std::vector<Report> take();  // all since the last call; the oldest thousand are kept
  // Also called for every report, on the chip's thread.
  std::function<void(const Report&)> listener;

 private:
  std::mutex mutex;
  std::vector<Report> kept;
};

}  // namespace chip
