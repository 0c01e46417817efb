// Drawables with several samples a pixel.
#pragma once

#include "client/context/chip/chip_drawable.h"
#include "client/context/chip/shadow.h"

// The place of 2, 4 and 6 samples in the tables.
constexpr unsigned samplePattern(unsigned samples) { return samples < 2 ? 0 : samples / 2 - 1; }

constexpr std::uint32_t multisampleWord(unsigned samples) {
  constexpr std::uint32_t codes[] = {0, 2, 3};
  return samples < 2 ? 0 : 1 | codes[samplePattern(samples)] << 1;
}

// REG_COLOR_CONTROL: colour masks are looked at, and cleared blocks may be written as such.
constexpr std::uint32_t COLOR_MASK_CLEARS = 0x200, COLOR_MASK_READS = 0x400, colorMaskBits = 0x600;

struct ColorMaskWords {
  std::uint32_t offset, pitch, enable;
};

std::uint32_t packedClearColor(const float color[4]);

extern "C" {
// Which samples of a quad's pixels are drawn. `masked`: `value` of them, or the others.
std::uint32_t Screendoor(unsigned samples, bool masked, float value, bool invert);
std::uint32_t* __TavikUpdateMultisampleRegs(std::uint32_t* out, const GLDrawable* drawable, unsigned samples,
                                            const ColorMaskWords& masks);
std::uint32_t* __TavikResolveMultisampledColorBuffer(GLDrawable* drawable, std::uint32_t* out, BlitRequest* request);

// The groups of samples, alpha test and blending depend on each other: each calls this, so that those that have to
// follow run too, whichever road validates.
void __TavikValidateMultisample(ContextRecord* ctx);

// Colour masks: a multisampled buffer that was cleared as a whole holds only marks, until it is drawn to.
void __TavikClearCMask(ContextRecord* ctx, DrawBuf* buffer);
std::uint32_t* __TavikWriteCMaskClear(const GLDrawable* drawable, DrawBuf* buffer, std::uint32_t* out);
void __TavikUpdateCMaskFastClear(ContextRecord* ctx);
}
