#include <algorithm>
#include <initializer_list>

#include "client/context/chip/packets.h"
#include "client/shaders/fragment/program.h"

namespace {

constexpr std::uint32_t bankRegister = 0x46B8, extendedStore = 0x10;  // bits 0 to 3 select a bank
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
    if (extended) out = writeRegister(out, bankRegister, extendedStore | (bank & 15));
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
  layout->codeOffset = ((pairs - 1) & 63) << 6 | (textures & 31) << 18 | textures >> 5 << 28;
  if (extended) {
    code.highAlu = (code.highAlu & ~0x38u) | ((pairs - 1) >> 6 & 7) << 3;
    out = writeRegister(out, 0x46BC, code.highAlu);
  }
  out = writeRegisters(out, 0x4600, {code.configuration, code.size, layout->codeOffset});
  out = writeRegister(out, 0x46B4, 1);
  out = writeRegisters(out, 0x4610, code.level, 4);
  out = writeRegisters(out, REG_RASTER_COUNT, {output.countWord, output.interpolators.control});
  out = writeRegisters(out, REG_ROUTES, output.interpolators.word, output.interpolators.count());
  out = writeRegisters(out, REG_RASTER_BLOCK, output.controlWords, interpolatorCount);
  if (extended) {
    out = writeBanks(out, pairs, pairsPerBank, true,
                     {{0x48C0, code.rgb},
                      {0x46C0, code.rgbAddress},
                      {0x49C0, code.alpha},
                      {0x47C0, code.alphaAddress},
                      {0x4AC0, code.extension}});
  } else {
    out =
        writeBanks(out, pairs, pairsPerBank, false,
                   {{0x48C0, code.rgb}, {0x46C0, code.rgbAddress}, {0x49C0, code.alpha}, {0x47C0, code.alphaAddress}});
  }
  return writeBanks(out, textures, texturesPerBank, extended, {{0x4620, code.texture}});
}
