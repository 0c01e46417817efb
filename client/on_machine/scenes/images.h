// Images for textures of every target.
#pragma once

#include "client/on_machine/scenes/steps.h"

namespace scenes {

// Smooth gradients, so that small differences between coordinates hardly change a sample.
std::vector<GLubyte> slopes(int width, int height, int depth, int turn);

struct OtherImage {
  GLenum target, format;
  int side, turn;

  void make() const;
};

constexpr GLuint others = 7;  // first name; each target has its own texture

}  // namespace scenes
