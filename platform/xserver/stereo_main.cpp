// A stereo program for a test: red for the left eye, blue for the right one.
#include <GL/gl.h>
#include <GL/glx.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>

#include <initializer_list>

int main() {
  Display* display = XOpenDisplay(nullptr);
  int wanted[] = {GLX_RGBA, GLX_STEREO, GLX_DOUBLEBUFFER, None};
  XVisualInfo* visual = display ? glXChooseVisual(display, 0, wanted) : nullptr;
  if (!visual) return 1;
  const Window root = DefaultRootWindow(display);
  XSetWindowAttributes attributes{};
  attributes.colormap = XCreateColormap(display, root, visual->visual, AllocNone);
  const Window window = XCreateWindow(display, root, 50, 50, 200, 200, 0, visual->depth, InputOutput, visual->visual,
                                      CWColormap | CWBorderPixel, &attributes);
  XMapWindow(display, window);
  const GLXContext context = glXCreateContext(display, visual, nullptr, True);
  if (!context || !glXMakeCurrent(display, window, context)) return 2;
  GLboolean stereo = GL_FALSE;
  glGetBooleanv(GL_STEREO, &stereo);
  for (const bool left : {true, false}) {
    glDrawBuffer(left ? GL_BACK_LEFT : GL_BACK_RIGHT);
    glClearColor(left, 0, !left, 1);
    glClear(GL_COLOR_BUFFER_BIT);
  }
  glXSwapBuffers(display, window);
  glFinish();
  return stereo ? 0 : 3;
}
