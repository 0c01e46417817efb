// Tests of the whole driver: ordinary OpenGL programs on a machine. The test executable starts the machine and runs
// itself on it.
#pragma once

#include <gtest/gtest.h>
// X's macros break the test library's header when they come first.
#include <GL/glx.h>

#include <cstdlib>
#include <vector>

// A connection to the X server, with one visual for its windows and contexts. Closed with the object.
class Program {
 public:
  explicit Program(std::vector<int> wanted = {GLX_RGBA, GLX_DOUBLEBUFFER, GLX_DEPTH_SIZE, 16}) {
    display = XOpenDisplay(nullptr);
    wanted.push_back(0);
    visual = display ? glXChooseVisual(display, 0, wanted.data()) : nullptr;
    if (!visual) return;
    colormap = XCreateColormap(display, DefaultRootWindow(display), visual->visual, AllocNone);
  }
  ~Program() {
    if (visual) XFree(visual);
    if (display) XCloseDisplay(display);
  }
  Program(const Program&) = delete;
  Program& operator=(const Program&) = delete;

  Window createWindow(unsigned width, unsigned height, int x = 0, int y = 0) const {
    XSetWindowAttributes attributes{};
    attributes.colormap = colormap;
    const Window window = XCreateWindow(display, DefaultRootWindow(display), x, y, width, height, 0, visual->depth,
                                        InputOutput, visual->visual, CWColormap | CWBorderPixel, &attributes);
    XMapWindow(display, window);
    XSync(display, False);
    return window;
  }
  GLXContext createContext(GLXContext share = nullptr) const { return glXCreateContext(display, visual, share, True); }
  // The driver's setting applies to this context alone.
  GLXContext createContext(const char* setting, const char* value, GLXContext share = nullptr) const {
    setenv(setting, value, 1);
    const GLXContext context = createContext(share);
    unsetenv(setting);
    return context;
  }

  Display* display;
  XVisualInfo* visual;
  Colormap colormap = 0;
};

void drawForever();  // main function of the processes in neighbours_test.cpp
