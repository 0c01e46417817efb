// A scene of random steps, and a context for it.
#pragma once

#define GL_GLEXT_PROTOTYPES

#include "client/on_machine/program.h"
// X's headers come after the test library's, which their macros would break.
#include "client/on_machine/scenes/pictures.h"
#include "client/on_machine/scenes/steps.h"
#include "client/on_machine/scenes/vertices.h"
#include "client/on_machine/scenes/windows.h"

namespace scenes {

using Scene = std::vector<Step>;

// Each scene has kinds that it leaves out and others that it likes, so that things meet which seldom would.
Scene randomScene(Dice& dice);
Scene outlineScene(Dice& dice);  // of polygons that show edges and corners

// Once for each new context.
void prepareContext();
// Scenes leave the contexts as they were. What no attribute group saves is set back here.
Picture drawScene(const Scene& scene);

// A number that the environment may give a test.
unsigned asked(const char* name, unsigned usual);

}  // namespace scenes
