// A window with a current context for benchmarks. Include this after the benchmark library's header, which X's macros
// would break.
#pragma once
#include <GL/glx.h>

#include <vector>

// `buffers` are the attributes that a visual needs besides colours and a back buffer.
inline Display* openBenchWindow(unsigned size = 64, std::vector<int> buffers = {}) {
  Display* display = XOpenDisplay(nullptr);
  buffers.insert(buffers.begin(), {GLX_RGBA, GLX_DOUBLEBUFFER});
  buffers.push_back(None);
  XVisualInfo* visual = glXChooseVisual(display, 0, buffers.data());
  XSetWindowAttributes attributes{};
  const Window root = DefaultRootWindow(display);
  attributes.colormap = XCreateColormap(display, root, visual->visual, AllocNone);
  const Window window = XCreateWindow(display, root, 0, 0, size, size, 0, visual->depth, InputOutput, visual->visual,
                                      CWColormap | CWBorderPixel, &attributes);
  XMapWindow(display, window);
  XSync(display, False);
  glXMakeCurrent(display, window, glXCreateContext(display, visual, nullptr, True));
  return display;
}
