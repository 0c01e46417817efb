// Assigns varyings to texture coordinate sets, when the code shows which of them are read. The chip interpolates eight
// sets of four components. As long as these suffice, each varying has its own register; otherwise small ones share
// registers, which costs moves. If neither the chip nor the CPU has enough registers, a later check rejects the program
// by its number of varying floats.
#include <algorithm>
#include <functional>

#include "client/context/shaders/varying_sets.h"
#include "client/shaders/glsl/linked_code.h"

namespace glsl {

namespace {

struct Place {
  std::int32_t number = -1;  // -1: the fragment shader does not read it
  std::array<std::uint8_t, 4> component = {0, 1, 2, 3};
};

// Indexed by the register number before packing, when each varying, array element and matrix column has its own.
using Places = std::vector<Place>;

std::vector<int> widthsOf(const SymbolMap& varyings) {
  std::vector<int> widths;
  for (const auto& [name, symbol] : varyings) {
    if (symbol.GetFreq() != FREQ_VARYING) continue;
    const auto first = static_cast<std::size_t>(symbol.GetRegId()),
               end = first + static_cast<std::size_t>(symbol.GetRegisterUsed());
    if (widths.size() < end) widths.resize(end);
    std::fill(widths.begin() + static_cast<std::ptrdiff_t>(first), widths.begin() + static_cast<std::ptrdiff_t>(end),
              componentsOf(symbol.GetType().dimension));
  }
  return widths;
}

// Number of texture coordinate sets that the built-in varyings leave for the shaders' own.
unsigned freeSets(const LinkedStage& fragment, const StageCode& vertex) {
  Tokens inputs = {ilVersionToken, ilFragmentHeader};
  inputs.insert(inputs.end(), fragment.declarations.begin(), fragment.declarations.end());
  VaryingUse written;
  for (const LinkedInstruction& i : vertex.code)
    if (i.parts().destinations && i.destination.type == IL_REG_TEXCOORD)
      written.named |= static_cast<std::uint8_t>(1u << i.destination.number);
  VaryingUse use = linkedVaryings(written, varyingUse(inputs));
  use.generics = 0xFFFF;  // the maximum; only some of them get a set
  const VaryingSets sets = assignVaryingSets(use);
  return static_cast<unsigned>(std::ranges::count_if(sets.generic, [](int set) { return set >= 0; }));
}

// Assigns registers. If varyings must share them, the widest come first, each in the emptiest register, which finds a
// packing if there is one. False: there are too few registers.
bool share(std::vector<std::size_t> varyings, const std::vector<int>& widths, unsigned registers, Places& places) {
  std::vector<int> taken(registers);
  if (varyings.size() > registers)
    std::ranges::stable_sort(varyings, std::greater(), [&](std::size_t varying) { return widths[varying]; });
  for (const std::size_t varying : varyings) {
    const auto maximum = std::ranges::min_element(taken);
    const int width = widths[varying];
    if (maximum == taken.end() || *maximum + width > 4) return false;
    Place& place = places[varying];
    place.number = static_cast<std::int32_t>(maximum - taken.begin());
    // The chip's fragment stage can read .wz directly, but not .zw.
    const bool backwards = *maximum && width == 2;
    for (int c = 0; c < 4; ++c) {
      const int component = std::min(c, width - 1);
      place.component[static_cast<std::size_t>(c)] =
          static_cast<std::uint8_t>(backwards ? 3 - component : *maximum + component);
    }
    *maximum += width;
  }
  return true;
}

void readFrom(const Places& places, LinkedOperand& source) {
  const Place& place = places[static_cast<std::size_t>(source.number)];
  source.number = place.number;
  std::uint32_t modifier = source.modifier;
  for (unsigned lane = 0; lane < 4; ++lane)
    if (const std::uint32_t select = ilSelectOf(modifier, lane); select <= IL_W)
      modifier = (modifier & ~(7u << 4 * lane)) | std::uint32_t{place.component[select]} << 4 * lane;
  source.modifier = modifier;
}

// Redirects a move that writes a varying in the vertex stage to its new register.
void moveTo(const Places& places, LinkedInstruction& move) {
  const Place& place = places[static_cast<std::size_t>(move.destination.number)];
  const std::uint32_t written = componentsWritten(move.destination.modifier), from = move.sources[0].modifier;
  std::uint32_t mask = 0, modifier = from;
  for (unsigned c = 0; c < 4; ++c) {
    if (!(written >> c & 1)) continue;
    const unsigned to = place.component[c];
    mask |= 1u << to;
    modifier = (modifier & ~(15u << 4 * to)) | (from >> 4 * c & 15u) << 4 * to;
  }
  move.destination.number = place.number;
  move.destination.modifier = ilWriteMask(mask);
  move.sources[0].modifier = modifier;
}

bool isGeneric(const LinkedOperand& o) { return o.type == IL_REG_GENERIC && o.number >= 0; }

}  // namespace

void copyAddressedVaryings(StageCode& stage, const SymbolMap& varyings) {
  std::vector<LinkedInstruction> copies;
  for (const auto& [name, symbol] : varyings) {
    if (symbol.GetFreq() != FREQ_VARYING || !symbol.GetIsArray()) continue;
    const std::int32_t first = symbol.GetRegId(), count = symbol.GetRegisterUsed();
    std::int32_t copy = -1;
    for (LinkedInstruction& i : stage.code)
      for (LinkedOperand& source : i.read()) {
        if (!isGeneric(source) || source.address < 0 || source.number < first || source.number >= first + count)
          continue;
        if (copy < 0) copy = stage.newRow(count);
        source.type = IL_REG_TEMP;
        source.number += copy - first;
      }
    const std::uint32_t all = ilWriteMask((1u << componentsOf(symbol.GetType().dimension)) - 1);
    for (std::int32_t r = 0; r < count && copy >= 0; ++r)
      copies.push_back({.token = IL_MOV,
                        .destination = {IL_REG_TEMP, copy + r, all},
                        .sources = {{IL_REG_GENERIC, first + r, ilIdentitySelect}}});
  }
  stage.code.insert(stage.code.begin(), copies.begin(), copies.end());
}

void placeVaryings(LinkedStage& vertex, StageCode& vertexCode, LinkedStage& fragment, StageCode& fragmentCode) {
  const std::vector<int> widths = widthsOf(fragment.varyings);
  Places places(widths.size());
  std::vector<bool> isRead(widths.size());
  for (const LinkedInstruction& i : fragmentCode.code)
    for (const LinkedOperand& source : i.read())
      if (isGeneric(source)) isRead[static_cast<std::size_t>(source.number)] = true;
  std::vector<std::size_t> read;
  for (std::size_t varying = 0; varying < widths.size(); ++varying)
    if (isRead[varying]) read.push_back(varying);
  if (!share(read, widths, freeSets(fragment, vertexCode), places) && !share(read, widths, maxGenericVaryings, places))
    for (std::size_t i = 0; i < read.size(); ++i) places[read[i]] = {static_cast<std::int32_t>(i)};

  for (LinkedInstruction& i : fragmentCode.code)
    for (LinkedOperand& source : i.read())
      if (isGeneric(source)) readFrom(places, source);
  std::erase_if(vertexCode.code, [&](const LinkedInstruction& i) {
    return i.parts().destinations && isGeneric(i.destination) &&
           places[static_cast<std::size_t>(i.destination.number)].number < 0;
  });
  for (LinkedInstruction& i : vertexCode.code)
    if (i.parts().destinations && isGeneric(i.destination)) moveTo(places, i);
  std::int32_t registers = 0;
  for (const Place& place : places) registers = std::max(registers, place.number + 1);
  declareVaryings(vertex, fragment, registers);
}

}  // namespace glsl
