// The window of random scenes, and the contexts that draw there.
#pragma once

#include "client/core/gl_zox.h"
// After gl_zox.h, which has the prototypes of all functions.
#include <GL/glx.h>

namespace scenes {

extern GLXContext partner;  // shares objects with the current scene's context; null: none
extern bool resized;        // by the current scene

void resizeWindow(int width, int height);
// Clears all buffers, whatever state the scene has set.
void clearWindow();

}  // namespace scenes
