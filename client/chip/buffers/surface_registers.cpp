#include "client/chip/buffers/surface_registers.h"

namespace {

// Bit 16: macro tiled. Bits 17 and 18: 1 micro tiled, 2 with square tiles.
std::uint32_t tilingBits(const DrawBuf& buffer) {
  const std::uint32_t micro = buffer.tileFlags & TILE_MICRO_SQUARE ? 2 : buffer.tileFlags & TILE_MICRO ? 1 : 0;
  return (buffer.tileFlags & TILE_MACRO ? 1u << 16 : 0) | micro << 17;
}

MemoryMappingParams mapping(const DrawBuf* buffer, std::uint32_t enable) {
  MemoryMappingParams words{};
  if (!buffer) return words;
  words = buffer->mapping;
  if (buffer->mapped) words.word[0] |= enable;
  return words;
}

}  // namespace

const TargetFormat targetFormats[38] = {
    {15, 0}, {15, 0},  {15, 0},  {3, 0},  {4, 0},  {15, 0},  {6, 0},  {9, 0},  {9, 0}, {9, 0},
    {15, 0}, {11, 0},  {12, 0},  {15, 0}, {6, 13}, {15, 0},  {13, 3}, {10, 5}, {6, 4}, {13, 0},
    {13, 0}, {10, 18}, {7, 21},  {6, 0},  {10, 5}, {6, 0},   {15, 0}, {6, 0},  {6, 0}, {15, 0},
    {6, 0},  {15, 0},  {13, 16}, {6, 19}, {6, 17}, {10, 20}, {13, 0}, {6, 0},
};

std::uint32_t surfaceOffset(const GLDrawable& drawable, const DrawBuf* buffer) {
  if (!buffer) return 0;
  if (!buffer->mapped) return buffer->chipAddress;
  return buffer->chipAddress >> (drawable.chip.quisk ? 6 : 11);
}

std::uint32_t colorPitch(const GLDrawable& drawable, const DrawBuf* buffer) {
  if (!buffer) return 0;
  const bool bySample = drawable.multisampled() && buffer->multisampled;
  return (bySample ? buffer->samplePitch : buffer->pitchPixels) & colorPitchBits;
}

std::uint32_t colorFormatAndPitch(const GLDrawable& drawable, const DrawBuf* buffer) {
  if (!buffer) return 0;
  return colorPitch(drawable, buffer) | tilingBits(*buffer) | targetFormats[buffer->format].color << 21;
}

std::uint32_t depthPitch(const DrawBuf* buffer) {
  if (!buffer) return 0;
  return ((buffer->multisampled ? buffer->samplePitch : buffer->pitchPixels) & depthPitchBits) | tilingBits(*buffer);
}

MemoryMappingParams colorMapping(const DrawBuf* buffer) { return mapping(buffer, 3); }
MemoryMappingParams depthMapping(const DrawBuf* buffer) { return mapping(buffer, 1); }

std::uint32_t hiZOffset(const DrawBuf* buffer, std::uint32_t area, bool halved) {
  if (!buffer) return 0;
  const std::uint32_t offset = area ? buffer->hiZ.secondOffset : buffer->hiZ.chipOffset;
  return halved ? offset / 2 : offset;
}
