// A window with a shaded triangle that rotates for a short time.
#include <GL/gl.h>
#include <GL/glx.h>
#include <X11/Xlib.h>
#include <unistd.h>

#include <cstdio>

int main() {
  Display* display = XOpenDisplay(nullptr);
  if (!display) return std::fputs("There is no X server.\n", stderr), 1;
  int attributes[] = {GLX_RGBA, GLX_DOUBLEBUFFER, GLX_DEPTH_SIZE, 16, None};
  XVisualInfo* visual = glXChooseVisual(display, DefaultScreen(display), attributes);
  if (!visual) return std::fputs("There is no visual for OpenGL.\n", stderr), 1;

  constexpr int width = 640, height = 480;
  const Window root = RootWindow(display, visual->screen);
  XSetWindowAttributes settings = {};
  settings.colormap = XCreateColormap(display, root, visual->visual, AllocNone);
  settings.event_mask = ExposureMask;
  const Window window = XCreateWindow(display, root, 100, 80, width, height, 0, visual->depth, InputOutput,
                                      visual->visual, CWColormap | CWEventMask, &settings);
  XStoreName(display, window, "triangle");
  XMapWindow(display, window);
  XEvent event;
  XWindowEvent(display, window, ExposureMask, &event);

  GLXContext context = glXCreateContext(display, visual, nullptr, True);
  if (!context || !glXMakeCurrent(display, window, context))
    return std::fputs("There is no OpenGL context.\n", stderr), 1;
  std::printf("%s, %s\n", glGetString(GL_RENDERER), glGetString(GL_VERSION));

  glClearColor(0.1f, 0.15f, 0.25f, 1);
  for (int frame = 0; frame <= 60; frame++) {
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glLoadIdentity();
    glRotatef(static_cast<float>(frame * 6), 0, 0, 1);
    glBegin(GL_TRIANGLES);
    glColor3f(1, 0.3f, 0.2f);
    glVertex2f(-0.7f, -0.6f);
    glColor3f(0.3f, 0.9f, 0.3f);
    glVertex2f(0.7f, -0.6f);
    glColor3f(0.3f, 0.5f, 1);
    glVertex2f(0, 0.8f);
    glEnd();
    glXSwapBuffers(display, window);
  }
  glXMakeCurrent(display, None, nullptr);
  glXDestroyContext(display, context);
  XDestroyWindow(display, window);
  XCloseDisplay(display);
  return 0;
}
