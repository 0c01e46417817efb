// Images of any shape for textures.
#pragma once

#include "client/on_machine/scenes/steps.h"

namespace scenes {

// Slopes of a colour, so that a sample a little further on is nearly the same.
std::vector<GLubyte> slopes(int width, int height, int depth, int turn);

struct OtherImage {
  GLenum target, format;
  int side, turn;

  void make() const;
};

constexpr GLuint others = 7;  // a texture for each target

}  // namespace scenes
