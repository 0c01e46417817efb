#include <algorithm>
#include <initializer_list>

#include "client/context/chip/packets.h"
#include "client/context/chip/register_fields.h"
#include "client/context/chip/registers.h"
#include "client/shaders/fragment/program.h"

namespace {

constexpr std::uint32_t pairsPerBank = 64, texturesPerBank = 32;

struct Store {
  std::uint32_t address;
  const std::uint32_t* words;
};

// All banks are written through the same registers.
std::uint32_t* writeBanks(std::uint32_t* out, std::uint32_t count, std::uint32_t perBank, bool extended,
                          std::initializer_list<Store> stores) {
  for (std::uint32_t bank = 0, done = 0; done < count; ++bank) {
    const std::uint32_t now = std::min(count - done, perBank);
    if (extended) out = writeRegister(out, REG_PROGRAM_PAGE, PROGRAM_LARGER_STORES | (bank & PROGRAM_PAGE));
    for (const Store& store : stores) out = writeRegisters(out, store.address, store.words + done, now);
    done += now;
  }
  return out;
}

}  // namespace

std::uint32_t* __TavikEmitPixelShaderRegisters(std::uint32_t* out, CompiledLayout* layout, int extended) {
  // A count of 0 would wrap in the packet's header.
  if (!layout->aluCount) return out;
  TavikMicrocodeRecord& code = layout->tavik;
  const OutputLayoutBlock& output = layout->output;
  const std::uint32_t pairs = layout->aluCount, textures = layout->texCount;
  // In REG_PROGRAM_BASE, the number of pairs is less 1, but that of texture instructions is not. The chip ignores the
  // latter: it reads the numbers of each level in REG_PROGRAM_LEVELS.
  layout->codeOffset = packField(PROGRAM_PAIRS, (pairs - 1) & 63) | packField(PROGRAM_TEXTURES, textures & 31) |
                       packField(PROGRAM_TEXTURES_HIGH, textures >> 5 & 15);
  if (extended) {
    code.highAlu = (code.highAlu & ~0x38u) | ((pairs - 1) >> 6 & 7) << 3;
    out = writeRegister(out, REG_PROGRAM_HIGH, code.highAlu);
  }
  out = writeRegisters(out, REG_PROGRAM, {code.configuration, code.size, layout->codeOffset});
  out = writeRegister(out, REG_PROGRAM_DEPTH, PROGRAM_DEPTH_FRACTIONS);
  out = writeRegisters(out, REG_PROGRAM_LEVELS, code.level, 4);
  out = writeRegisters(out, REG_RASTER_COUNT, {output.countWord, output.interpolators.control});
  out = writeRegisters(out, REG_ROUTES, output.interpolators.word, output.interpolators.count());
  out = writeRegisters(out, REG_RASTER_BLOCK, output.controlWords, interpolatorCount);
  if (extended) {
    out = writeBanks(out, pairs, pairsPerBank, true,
                     {{REG_PROGRAM_RGB, code.rgb},
                      {REG_PROGRAM_RGB_ADDRESS, code.rgbAddress},
                      {REG_PROGRAM_ALPHA, code.alpha},
                      {REG_PROGRAM_ALPHA_ADDRESS, code.alphaAddress},
                      {REG_PROGRAM_EXTENSION, code.extension}});
  } else {
    out = writeBanks(out, pairs, pairsPerBank, false,
                     {{REG_PROGRAM_RGB, code.rgb},
                      {REG_PROGRAM_RGB_ADDRESS, code.rgbAddress},
                      {REG_PROGRAM_ALPHA, code.alpha},
                      {REG_PROGRAM_ALPHA_ADDRESS, code.alphaAddress}});
  }
  return writeBanks(out, textures, texturesPerBank, extended, {{REG_PROGRAM_TEXTURE, code.texture}});
}
