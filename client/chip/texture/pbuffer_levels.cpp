// Addresses of the mipmap levels of a pbuffer that is also a texture.
#include <algorithm>
#include <bit>

#include "client/chip/texture/level_memory.h"
#include "client/context/chip/hook_routines.h"
#include "client/context/entry/draw_buf.h"

namespace {

struct Size {
  std::uint32_t width, height;
  std::uint32_t texels() const { return width * height; }
};

Size smallestLevel(std::uint32_t tileFlags, std::uint32_t bytes) {
  int width = 0, height = 0;
  __TavikGetMinTextureDims(tileFlags, bytes, &width, &height);
  return {static_cast<std::uint32_t>(width), static_cast<std::uint32_t>(height)};
}

Size atLeast(Size size, Size smallest) {
  return {std::max(size.width, smallest.width), std::max(size.height, smallest.height)};
}

constexpr std::uint32_t cubeFaces = 6;

}  // namespace

extern "C" {

std::uint32_t __TavikCalcTotalTextureSize(std::uint32_t bytes, std::uint32_t tileFlags, int cube, int mipmapped,
                                          int width, int height) {
  Size size{static_cast<std::uint32_t>(width), static_cast<std::uint32_t>(height)};
  const Size smallest = smallestLevel(tileFlags, bytes);
  std::uint32_t total = 0;
  for (int levels = mipmapped ? std::bit_width(size.width | size.height) : 1; levels--;) {
    total += atLeast(size, smallest).texels() * bytes * (cube ? cubeFaces : 1);
    size = {(size.width + 1) / 2, (size.height + 1) / 2};
  }
  return total;
}

void __TavikCalcMipMapParams(const MipMapLayoutRequest* request, MipMapLayout* layout) {
  const std::uint32_t bytes = request->bytesPerPixel, faces = request->cube ? cubeFaces : 1;
  Size smallest = smallestLevel(request->tileFlags, bytes);
  const auto levelSize = [&](int level) {
    return Size{static_cast<std::uint32_t>(request->width) >> level,
                static_cast<std::uint32_t>(request->height) >> level};
  };
  *layout = {};
  layout->tileFlags = request->tileFlags & ~(request->cube ? std::uint32_t{TILE_MACRO} : 0u);
  for (int level = 0; level < request->level; level++)
    layout->offset += atLeast(levelSize(level), smallest).texels() * bytes * faces;
  const auto asLevel = [](Size size) { return LevelSize{static_cast<int>(size.width), static_cast<int>(size.height)}; };
  if (!reachesMacroTile(asLevel(levelSize(request->level)), asLevel(smallest)))
    layout->tileFlags &= ~std::uint32_t{TILE_MACRO};
  if (layout->tileFlags & TILE_MACRO) smallest = {smallest.width * 8, smallest.height * 8};
  const Size size = atLeast(levelSize(request->level), smallest);
  const auto roundUp = [](std::uint32_t value, std::uint32_t unit) { return (value + unit - 1) / unit * unit; };
  const std::uint32_t width = roundUp(size.width, smallest.width), height = roundUp(size.height, smallest.height);
  layout->width = static_cast<std::int32_t>(width);
  layout->height = static_cast<std::int32_t>(height);
  if (request->cube) layout->offset += static_cast<std::uint32_t>(request->face) * width * height * bytes;
}

}  // extern "C"
