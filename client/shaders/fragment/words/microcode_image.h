// A whole program in the words of the first generation, as one block, and the optimiser for such programs. There is a
// second format with room for twice as much, whose programs become ones of the first when they are small enough.
#pragma once

#include "client/shaders/fragment/optimiser/psopt.h"
#include "client/shaders/fragment/words/word_format.h"

// `configuration`: bits 0-2 the number of levels less 1, bit 3 the first one has texture instructions. The last level
// always has the last level word.
struct TavikMicrocodeImage {
  std::uint32_t configuration, size, level[4];  // size: highest temporary
  std::uint32_t texture[32];
  std::uint32_t rgbAddress[64], alphaAddress[64], rgb[64], alpha[64];
};
static_assert(sizeof(TavikMicrocodeImage) == 294 * 4 && sizeof(InterpolatorBlock) == 17 * 4);

struct ExtendedInterpolatorBlock {
  std::uint32_t control;  // bits 0-4 the number of words less 1
  std::uint32_t word[32];
};
struct ExtendedMicrocodeImage {
  std::uint32_t configuration, size, level[8];
  std::uint32_t texture[64];
  std::uint64_t rgbAddress[128], alphaAddress[128];
  std::uint32_t rgb[128], alpha[128];
};
static_assert(sizeof(ExtendedMicrocodeImage) == 3368 && sizeof(ExtendedInterpolatorBlock) == 33 * 4);

struct PSOptImageInfo {
  std::uint32_t levels, inputs, textures, pairs;
  std::uint32_t units, unit[16];  // texture units in the order of their first use
};

enum PSOptPackError : std::uint32_t {
  PSOPT_PACK_REGISTERS = 0x80000002,
  PSOPT_PACK_INPUTS = 0x80000003,
  PSOPT_PACK_PAIRS = 0x80000004,
  PSOPT_PACK_TEXTURES = 0x80000005,
  PSOPT_PACK_LEVELS = 0x80000006,
};

extern "C" {
// Rewrites the program in place unless it fails. Flags 0 only fill `info`.
std::uint32_t tavikPixelShaderOptimizer(std::uint32_t flags, InterpolatorBlock* inputs, TavikMicrocodeImage* image,
                                        const KnownConstants* constants, PSOptContext* context, PSOptImageInfo* info);
std::uint32_t tavikPixelShaderOptimizer_EXP(std::uint32_t flags, ExtendedInterpolatorBlock* inputs,
                                            ExtendedMicrocodeImage* image, const KnownConstants* constants,
                                            PSOptContext* context, PSOptImageInfo* info);

// `record` says by its kind and imageIndex which instruction it is to hold.
void tavikPSOptInitDepend(DependRecord* record, const InterpolatorBlock* inputs, const TavikMicrocodeImage* image);
void tavikPSOptInitDepend_EXP(DependRecord* record, const ExtendedInterpolatorBlock* inputs,
                              const ExtendedMicrocodeImage* image);
// Writes every record to where it came from.
std::uint32_t tavikPSOptUpdateProgram(const DependGraph* graph, InterpolatorBlock* inputs, TavikMicrocodeImage* image);
std::uint32_t tavikPSOptUpdateProgram_EXP(const DependGraph* graph, ExtendedInterpolatorBlock* inputs,
                                          ExtendedMicrocodeImage* image);

// An extended program in the first format's words; one that does not fit is a PSOptPackError and writes nothing.
std::uint32_t tavikPSOptExpPack(const ExtendedInterpolatorBlock* inputs, const ExtendedMicrocodeImage* image,
                                InterpolatorBlock* tavikInputs, TavikMicrocodeImage* tavikImage);
}
