// Partitions the texture cache, so that units do not evict each other's texels. A part is a node of a binary tree: 1 is
// the whole cache, 2 and 3 are its halves, 4 to 7 its quarters, and so on.
#include <algorithm>
#include <bit>

#include "client/chip/texture_units.h"
#include "client/context/chip/register_fields.h"
#include "client/context/context.h"

namespace {

// Indexed by the number of units, which may share a part here.
constexpr std::uint8_t sharedParts[17][16] = {
    {},
    {},
    {},
    {2, 3},
    {2, 2, 3, 3},
    {2, 5, 3, 6, 4},
    {2, 2, 15, 14, 6, 7},
    {2, 5, 6, 7, 4, 6, 7},
    {4, 5, 6, 7, 4, 5, 6, 7},
    {4, 5, 6, 7, 4, 5, 6, 14, 15},
    {4, 5, 6, 7, 4, 5, 12, 13, 14, 15},
    {4, 5, 6, 7, 4, 10, 11, 12, 13, 14, 15},
    {4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15},
    {4, 5, 6, 14, 15, 8, 9, 10, 11, 12, 13, 14, 15},
    {4, 5, 12, 13, 14, 15, 8, 9, 10, 11, 12, 13, 14, 15},
    {4, 10, 11, 12, 13, 14, 15, 8, 9, 10, 11, 12, 13, 14, 15},
    {8, 9, 10, 11, 12, 13, 14, 15, 8, 9, 10, 11, 12, 13, 14, 15},
};

// A part for each unit: a power of two of equal parts, of which the last ones are halved for the remaining units.
std::uint32_t ownPart(int units, int place) {
  const int equal = int(std::bit_floor(unsigned(units))), whole = 2 * equal - units;
  return std::uint32_t(place < whole ? equal + place : 2 * (equal + whole) + place - whole);
}

bool anyTextureTwice(const ContextRecord* ctx, std::uint32_t units) {
  const TextureObject* seen[chipTextureUnits];
  int count = 0;
  for (; units; units &= units - 1) {
    const TextureObject* texture = ctx->texture.unit[std::countr_zero(units)].current;
    if (std::find(seen, seen + count, texture) != seen + count) return true;
    seen[count++] = texture;
  }
  return false;
}

}  // namespace

extern "C" void __TavikPartitionTexCache(ContextRecord* ctx, std::uint8_t hint) {
  RegisterShadow& shadow = ctx->chipContext.shadow;
  const auto set = [&shadow](int unit, std::uint32_t part) {
    shadow.change(REG_TEXTURE_FORMAT_1 + 4 * std::uint32_t(unit), TEXELS_CACHE_PART,
                  packField(TEXELS_CACHE_PART, part));
  };
  if (!(shadow.texEnable & ~1u)) return set(0, 0);
  const int count = std::popcount(shadow.texEnable);
  const bool shared = !hint && !anyTextureTwice(ctx, shadow.texEnable);
  int place = 0;
  for (std::uint32_t left = shadow.texEnable; left; left &= left - 1, ++place)
    set(std::countr_zero(left), shared ? sharedParts[count][place] : ownPart(count, place));
}
