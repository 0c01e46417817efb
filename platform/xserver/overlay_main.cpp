// Test program: GL in colour index mode, in the overlay planes. Draws a green square with a transparent hole on red.
#include <GL/gl.h>
#include <GL/glx.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>

#include <initializer_list>

namespace {

void square(float from, float to) { glRectf(from, from, to, to); }

}  // namespace

// With an argument it uses a single-buffered visual.
int main(int count, char**) {
  const bool doubled = count == 1;
  Display* display = XOpenDisplay(nullptr);
  int wanted[] = {GLX_LEVEL, 1, GLX_TRANSPARENT_TYPE, GLX_TRANSPARENT_INDEX, doubled ? int{GLX_DOUBLEBUFFER} : 0, 0};
  XVisualInfo* visual = display ? glXChooseVisual(display, 0, wanted) : nullptr;
  if (!visual) return 1;
  const Window root = DefaultRootWindow(display);
  XSetWindowAttributes attributes{};
  attributes.colormap = XCreateColormap(display, root, visual->visual, AllocNone);
  XColor red{}, green{};
  red.red = green.green = 0xFFFF;
  if (!XAllocColor(display, attributes.colormap, &red) || !XAllocColor(display, attributes.colormap, &green)) return 2;
  const Window window = XCreateWindow(display, root, 50, 50, 200, 200, 0, visual->depth, InputOutput, visual->visual,
                                      CWColormap | CWBorderPixel, &attributes);
  XMapWindow(display, window);
  const GLXContext context = glXCreateContext(display, visual, nullptr, True);
  if (!context || !glXMakeCurrent(display, window, context)) return 3;
  int transparent = 0;
  if (glXGetConfig(display, visual, GLX_TRANSPARENT_INDEX_VALUE, &transparent)) return 4;
  // State of RGBA rendering, which must not affect colour indices.
  glColorMask(0, 0, 0, 0);
  glAlphaFunc(GL_NEVER, 0);
  glBlendFunc(GL_ZERO, GL_ZERO);
  for (const GLenum capability : {GL_ALPHA_TEST, GL_BLEND}) glEnable(capability);
  glClearIndex(static_cast<float>(red.pixel));
  glClear(GL_COLOR_BUFFER_BIT);
  const auto index = static_cast<GLint>(green.pixel);
  const GLint indexes[] = {index, index, index, index};
  const GLfloat corners[] = {-0.5F, -0.5F, 0.5F, -0.5F, 0.5F, 0.5F, -0.5F, 0.5F};
  glIndexPointer(GL_INT, 0, indexes);
  glVertexPointer(2, GL_FLOAT, 0, corners);
  for (const GLenum array : {GL_INDEX_ARRAY, GL_VERTEX_ARRAY}) glEnableClientState(array);
  glDrawArrays(GL_QUADS, 0, 4);
  glIndexi(transparent);
  square(-0.25F, 0.25F);
  if (doubled) glXSwapBuffers(display, window);
  glFinish();
  return glGetError() ? 5 : 0;
}
