// Fragment programs as the chip keeps them, decoded into steps that run for eight pixels at once: two quads side by
// side, each in the order (0,0), (1,0), (0,1), (1,1).
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "platform/chip/lanes.h"

namespace chip {

enum class Generation;
class Registers;

// What programs write into the chip before they choose a part of it to run.
struct ProgramStore {
  std::array<std::uint32_t, 512> rgb{}, rgbAddress{}, alpha{}, alphaAddress{}, extension{}, texture{};
  std::array<std::array<std::uint32_t, 6>, 512> wide{};  // Quisk
  std::array<std::array<float, 4>, 256> constants{};
  std::uint32_t page = 0;
  std::uint32_t port = 0, portWord = 0;             // Quisk: where the next word goes
  std::uint64_t version = 1, constantsVersion = 1;  // grow with every write
};

// One register file holds all that an argument can name, a row of eight pixels for each component. A program runs for
// several blocks of eight at once; from `fixed` on a row is the same for all of them.
namespace rows {
constexpr int temporaries = 0, presubtract = 128 * 4, stale = presubtract + 4, staleCount = 8,
              fixed = stale + staleCount * 4, constants = fixed, zero = constants + 256 * 4, one = zero + 1,
              half = zero + 2, count = zero + 3;
}
struct FragmentFile {
  std::array<BlockRow, rows::fixed> row;
  std::array<Row, rows::count - rows::fixed> same;
};

struct FragmentStep {
  enum Kind : std::uint8_t { alu, sample, kill, keep } kind;

  // alu. Rows of the arguments A, B, C, for red, green, blue and alpha.
  std::uint16_t argument[3][4];
  std::uint8_t modifier[3][2];  // of the colour and the alpha half
  enum Operation : std::uint8_t {
    none,
    multiplyAdd,
    dot2,
    dot3,
    dot4,
    dotOfColour,
    least,
    most,
    aboveHalf,
    notBelowZero,
    fraction,
    power,
    logarithm,
    reciprocal,
    reciprocalRoot,
    alphaResult
  };
  Operation operation[2];
  std::uint8_t scale[2], presubtract[2];
  bool clamp[2], usesPresubtract;
  std::uint16_t subtrahend[2][4];  // a and b of the presubtract
  std::uint16_t destination[2];    // temporary's first row
  std::uint8_t mask;               // of the temporary, red lowest
  std::uint8_t output[2], outputMask;
  bool depth;

  // sample: source and destination are temporaries' first rows. kill: source. keep: copies the source away.
  std::uint16_t source, target;
  std::uint8_t unit, textureOperation, swizzle, targetMask;
};

struct FragmentProgram {
  std::vector<FragmentStep> steps;
  std::uint8_t outputs = 0;  // colour outputs that some step writes
  bool writesDepth = false;
  std::uint16_t units = 0;  // that are sampled
  bool kills = false;
  std::vector<std::uint16_t> unset;      // temporaries' rows that are read before anything is written to them
  std::vector<std::uint16_t> constants;  // constants' rows that are read
  std::vector<std::uint8_t> silent;      // what no step writes of the outputs that count: 4 * output + component
  std::string complaint;                 // what no chip could run; such a program draws nothing
  std::vector<std::string> strange;      // what runs, but hardly as meant
};

FragmentProgram decodeFragmentProgram(const Registers& registers, const ProgramStore& store, Generation generation);

struct FragmentOutputs {
  std::array<ColourRows, 4> colour;
  BlockRow depth;
  std::array<std::uint8_t, mostBlocks> killed{};  // a bit for each pixel
};

// Samples a unit for so many blocks of pixels. Of the coordinates and the texel each component has its rows; a texel
// may take the place of its coordinates. `bias` may be null.
using SampleProcedure = void (*)(const void* textures, unsigned unit, unsigned blocks,
                                 const Row* const (&coordinates)[3], const Row* bias, Row* const (&texel)[4]);

void runFragmentProgram(const FragmentProgram& program, unsigned blocks, FragmentFile& file, FragmentOutputs& outputs,
                        const void* textures, SampleProcedure sample);
// Those that the program reads.
void loadConstants(const FragmentProgram& program, const std::array<std::array<float, 4>, 256>& constants,
                   FragmentFile& file);

}  // namespace chip
