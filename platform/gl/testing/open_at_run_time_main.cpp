// Opens the GL library with RTLD_LOCAL, as some programs do, and makes a context current. Before that, it looks whether
// there is GL, and closes the library and then the display. Exit status 0: success.
//   open_at_run_time LIBRARY
#include <GL/glx.h>
#include <dlfcn.h>

int main(int count, char** arguments) {
  if (count != 2) return 1;
  void* library = nullptr;
  auto find = [&]<class Function>(Function*, const char* name) {
    return reinterpret_cast<Function*>(dlsym(library, name));
  };
  Display* display = nullptr;
  const auto open = [&] {
    library = dlopen(arguments[1], RTLD_NOW | RTLD_LOCAL);
    display = XOpenDisplay(nullptr);
    return library && display && find(glXQueryExtension, "glXQueryExtension")(display, nullptr, nullptr);
  };
  if (!open()) return 2;
  dlclose(library);
  XCloseDisplay(display);
  if (!open()) return 2;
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
