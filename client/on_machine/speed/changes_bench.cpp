// 2,000 small triangles, without and with changes of state between them.
#include <GL/gl.h>

#include "client/on_machine/speed/compare.h"

namespace {

constexpr int triangles = 2000, columns = 50;

void triangle(int i) {
  const float x = static_cast<float>(i % columns) / 25 - 1, y = static_cast<float>(i / columns) / 20 - 1;
  glBegin(GL_TRIANGLES);
  for (const auto& [dx, dy] : {std::pair{0.0f, 0.0f}, {0.03f, 0.0f}, {0.0f, 0.03f}}) {
    glTexCoord2f(x + dx, y + dy);
    glVertex2f(x + dx, y + dy);
  }
  glEnd();
}

void toggle(GLenum capability, bool on) { on ? glEnable(capability) : glDisable(capability); }

// State that a program changes for one object and restores for the next.
void change(int i) {
  constexpr GLenum modes[] = {GL_MODULATE, GL_REPLACE, GL_DECAL, GL_BLEND};
  switch (i % 8) {
    case 0:
      return toggle(GL_TEXTURE_2D, i & 8);
    case 1:
      return toggle(GL_LIGHTING, i & 8);
    case 2:
      return toggle(GL_FOG, i & 8);
    case 3:
      return toggle(GL_BLEND, i & 8);
    case 4:
      return glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, static_cast<GLint>(modes[i / 8 % 4]));
    case 5:
      return toggle(GL_LIGHT1, i & 8);
    case 6:
      return toggle(GL_NORMALIZE, i & 8);
    default:
      return glDepthFunc(i & 8 ? GL_LEQUAL : GL_LESS);
  }
}

template <class Change>
void draw(Change between) {
  glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
  for (int i = 0; i < triangles; ++i) {
    between(i);
    triangle(i);
  }
}

void drawPlain() {
  draw([](int) {});
}
void drawMoved() {
  glPushMatrix();
  draw([](int i) { glTranslatef(i & 1 ? 0.01f : -0.01f, 0, 0); });
  glPopMatrix();
}
void drawBlended() {
  draw([](int i) { toggle(GL_BLEND, i & 1); });
}
void drawChanged() { draw(change); }

}  // namespace

const std::vector<Scene> scenes = {
    {.name = "2,000 triangles, one by one", .draw = drawPlain, .set_up = setUpLitTexture},
    {.name = "with a matrix for each", .draw = drawMoved, .set_up = setUpLitTexture},
    {.name = "blended and not, by turns", .draw = drawBlended, .set_up = setUpLitTexture},
    {.name = "with a change of state for each", .draw = drawChanged, .set_up = setUpLitTexture},
};
