// Which of the eight texture sets carries what from the vertex stage to the fragment stage. Both translators and the
// software vertex path must come to the same answer, so all of them ask here.
#pragma once

#include <cstdint>
#include <span>

inline constexpr unsigned maxTextureSets = 8;
inline constexpr unsigned maxGenericVaryings = 16;

// What a stage uses of the varyings; bit n stands for set or generic varying n. A varying of which no component is
// written or read is not in use.
struct VaryingUse {
  std::uint8_t named = 0;  // texture coordinates written or read by name
  std::uint16_t generics = 0;
  bool fog = false;       // the fragment stage reads the fog coordinate
  bool position = false;  // the fragment stage reads the window position and the chip passes it in a set
  bool positionZ = false;
  bool pointSize = false;  // the vertex stage writes it
};

struct VaryingSets {
  std::int8_t fog = -1;  // -1: has no set
  std::int8_t position = -1;
  std::int8_t generic[maxGenericVaryings] = {-1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1};
  bool fits = true;  // false: more varyings than sets
};

// What the fragment stage of a context wants when the stages were not linked to each other. Zero-filled: nothing.
struct VaryingRouting {
  bool fog;            // the fog output is read
  std::int8_t fogSet;  // outside 0 to 7: the front secondary colour's w carries it
  bool position;       // the window position is read and travels in a set
  std::int8_t positionSet;

  bool operator==(const VaryingRouting&) const = default;
  bool fogInSecondary() const { return fog && (fogSet < 0 || fogSet >= static_cast<int>(maxTextureSets)); }
};

// Reads a vertex or fragment program of the shader language. `position` is set when a fragment program reads the window
// position; the caller clears it where the chip gets it another way.
VaryingUse varyingUse(std::span<const std::uint32_t> program);

// For a linked pair of stages: sets named in either are taken, the rest is what the fragment stage reads.
constexpr VaryingUse linkedVaryings(const VaryingUse& vertex, const VaryingUse& fragment) {
  VaryingUse both = fragment;
  both.named = static_cast<std::uint8_t>(vertex.named | fragment.named);
  return both;
}

// The free sets in ascending order go to the fog coordinate, the window position and the generic varyings in theirs.
VaryingSets assignVaryingSets(const VaryingUse& use, unsigned setCount = maxTextureSets);
