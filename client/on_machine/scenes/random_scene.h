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

// Each scene omits some kinds of steps and prefers others, so that rare combinations occur.
Scene randomScene(Dice& dice);
Scene outlineScene(Dice& dice);  // polygons drawn as lines and points

// Has to be called once in each new context.
void prepareContext();
// Restores the context's state afterwards, also what no attribute group contains.
Picture drawScene(const Scene& scene);

// A number from the environment, or `usual`.
unsigned environmentNumber(const char* name, unsigned usual);

}  // namespace scenes
