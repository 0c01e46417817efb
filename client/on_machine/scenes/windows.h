// The window of random scenes, and the contexts that draw there.
#pragma once

#include "client/core/gl_zox.h"
// After that, which has the prototypes of all functions.
#include <GL/glx.h>

namespace scenes {

extern GLXContext partner;  // shares objects with the context that draws the present scene; or none
extern bool resized;        // by the present scene

void resizeWindow(int width, int height);
// All that can be drawn to, whatever the scene has set.
void clearWindow();

}  // namespace scenes
