// Texture environments of random scenes.
#pragma once

#include "client/on_machine/scenes/steps.h"

namespace scenes {

constexpr GLuint bumps = 5;  // a texture of offsets, which only bump mapping reads

Step environment(GLenum name, GLenum value);

}  // namespace scenes
