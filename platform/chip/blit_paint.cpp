#include "platform/chip/blit_paint.h"

#include <cstring>
#include <type_traits>

#include "platform/chip/surface_ranges.h"
#include "platform/chip/units.h"

namespace chip {

namespace {

void combine(std::uint8_t operation, const std::byte* pattern, const std::byte* source, std::byte* destination,
             std::uint32_t bytes) {
  for (std::uint32_t i = 0; i < bytes; i += 8) {
    std::uint64_t p, s, d, result = 0;
    std::memcpy(&p, pattern + i, 8);
    std::memcpy(&s, source + i, 8);
    std::memcpy(&d, destination + i, 8);
    for (int row = 0; row < 8; ++row) {
      if (operation >> row & 1) result |= (row & 4 ? p : ~p) & (row & 2 ? s : ~s) & (row & 1 ? d : ~d);
    }
    std::memcpy(destination + i, &result, 8);
  }
}

}  // namespace

void BlitSurface::setLocation(const Registers& registers, std::uint32_t start, const Layout& tiles) {
  const SurfacePlace place = convertSurfaceRange(registers, start, tiles);
  address = place.address;
  layout = {place.tiling, tiles.pitch};
}

bool BlitSurface::map(Chip& chip, const Rectangle& part, MemoryView::Access access) {
  if (part.left < 0 || part.top < 0) return false;
  const Layout::Range range = layout.touched(part.left * pixelBytes, part.top, part.right * pixelBytes, part.bottom);
  if (address + range.end > std::uint64_t{1} << 32) return false;
  first = range.first;
  const std::uint64_t start = address + first, size = range.end - first;
  (access == MemoryView::readOnly ? finishBeforeReading : finishBeforeWriting)(chip, start, size);
  view = MemoryView(chip.memory, static_cast<std::uint32_t>(start), size, access);
  return static_cast<bool>(view);
}

void Painter::paint(std::uint32_t x, std::uint32_t y, std::uint32_t pixels, const std::byte* source,
                    const std::byte* pattern, const bool* keep) const {
  const std::uint32_t X = x * target.pixelBytes, bytes = pixels * target.pixelBytes;
  const auto store = [&](const std::byte* row) {
    target.layout.writeRow(target.view.data(), target.first, X, y, row, bytes);
  };
  constexpr std::uint8_t copySource = 0xCC, copyPattern = 0xF0;
  const std::byte* const copied = rasterOperation == copySource    ? source
                                  : rasterOperation == copyPattern ? pattern
                                                                   : nullptr;
  if (copied && allPlanes && !keep) return store(copied);

  alignas(8) PixelRow old, result;
  target.read(x, y, old.data(), pixels);
  std::memcpy(result.data(), copied ? copied : old.data(), bytes);
  if (!copied) combine(rasterOperation, pattern, source, result.data(), bytes);
  if (!allPlanes) {
    for (std::uint32_t i = 0; i < bytes; ++i) result[i] = (result[i] & planes[i]) | (old[i] & ~planes[i]);
  }
  if (keep) {
    for (std::uint32_t i = 0; i < pixels; ++i) {
      if (!keep[i]) continue;
      const std::size_t place = std::size_t{i} * target.pixelBytes;
      for (unsigned byte = 0; byte < target.pixelBytes; ++byte) result[place + byte] = old[place + byte];
    }
  }
  store(result.data());
}

void fillRow(PixelRow& row, std::uint32_t value, unsigned pixelBytes) {
  const auto fill = [&row, &value](auto size) {
    for (std::size_t i = 0; i + size <= row.size(); i += size) std::memcpy(&row[i], &value, size);
  };
  if (pixelBytes == 3) return fill(std::integral_constant<unsigned, 3>{});
  if (pixelBytes < 4) value = pixelBytes == 1 ? (value & 0xFF) * 0x01010101 : (value & 0xFFFF) * 0x10001;
  fill(std::integral_constant<unsigned, 4>{});
}

}  // namespace chip
