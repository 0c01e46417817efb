// Computes the PLL values for a chosen clock. Clocks are in units of 10 kHz.
#include "display/dolm/init_tables.h"

namespace {

constexpr std::uint32_t tagOfSteppedMemory = 0x31444744;

// The feedback divider. If the BIOS has no reference clock, the usual crystal is assumed.
std::uint32_t feedback(DolmContext* context, std::uint32_t block, std::uint32_t clock, std::uint32_t post) {
  constexpr std::uint32_t referenceAt = 14, dividerAt = 16, usualReference = 2950, usualDivider = 65;
  const BiosReader bios(context);
  const std::uint32_t reference = bios.half(block + referenceAt), divider = bios.half(block + dividerAt);
  const std::uint64_t scaled = std::uint64_t{divider ? divider : usualDivider} * clock << post;
  return static_cast<std::uint32_t>(scaled / (reference ? reference : usualReference) / 2) & 0xFF;
}

}  // namespace

extern "C" {

// Exponent of the post divider; the register value is one more.
std::uint32_t Sorvandolm_usCalculatePostDiv(std::uint32_t clock) {
  constexpr std::uint32_t slowest = 20000;
  std::uint32_t post = 0;
  for (; clock <= slowest && post <= 3; clock *= 2) post++;
  return post;
}

// Range of the oscillator, for bits 11 to 13 of the PLL's control register.
std::uint32_t Sorvandolm_ulCalculatePllCntl(std::uint32_t clock, std::uint32_t post) {
  constexpr std::uint32_t fast = 30000;
  const std::uint64_t oscillator = post == 4 ? std::uint64_t{clock} * 12 : std::uint64_t{clock} << post;
  return (oscillator >= fast ? 7 : 4) << 11;
}

std::uint32_t Sorvandolm_bQueryMemStep(DolmContext* context) { return context->asic.memoryTag == tagOfSteppedMemory; }

void Lumodolm_vCalculateEngineClock(DolmContext* context, std::uint32_t block, std::uint32_t clock, ChosenClocks* out) {
  const std::uint32_t post = Sorvandolm_usCalculatePostDiv(clock);
  out->enginePost = post + 1;
  out->engineControl = Sorvandolm_ulCalculatePllCntl(clock, post);
  out->dividers = (out->dividers & ~0xFF0000u) | feedback(context, block, clock, post) << 16;
}

void Lumodolm_vCalculateMemoryClock(DolmContext* context, std::uint32_t block, std::uint32_t clock, ChosenClocks* out) {
  const std::uint32_t post = Sorvandolm_usCalculatePostDiv(clock);
  const bool stepped = Sorvandolm_bQueryMemStep(context);
  const std::uint32_t inner = stepped ? post : post + 1;
  out->memoryPost = (inner << 4 | (post + 1)) * 0x101;
  out->memoryControl = Sorvandolm_ulCalculatePllCntl(clock, post);
  out->dividers = (out->dividers & ~0xFF00u) | feedback(context, block, clock, post) << 8;
  out->refresh = static_cast<std::uint32_t>(std::uint64_t{clock} * 1562 / (stepped ? 1280000 : 640000)) & 0xFF;
}
}
