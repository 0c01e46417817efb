// 5,000 lit and textured triangles that fill a large window, by the card and by the processor.
#include <GL/gl.h>

#include "client/on_machine/speed/compare.h"

namespace {

void setUp() {
  setUpLitTexture();
  glNewList(1, GL_COMPILE);
  ball(50, 50);
  glEndList();
}
void setUpPlain() {
  setUp();
  glDisable(GL_TEXTURE_2D);
}
void draw() {
  turn();
  glCallList(1);
}

}  // namespace

const std::vector<Scene> scenes = {
    {"5,000 triangles without the texture", draw, 1024, 768, 1, 1, false, false, setUpPlain},
    {"5,000 textured triangles", draw, 1024, 768, 1, 1, false, false, setUp},
    {"the same by the processor", draw, 1024, 768, 1, 1, true, false, setUp},
};
