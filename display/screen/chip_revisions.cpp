// The meaning of a chip's two revision registers depends on the chip.
#include <cstring>
#include <span>

#include "display/pieces.h"

namespace {

constexpr std::uint32_t unknown = 255;

struct Ids {
  std::uint16_t first, last;
  constexpr Ids(int id = 0) : first(static_cast<std::uint16_t>(id)), last(first) {}
  constexpr Ids(int first, int last)
      : first(static_cast<std::uint16_t>(first)), last(static_cast<std::uint16_t>(last)) {}
};

enum External { ANY, ZERO, ZERO_OR_80 };  // required external revision

using Rule = std::uint32_t (*)(std::uint32_t external, std::uint32_t internal);

template <External wanted, std::uint32_t... codes>
std::uint32_t byInternal(std::uint32_t external, std::uint32_t internal) {
  constexpr std::uint32_t list[] = {codes...};
  const bool fits = wanted == ANY || external == 0 || (wanted == ZERO_OR_80 && external == 0x80);
  return fits && internal < std::size(list) ? list[internal] : unknown;
}
template <std::uint32_t code>
std::uint32_t always(std::uint32_t, std::uint32_t) {
  return code;
}
std::uint32_t byExternal(std::uint32_t external, std::uint32_t internal) {
  return internal == 0 && external < 3 ? external + 1 : unknown;
}
std::uint32_t workstation(std::uint32_t external, std::uint32_t internal) {
  if (internal == 0 && (external == 0x80 || external == 0x81)) return external;
  return byExternal(external, internal) == unknown ? unknown : external + 1;
}

struct Names {
  std::uint32_t code;
  const char* name;
};
constexpr Names usualNames[] = {{1, "A11"}, {2, "A12"}, {3, "A13"}, {128, "A11 Workstation"}, {129, "A12 Workstation"}};
constexpr Names firstNames[] = {{1, "A11"}, {2, "A21"}, {3, "A22"}, {4, "A23"}};
constexpr Names laterNames[] = {{2, "A11"}, {3, "A12"}, {4, "A13"}};

struct Row {
  Ids ids[20];
  Rule rule;
  std::span<const Names> names;  // empty: no names
};
constexpr Row rows[] = {
    {{{0x3150, 0x3154}, 0x3156, {0x3170, 0x3173}, {0x3E50, 0x3E57}, {0x3E70, 0x3E73}},
     byInternal<ZERO_OR_80, 1, 2, 3, 4>,
     firstNames},
    {{0x4137, 0x4237, 0x4337, 0x4437}, byInternal<ZERO, 1>, usualNames},
    {{{0x7834, 0x7835}}, byInternal<ZERO, 1>, {}},
    {{{0x4144, 0x414B}, {0x4E44, 0x4E49}, 0x4E4B, 0x5148, {0x514C, 0x514F}, 0x516D},
     byInternal<ZERO_OR_80, 1, 2, 3>,
     usualNames},
    {{0x4E4A}, byInternal<ZERO_OR_80, 1, 2, 3>, {}},
    {{{0x4150, 0x4157}, {0x4170, 0x4173}, {0x4E50, 0x4E57}, {0x4E70, 0x4E73}},
     byInternal<ZERO_OR_80, 1, unknown, unknown, unknown, 2, unknown, unknown, unknown, unknown, unknown, unknown,
                unknown, 3>,
     usualNames},
    {{0x4242}, always<3>, usualNames},
    {{{0x4964, 0x4967}, {0x496C, 0x496F}, {0x4C64, 0x4C67}, {0x4C6C, 0x4C6F}}, workstation, usualNames},
    {{{0x4A48, 0x4A50}, 0x4A54, 0x4B57}, byInternal<ANY, 1, 2>, usualNames},
    {{{0x4B48, 0x4B4C},
      {0x4B68, 0x4B6C},
      {0x5548, 0x5552},
      {0x5568, 0x5572},
      {0x5D48, 0x5D4A},
      {0x5D4C, 0x5D52},
      0x5D57,
      {0x5D68, 0x5D69},
      {0x5D6C, 0x5D72},
      0x5D77},
     byInternal<ZERO_OR_80, 1, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2>,
     usualNames},
    {{{0x5460, 0x5467}, {0x5470, 0x5473}, {0x5B60, 0x5B67}, {0x5B70, 0x5B73}},
     byInternal<ZERO_OR_80, 2, 3, 3, 4, 3>,
     laterNames},
    {{{0x564A, 0x564B}, {0x5652, 0x5653}, {0x5E48, 0x5E4D}, 0x5E4F}, byInternal<ZERO_OR_80, 1, 2>, usualNames},
    {{{0x5834, 0x5837}}, byInternal<ZERO, 1, 2>, usualNames},
    {{{0x5940, 0x5942},
      {0x5960, 0x5962},
      {0x5964, 0x5965},
      {0x596B, 0x596C},
      0x596F,
      0x5C41,
      0x5C43,
      0x5C47,
      0x5C61,
      0x5C63,
      0x5C67,
      0x5D44},
     byExternal,
     usualNames},
    {{{0x5954, 0x5955}, {0x5A41, 0x5A42}, {0x5A61, 0x5A62}}, always<1>, usualNames},
};

const Row* rowOf(std::uint32_t deviceId) {
  for (const Row& row : rows)
    for (const Ids* ids = row.ids; ids->first; ids++)
      if (ids->first <= deviceId && deviceId <= ids->last) return &row;
  return nullptr;
}

}  // namespace

extern "C" {

std::uint32_t asicHwRevID2chipRev(std::uint32_t deviceId, std::uint32_t extRev, std::uint32_t intRev) {
  const Row* row = rowOf(deviceId);
  return row ? row->rule(extRev, intRev) : unknown;
}

void chipRev2string(std::uint32_t deviceId, std::uint32_t revCode, char* buffer) {
  const Row* row = rowOf(deviceId);
  const char* text = row && !row->names.empty() ? "unknown" : "unknown ASIC";
  for (const Names& names : row ? row->names : std::span<const Names>{})
    if (names.code == revCode) text = names.name;
  std::strcpy(buffer, text);  // the longest has 15 characters
}
}
