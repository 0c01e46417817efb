// One row per converter: name, type and number of a source pixel's elements, type and number of a destination pixel's
// elements, and their values. c is the source pixel; b, g, r and a are its elements in a surface with blue first.
// Nothing calls those from LA, BGR, RGBA and RGB with 8 bits: the surfaces that are read have other formats.
#pragma once

#include "client/pixel/image_load.h"

#define COLOR_LOADERS(LOAD, source, sourceElement, target, element, convert)                                           \
  LOAD(BGRA_##source##_to_RGBA_##target, sourceElement, 4, element, 4, convert(r), convert(g), convert(b), convert(a)) \
  LOAD(BGRA_##source##_to_BGRA_##target, sourceElement, 4, element, 4, convert(b), convert(g), convert(r), convert(a)) \
  LOAD(BGRA_##source##_to_RGB_##target, sourceElement, 4, element, 3, convert(r), convert(g), convert(b))              \
  LOAD(BGRA_##source##_to_BGR_##target, sourceElement, 4, element, 3, convert(b), convert(g), convert(r))

#define IMAGE_LOADERS(LOAD)                                                                                          \
  COLOR_LOADERS(LOAD, UB, std::uint8_t, UB, std::uint8_t, same)                                                      \
  COLOR_LOADERS(LOAD, UB, std::uint8_t, B, std::uint8_t, half)                                                       \
  COLOR_LOADERS(LOAD, UB, std::uint8_t, FLOAT, float, toFloat)                                                       \
  COLOR_LOADERS(LOAD, US, std::uint16_t, US, std::uint16_t, same)                                                    \
  COLOR_LOADERS(LOAD, US, std::uint16_t, S, std::uint16_t, half)                                                     \
  COLOR_LOADERS(LOAD, US, std::uint16_t, UI, std::uint32_t, widen)                                                   \
  COLOR_LOADERS(LOAD, US, std::uint16_t, I, std::uint32_t, halfOfWide)                                               \
  COLOR_LOADERS(LOAD, FLOAT, float, FLOAT, float, same)                                                              \
  LOAD(RED_UB_to_RED_UB, std::uint8_t, 1, std::uint8_t, 1, c[0])                                                     \
  LOAD(RED_UB_to_RED_B, std::uint8_t, 1, std::uint8_t, 1, half(c[0]))                                                \
  LOAD(RED_US_to_RED_US, std::uint16_t, 1, std::uint16_t, 1, c[0])                                                   \
  LOAD(RED_US_to_RED_S, std::uint16_t, 1, std::uint16_t, 1, half(c[0]))                                              \
  LOAD(RED_US_to_RED_UI, std::uint16_t, 1, std::uint32_t, 1, widen(c[0]))                                            \
  LOAD(RED_US_to_RED_I, std::uint16_t, 1, std::uint32_t, 1, halfOfWide(c[0]))                                        \
  LOAD(RED_FLOAT_to_RED_FLOAT, float, 1, float, 1, c[0])                                                             \
  LOAD(RGB_US565_to_RGB_565, std::uint16_t, 1, std::uint16_t, 1, c[0])                                               \
  LOAD(LA_UB_to_LA_UB, std::uint8_t, 2, std::uint8_t, 2, c[0], c[1])                                                 \
  LOAD(LA_US_to_LA_US, std::uint16_t, 2, std::uint16_t, 2, c[0], c[1])                                               \
  LOAD(LA_FLOAT_to_LA_FLOAT, float, 2, float, 2, c[0], c[1])                                                         \
  LOAD(BGR_UB_to_BGRA_UB, std::uint8_t, 3, std::uint8_t, 4, c[0], c[1], c[2], 255)                                   \
  LOAD(RGB_UB_to_BGRA_UB, std::uint8_t, 3, std::uint8_t, 4, c[2], c[1], c[0], 255)                                   \
  LOAD(BGRA_UB_to_RGB_332, std::uint8_t, 4, std::uint8_t, 1, (r & 0xE0) | (g >> 3 & 0x1C) | b >> 6)                  \
  LOAD(BGRA_UB_to_BGR_332, std::uint8_t, 4, std::uint8_t, 1, (b & 0xE0) | (g >> 3 & 0x1C) | r >> 6)                  \
  LOAD(BGRA_UB_to_RGB_233R, std::uint8_t, 4, std::uint8_t, 1, r >> 5 | (g >> 2 & 0x38) | (b & 0xC0))                 \
  LOAD(BGRA_UB_to_BGR_233R, std::uint8_t, 4, std::uint8_t, 1, b >> 5 | (g >> 2 & 0x38) | (r & 0xC0))                 \
  LOAD(BGRA_UB_to_RGB_565R, std::uint8_t, 4, std::uint16_t, 1, b >> 3 << 11 | g >> 2 << 5 | r >> 3)                  \
  LOAD(BGRA_UB_to_BGR_565, std::uint8_t, 4, std::uint16_t, 1, b >> 3 << 11 | g >> 2 << 5 | r >> 3)                   \
  LOAD(BGRA_UB_to_BGR_565R, std::uint8_t, 4, std::uint16_t, 1, r >> 3 << 11 | g >> 2 << 5 | b >> 3)                  \
  LOAD(BGRA_UB_to_RGBA_4444R, std::uint8_t, 4, std::uint16_t, 1, a >> 4 << 12 | b >> 4 << 8 | g >> 4 << 4 | r >> 4)  \
  LOAD(BGRA_UB_to_BGRA_4444R, std::uint8_t, 4, std::uint16_t, 1, a >> 4 << 12 | r >> 4 << 8 | g >> 4 << 4 | b >> 4)  \
  LOAD(BGRA_UB_to_BGRA_4444, std::uint8_t, 4, std::uint16_t, 1, b >> 4 << 12 | g >> 4 << 8 | r >> 4 << 4 | a >> 4)   \
  LOAD(BGRA_UB_to_RGBA_5551, std::uint8_t, 4, std::uint16_t, 1, r >> 3 << 11 | g >> 3 << 6 | b >> 3 << 1 | a >> 7)   \
  LOAD(BGRA_UB_to_BGRA_5551, std::uint8_t, 4, std::uint16_t, 1, b >> 3 << 11 | g >> 3 << 6 | r >> 3 << 1 | a >> 7)   \
  LOAD(BGRA_UB_to_RGBA_1555R, std::uint8_t, 4, std::uint16_t, 1, a >> 7 << 15 | b >> 3 << 10 | g >> 3 << 5 | r >> 3) \
  LOAD(BGRA_UB_to_BGRA_1555R, std::uint8_t, 4, std::uint16_t, 1, a >> 7 << 15 | r >> 3 << 10 | g >> 3 << 5 | b >> 3) \
  LOAD(BGRA_UB_to_RGBA_8888R, std::uint8_t, 4, std::uint32_t, 1, a << 24 | b << 16 | g << 8 | r)                     \
  LOAD(BGRA_UB_to_BGRA_8888, std::uint8_t, 4, std::uint32_t, 1, b << 24 | g << 16 | r << 8 | a)                      \
  LOAD(BGRA_UB_to_BGRA_8888R, std::uint8_t, 4, std::uint32_t, 1, a << 24 | r << 16 | g << 8 | b)                     \
  LOAD(BGRA_US_to_RGBA_1010102, std::uint16_t, 4, std::uint32_t, 1,                                                  \
       r >> 6 << 22 | g >> 6 << 12 | b >> 6 << 2 | a >> 14)                                                          \
  LOAD(BGRA_US_to_BGRA_1010102, std::uint16_t, 4, std::uint32_t, 1,                                                  \
       b >> 6 << 22 | g >> 6 << 12 | r >> 6 << 2 | a >> 14)                                                          \
  LOAD(BGRA_US_to_RGBA_2101010R, std::uint16_t, 4, std::uint32_t, 1,                                                 \
       a >> 14 << 30 | b >> 6 << 20 | g >> 6 << 10 | r >> 6)                                                         \
  LOAD(BGRA_US_to_BGRA_2101010R, std::uint16_t, 4, std::uint32_t, 1,                                                 \
       a >> 14 << 30 | r >> 6 << 20 | g >> 6 << 10 | b >> 6)                                                         \
  LOAD(DEPTH24_to_DEPTH_UB, std::uint32_t, 1, std::uint8_t, 1, c[0] >> 24)                                           \
  LOAD(DEPTH24_to_DEPTH_B, std::uint32_t, 1, std::uint8_t, 1, c[0] >> 25)                                            \
  LOAD(DEPTH24_to_DEPTH_US, std::uint32_t, 1, std::uint16_t, 1, c[0] >> 16)                                          \
  LOAD(DEPTH24_to_DEPTH_S, std::uint32_t, 1, std::uint16_t, 1, c[0] >> 17)                                           \
  LOAD(DEPTH24_to_DEPTH_UI, std::uint32_t, 1, std::uint32_t, 1, c[0] & 0xFFFFFF00)                                   \
  LOAD(DEPTH24_to_DEPTH_I, std::uint32_t, 1, std::uint32_t, 1, (c[0] & 0xFFFFFF00) >> 1)                             \
  LOAD(DEPTH24_to_DEPTH_FLOAT, std::uint32_t, 1, float, 1, float(c[0] >> 8) * 0x1.000002p-24f)                       \
  LOAD(STENCIL_to_STENCIL_UB, std::uint8_t, 1, std::uint8_t, 1, c[0])                                                \
  LOAD(STENCIL_to_STENCIL_B, std::uint8_t, 1, std::uint8_t, 1, c[0] & 0x7F)                                          \
  LOAD(STENCIL_to_STENCIL_US, std::uint8_t, 1, std::uint16_t, 1, c[0])                                               \
  LOAD(STENCIL_to_STENCIL_S, std::uint8_t, 1, std::uint16_t, 1, c[0])                                                \
  LOAD(STENCIL_to_STENCIL_UI, std::uint8_t, 1, std::uint32_t, 1, c[0])                                               \
  LOAD(STENCIL_to_STENCIL_I, std::uint8_t, 1, std::uint32_t, 1, c[0])                                                \
  LOAD(STENCIL_to_STENCIL_FLOAT, float, 1, float, 1, c[0])

// With the scales and biases of pixel transfer: for each destination element the channel's table and the source
// element.
#define SCALED_LOADERS(LOAD)                                                   \
  LOAD(BGRA_UB_to_RGBA_UB, 4, red[c[2]], green[c[1]], blue[c[0]], alpha[c[3]]) \
  LOAD(BGRA_UB_to_BGRA_UB, 4, blue[c[0]], green[c[1]], red[c[2]], alpha[c[3]]) \
  LOAD(BGRA_UB_to_RGB_UB, 3, red[c[2]], green[c[1]], blue[c[0]])               \
  LOAD(BGRA_UB_to_BGR_UB, 3, blue[c[0]], green[c[1]], red[c[2]])               \
  LOAD(RGBA_UB_to_BGRA_UB, 4, blue[c[2]], green[c[1]], red[c[0]], alpha[c[3]]) \
  LOAD(RGB_UB_to_BGRA_UB, 4, blue[c[2]], green[c[1]], red[c[0]], 255)          \
  LOAD(BGR_UB_to_BGRA_UB, 4, blue[c[0]], green[c[1]], red[c[2]], 255)

extern "C" {
#define LOAD(name, ...) \
  __attribute__((visibility("default"))) void ImageLoad_##name##_invert(ContextRecord* ctx, const ImageLoadInfo* info);
IMAGE_LOADERS(LOAD)
#undef LOAD
#define LOAD(name, ...)                                                                               \
  __attribute__((visibility("default"))) void ImageLoad_##name##_invert_scalebias(ContextRecord* ctx, \
                                                                                  const ImageLoadInfo* info);
SCALED_LOADERS(LOAD)
#undef LOAD
}
