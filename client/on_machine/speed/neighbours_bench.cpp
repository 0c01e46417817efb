// Several contexts and several programs, on an idle and on a busy computer.
#include <GL/gl.h>

#include "client/on_machine/speed/compare.h"

namespace {

void setUp() {
  setUpLitTexture();
  glNewList(1, GL_COMPILE);
  ball(20, 20);
  glEndList();
}
void draw() {
  turn();
  glCallList(1);
}

}  // namespace

const std::vector<Scene> scenes = {
    {"one context", draw, 300, 300, 1, 1, false, false, setUp},
    {"two contexts by turns", draw, 300, 300, 2, 1, false, false, setUp},
    {"three programs", draw, 300, 300, 1, 3, false, false, setUp},
    {"four programs", draw, 300, 300, 1, 4, false, false, setUp},
    {"one context, busy", draw, 300, 300, 1, 1, false, true, setUp},
    {"two contexts by turns, busy", draw, 300, 300, 2, 1, false, true, setUp},
    {"three programs, busy", draw, 300, 300, 1, 3, false, true, setUp},
    {"four programs, busy", draw, 300, 300, 1, 4, false, true, setUp},
};
