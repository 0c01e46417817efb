// Functions of texture environments with GL_COMBINE. A new one is added here; the compiler then reports what cannot
// compute it yet.
#pragma once

#include <algorithm>

#include "client/core/gl_zox.h"

// Values of GL_COMBINE_RGB and of GL_COMBINE_ALPHA.
inline constexpr GLenum combineRGB[] = {GL_REPLACE,
                                        GL_MODULATE,
                                        GL_ADD,
                                        GL_ADD_SIGNED,
                                        GL_INTERPOLATE,
                                        GL_SUBTRACT,
                                        GL_BUMP_ENVMAP_ZOX,
                                        GL_DOT3_RGB,
                                        GL_DOT3_RGBA,
                                        GL_DOT3_RGB_EXT,
                                        GL_DOT3_RGBA_EXT,
                                        GL_MODULATE_ADD_ZOX,
                                        GL_MODULATE_SIGNED_ADD_ZOX,
                                        GL_MODULATE_SUBTRACT_ZOX};
inline constexpr GLenum combineAlpha[] = {GL_REPLACE,
                                          GL_MODULATE,
                                          GL_ADD,
                                          GL_ADD_SIGNED,
                                          GL_INTERPOLATE,
                                          GL_SUBTRACT,
                                          GL_MODULATE_ADD_ZOX,
                                          GL_MODULATE_SIGNED_ADD_ZOX,
                                          GL_MODULATE_SUBTRACT_ZOX};

// Does `computes(function)` hold for all that compute a colour? GL_BUMP_ENVMAP_ZOX displaces coordinates instead.
consteval bool eachCombiner(auto computes) {
  const auto holds = [=](GLenum function) { return function == GL_BUMP_ENVMAP_ZOX || computes(function); };
  return std::ranges::all_of(combineRGB, holds) && std::ranges::all_of(combineAlpha, holds);
}
