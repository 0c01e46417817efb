// Steps that resize the window, and steps that draw in a second context, which shares objects with the first one.
#include "client/on_machine/scenes/windows.h"

#include "client/on_machine/scenes/tables.h"
#include "client/on_machine/scenes/vertices.h"

namespace scenes {
namespace {

// The contents of a window are undefined after a resize.
Step resizing(Dice& dice) {
  const int width = dice.from(size, size + 40), height = dice.from(size, size + 40);
  return {"a window of " + std::to_string(width) + " x " + std::to_string(height) + ", cleared;", [=] {
            if (withinList()) return;
            resizeWindow(width, height);
            resized = true;
            clearWindow();
          }};
}

Step partnersDrawing(Dice& dice) {
  const Shape shape = randomShape(dice, COLOR | TEXTURE);
  const bool listed = dice.below(2), textured = dice.below(2);
  std::ostringstream text;
  text << "another context draws " << (listed ? "a list, " : "") << (textured ? "a texture, " : "") << "mode "
       << shape.mode << ", way " << int(shape.way) << ":";
  for (const Vertex& vertex : shape.vertices) print(text, vertex.place);
  return {text.str(), [=] {
            if (withinList() || !partner) return;
            constexpr GLuint name = 99;
            if (textured) {
              constexpr GLubyte texels[] = {255, 0, 0, 255, 0, 255, 0, 255, 0, 0, 255, 255, 255, 255, 0, 255};
              glPushAttrib(GL_TEXTURE_BIT);
              glBindTexture(GL_TEXTURE_2D, name);
              glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
              glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 2, 2, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
              glPopAttrib();
            }
            if (listed) {
              glNewList(name, GL_COMPILE);
              shape.draw();
              glEndList();
            }
            glFinish();
            Display* const display = glXGetCurrentDisplay();
            const GLXDrawable window = glXGetCurrentDrawable();
            const GLXContext context = glXGetCurrentContext();
            glXMakeCurrent(display, window, partner);
            glPushAttrib(GL_ALL_ATTRIB_BITS);
            loadSceneOffset();
            if (textured) glBindTexture(GL_TEXTURE_2D, name), glEnable(GL_TEXTURE_2D);
            listed ? glCallList(name) : shape.draw();
            glPopAttrib();
            glFinish();
            glXMakeCurrent(display, window, context);
            glDeleteTextures(1, &name);
            glDeleteLists(name, 1);
          }};
}

constexpr Kind kinds[] = {
    {1, resizing},
    {2, partnersDrawing},
};

}  // namespace

GLXContext partner = nullptr;
bool resized = false;

void resizeWindow(int width, int height) {
  XResizeWindow(glXGetCurrentDisplay(), glXGetCurrentDrawable(), unsigned(width), unsigned(height));
  XSync(glXGetCurrentDisplay(), False);
}

void clearWindow() {
  glPushAttrib(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT | GL_SCISSOR_BIT);
  glDisable(GL_SCISSOR_TEST);
  glDrawBuffer(GL_FRONT_AND_BACK);
  glColorMask(1, 1, 1, 1);
  glDepthMask(1);
  glStencilMask(~0u);
  glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
  glPopAttrib();
}

const std::span<const Kind> windowSteps = kinds;

}  // namespace scenes
