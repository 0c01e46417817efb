// Parses vertices that are already in the command buffer.
#pragma once

#include "client/chip/immediate/entries.h"
#include "client/context/shaders/program_inputs.h"

namespace immediate {

inline bool isPosition(std::uint32_t word) {
  return word == positionHeader(2) || word == positionHeader(3) || word == positionHeader(4);
}
template <class Word>
Word* nextPacket(Word* packet) {
  return *packet == packetFiller ? packet + 1 : packet + packetDwords(*packet);
}

// Computes the vertices' positions in clip space, running the vertex program on the CPU if there is one.
class WrittenVertices {
 public:
  explicit WrittenVertices(ContextRecord* ctx);
  // True: the packet completes a vertex.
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
