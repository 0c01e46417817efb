// Multisampled drawables.
#pragma once

#include "client/context/chip/chip_drawable.h"
#include "client/context/chip/register_fields.h"
#include "client/context/chip/shadow.h"

// Table index for 2, 4 and 6 samples.
constexpr unsigned samplePattern(unsigned samples) { return samples < 2 ? 0 : samples / 2 - 1; }

constexpr std::uint32_t multisampleWord(unsigned samples) {
  constexpr std::uint32_t codes[] = {0, 2, 3};
  return samples < 2 ? 0 : MULTISAMPLE_ENABLE | packField(MULTISAMPLE_CODE, codes[samplePattern(samples)]);
}

struct ColorMaskWords {
  std::uint32_t offset, pitch, enable;
};

std::uint32_t packedClearColor(const float color[4]);

extern "C" {
// The samples that are drawn in a quad's pixels. `masked`: the fraction `value` of them, or with `invert` the others.
std::uint32_t Screendoor(unsigned samples, bool masked, float value, bool invert);
std::uint32_t* __TavikUpdateMultisampleRegs(std::uint32_t* out, const GLDrawable* drawable, unsigned samples,
                                            const ColorMaskWords& masks);
std::uint32_t* __TavikResolveMultisampledColorBuffer(GLDrawable* drawable, std::uint32_t* out, BlitRequest* request);

// The state groups of multisampling, alpha test and blending depend on each other. Each calls this to queue those that
// must run after it, so that this works on every path that validates.
void __TavikValidateMultisample(ContextRecord* ctx);

// Fast clear of multisampled buffers: only the flags of their blocks (colour masks) are written, not the samples.
void __TavikClearCMask(ContextRecord* ctx, DrawBuf* buffer);
std::uint32_t* __TavikWriteCMaskClear(const GLDrawable* drawable, DrawBuf* buffer, std::uint32_t* out);
void __TavikUpdateCMaskFastClear(ContextRecord* ctx);
}
