#include "client/chip/buffers/surface_registers.h"

namespace {

MemoryMappingParams mapping(const DrawBuf* buffer, std::uint32_t enable) {
  MemoryMappingParams words{};
  if (!buffer) return words;
  words = buffer->mapping;
  if (buffer->mapped) words.word[0] |= enable;
  return words;
}

}  // namespace

const TargetFormat targetFormats[38] = {
    {COLOR_NONE, OUTPUT_UNSIGNED},    {COLOR_NONE, OUTPUT_UNSIGNED},  {COLOR_NONE, OUTPUT_UNSIGNED},
    {COLOR_5_5_5_1, OUTPUT_UNSIGNED}, {COLOR_5_6_5, OUTPUT_UNSIGNED}, {COLOR_NONE, OUTPUT_UNSIGNED},
    {COLOR_32, OUTPUT_UNSIGNED},      {COLOR_8, OUTPUT_UNSIGNED},     {COLOR_8, OUTPUT_UNSIGNED},
    {COLOR_8, OUTPUT_UNSIGNED},       {COLOR_NONE, OUTPUT_UNSIGNED},  {COLOR_CODE_11, OUTPUT_UNSIGNED},
    {COLOR_CODE_12, OUTPUT_UNSIGNED}, {COLOR_NONE, OUTPUT_UNSIGNED},  {COLOR_32, OUTPUT_10_10_10_2},
    {COLOR_NONE, OUTPUT_UNSIGNED},    {COLOR_16, OUTPUT_16},          {COLOR_64, OUTPUT_16_16_16_16},
    {COLOR_32, OUTPUT_16_16},         {COLOR_16, OUTPUT_UNSIGNED},    {COLOR_16, OUTPUT_UNSIGNED},
    {COLOR_64, OUTPUT_HALF_4},        {COLOR_128, OUTPUT_FLOAT_4},    {COLOR_32, OUTPUT_UNSIGNED},
    {COLOR_64, OUTPUT_16_16_16_16},   {COLOR_32, OUTPUT_UNSIGNED},    {COLOR_NONE, OUTPUT_UNSIGNED},
    {COLOR_32, OUTPUT_UNSIGNED},      {COLOR_32, OUTPUT_UNSIGNED},    {COLOR_NONE, OUTPUT_UNSIGNED},
    {COLOR_32, OUTPUT_UNSIGNED},      {COLOR_NONE, OUTPUT_UNSIGNED},  {COLOR_16, OUTPUT_HALF_1},
    {COLOR_32, OUTPUT_FLOAT_1},       {COLOR_32, OUTPUT_HALF_2},      {COLOR_64, OUTPUT_FLOAT_2},
    {COLOR_16, OUTPUT_UNSIGNED},      {COLOR_32, OUTPUT_UNSIGNED}};

std::uint32_t surfaceOffset(const GLDrawable& drawable, const DrawBuf* buffer) {
  if (!buffer) return 0;
  if (!buffer->mapped) return buffer->chipAddress;
  return mappedOffset(buffer->chipAddress, drawable.chip.quisk);
}

std::uint32_t colorPitch(const GLDrawable& drawable, const DrawBuf* buffer) {
  if (!buffer) return 0;
  const bool bySample = drawable.multisampled() && buffer->multisampled;
  return (bySample ? buffer->samplePitch : buffer->pitchPixels) & COLOR_PITCH;
}

std::uint32_t colorFormatAndPitch(const GLDrawable& drawable, const DrawBuf* buffer) {
  if (!buffer) return 0;
  return colorPitch(drawable, buffer) | pitchTiling(buffer->tileFlags) |
         packField(COLOR_FORMAT, targetFormats[buffer->format].color);
}

std::uint32_t depthPitch(const DrawBuf* buffer) {
  if (!buffer) return 0;
  return ((buffer->multisampled ? buffer->samplePitch : buffer->pitchPixels) & DEPTH_PITCH) |
         pitchTiling(buffer->tileFlags);
}

MemoryMappingParams colorMapping(const DrawBuf* buffer) { return mapping(buffer, MAPPING_ENABLE | MAPPING_OF_COLORS); }
MemoryMappingParams depthMapping(const DrawBuf* buffer) { return mapping(buffer, MAPPING_ENABLE); }

std::uint32_t hiZOffset(const DrawBuf* buffer, std::uint32_t area, bool halved) {
  if (!buffer) return 0;
  const std::uint32_t offset = area ? buffer->hiZ.secondOffset : buffer->hiZ.chipOffset;
  return halved ? offset / 2 : offset;
}
