// Opens the GL library with RTLD_LOCAL, as some programs do, and makes a context current. Exit status 0: success.
//   open_at_run_time LIBRARY
#include <GL/glx.h>
#include <dlfcn.h>

int main(int count, char** arguments) {
  void* library = count == 2 ? dlopen(arguments[1], RTLD_NOW | RTLD_LOCAL) : nullptr;
  if (!library) return 1;
  auto find = [&]<class Function>(Function*, const char* name) {
    return reinterpret_cast<Function*>(dlsym(library, name));
  };
  Display* display = XOpenDisplay(nullptr);
  if (!display) return 2;
  int wanted[] = {GLX_RGBA, GLX_DOUBLEBUFFER, None};
  XVisualInfo* visual = find(glXChooseVisual, "glXChooseVisual")(display, 0, wanted);
  if (!visual) return 3;
  GLXContext context = find(glXCreateContext, "glXCreateContext")(display, visual, nullptr, True);
  if (!context) return 4;
  const Window window = XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 10, 10, 0, 0, 0);
  if (!find(glXMakeCurrent, "glXMakeCurrent")(display, window, context)) return 5;
  XFree(visual);
  XCloseDisplay(display);
  return 0;
}
