// Latency: from a swap to the screen, and of a small window beside one that keeps the chip busy.
#include <GL/gl.h>

#include "client/on_machine/speed/compare.h"

namespace {

void layers(int count) {
  glEnable(GL_BLEND);
  glBlendFunc(GL_ONE, GL_ONE);
  glClear(GL_COLOR_BUFFER_BIT);
  for (int i = 0; i < count; ++i) glRectf(-1, -1, 1, 1);
}

}  // namespace

const std::vector<Scene> scenes = {
    {.name = "10 layers, from swap to screen", .draw = [] { layers(10); }, .width = 700, .height = 700, .delay = true},
    {.name = "one layer, from swap to screen", .draw = [] { layers(1); }, .delay = true},
    {.name = "a small window", .draw = [] { layers(1); }, .width = 100, .height = 100},
    {.name = "the same beside 10 layers",
     .draw = [] { layers(1); },
     .width = 100,
     .height = 100,
     .programs = 2,
     .others = [] { layers(10); }},
};
