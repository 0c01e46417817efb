// Vertices that lie in the command buffer for the chip, and that the driver has to look at once more.
#pragma once

#include "client/chip/immediate/entries.h"
#include "client/context/shaders/program_inputs.h"

namespace immediate {

inline bool isPosition(std::uint32_t word) {
  return word == positionHeader(2) || word == positionHeader(3) || word == positionHeader(4);
}
template <class Word>
Word* behind(Word* packet) {
  return *packet == packetFiller ? packet + 1 : packet + (*packet >> 16 & 0x3FFF) + 2;
}

// Where they will lie in clip space, for which the processor runs a vertex program too.
class WrittenVertices {
 public:
  explicit WrittenVertices(ContextRecord* ctx);
  // True: the packet makes a vertex of what came before it.
  bool take(const std::uint32_t* packet);
  const float (&clip() const)[4] { return clip_; }

 private:
  float* attributeAt(std::uint32_t address);

  ContextRecord* ctx_;
  const bool programmed_;
  ProgramInputs inputs_;
  SoftwareVertex attributes_;
  float clip_[4];
};

}  // namespace immediate
