// The command processor's own state. Its registers lie in the aperture.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <vector>

#include "platform/chip/chip.h"

namespace chip {

struct CommandState {
  // Where the packet at hand comes from: the processor's own register writes, the ring, a buffer that the ring started,
  // a buffer that such a buffer started.
  enum Level { processor, ring, outer, inner } level = processor;
  // The packet at hand, for reports.
  std::uint32_t header = 0, bufferAddress = 0, dword = 0;
  bool ended = false;  // its buffer goes no further

  struct Start {
    bool pending = false;
    std::uint32_t address = 0, dwords = 0;
  } start;                      // takes effect behind the packet that wrote it
  unsigned scratchWritten = 0;  // bit for each register whose copy is due
  std::array<std::uint32_t, 6> scratchKnown{};
  // Stamps tell that what was drawn before them is in memory, so they wait for it.
  struct Stamp {
    std::uint32_t address, value;
  };
  std::vector<Stamp> heldStamps;
  std::chrono::steady_clock::time_point heldSince;  // the first of them
  bool semaphore = false;
  // The buffer that the ring started has set a 2D clip rectangle of its own.
  bool ownClip = false;

  std::uint32_t readIndex = 0;
  std::uint32_t takenWriteIndex = 0;                 // writing it again starts nothing
  std::array<std::vector<std::uint32_t>, 4> copies;  // by level: programs cannot change a packet under way
};

// Executes the ring up to its write index. `between` is called between two packets.
void runRing(Chip& chip, const std::function<void()>& between);
bool ringWaits(const Chip& chip);
// True when nothing in it was refused.
bool runBuffer(Chip& chip, CommandState::Level level, std::span<const std::uint32_t> words, std::uint32_t address);
// What follows a packet or a write of the processor: copies of the scratch registers in memory.
void writeBackScratch(Chip& chip);
// The drawing that stamps waited for is done.
void releaseStamps(Chip& chip);
// A scratch register was stored to without our notice; the next writeBackScratch copies it.
bool stampsChanged(Chip& chip);

}  // namespace chip
