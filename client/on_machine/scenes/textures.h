// Texture environments of random scenes.
#pragma once

#include "client/on_machine/scenes/steps.h"

namespace scenes {

constexpr GLuint bumps = 5;  // texture with the offsets for bump mapping

Step environment(GLenum name, GLenum value);

}  // namespace scenes
