#include "client/chip/buffers/sample_positions.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "client/context/chip/chip_context.h"
#include "client/context/chip/register_fields.h"

namespace {

constexpr SamplePositionTable presets = {{0x33393993, 0x11A4417A, 0x11951153}, {0x03393939, 0x01171717, 0x017B37B9}};
constexpr SamplePositionTable presets6 = {{0x1147A4A4, 0x11619518, 0x11805324},
                                          {0x01A4A4A4, 0x01797979, 0x01760748},
                                          {0x11177474, 0x11439478, 0x1173B445},
                                          {0x01747474, 0x01393939, 0x0197583B}};

float distance(const SamplePosition& position) { return std::fabs(position.x - 0.5f) + std::fabs(position.y - 0.5f); }

std::uint32_t packed(const SamplePosition* positions) {
  std::uint32_t word = 0;
  const auto part = [](float coordinate) { return static_cast<std::uint32_t>(coordinate * 11) & 0xF; };
  for (int i = 0; i < 3; i++) word |= (part(positions[i].x) | part(positions[i].y) << 4) << 8 * i;
  return word;
}

// Lowers x and y to the smallest coordinates of the samples in `word` from bit `first` on.
void lower(std::uint32_t& x, std::uint32_t& y, std::uint32_t word, int first, int samples) {
  for (int i = 0; i < samples; i++) {
    x = std::min(x, word >> (first + 8 * i) & 0xF);
    y = std::min(y, word >> (first + 8 * i + 4) & 0xF);
  }
}

}  // namespace

SamplePositionTable makeSamplePositions(const DDXParameterBlock& ddx, int patternCount) {
  SamplePositionTable table = patternCount == 6 ? presets6 : presets;
  const std::uint32_t count = ddx.FSAASamples;
  if (ddx.flags & ddxCustomSamplePositions) {
    // Sorted by distance to the centre. Samples come in pairs, so an odd count sorts one more.
    SamplePosition positions[6];
    std::copy(std::begin(ddx.FSAAMSPos), std::end(ddx.FSAAMSPos), positions);
    const int sorted = count > 4 ? 6 : count > 2 ? 4 : count > 1 ? 2 : 0;
    std::stable_sort(positions, positions + sorted,
                     [](const SamplePosition& a, const SamplePosition& b) { return distance(a) < distance(b); });
    std::fill_n(table.first, 3, packed(positions));
    std::fill_n(table.second, 3, packed(positions + 3));
  }
  std::uint32_t x = 0xF, y = 0xF;
  lower(x, y, table.first[0], 0, 2);
  if (count > 2) {
    lower(x, y, table.first[0], 16, 1);
    lower(x, y, table.second[1], 0, 1);
  }
  if (count > 4) lower(x, y, table.second[2], 8, 2);
  for (std::uint32_t& word : table.first) word |= x << 28 | y << 24;
  for (std::uint32_t& word : table.second) word |= std::min(x, y) << 24;
  // Only some patterns have other positions for the second GPU.
  if (!table.otherFirst[0]) {
    std::copy_n(table.first, 3, table.otherFirst);
    std::copy_n(table.second, 3, table.otherSecond);
  }
  return table;
}

void setSinglePositions(RegisterShadow& shadow, std::uint32_t flags) {
  const bool grid16 = shadow[REG_TILE_CONFIG] & TILE_GRID_16;
  shadow[REG_SAMPLE_POSITIONS] = grid16 ? 0x78888888 : CENTERED_SAMPLES[0];
  shadow[REG_SAMPLE_POSITIONS + 4] = grid16 ? 0x08888888 : CENTERED_SAMPLES[1];
  if (!grid16 && shadow[REG_TILE_CONFIG] & TILE_MOVES_SAMPLES && flags & CHIP_FERRON) {
    shadow.change(REG_SAMPLE_POSITIONS, 0xFF000000, 0x55000000);
    shadow.change(REG_SAMPLE_POSITIONS + 4, 0xFF000000, 0x05000000);
  }
  std::copy_n(&shadow[REG_SAMPLE_POSITIONS], 2, shadow.secondGpuSamplePositions);
}
