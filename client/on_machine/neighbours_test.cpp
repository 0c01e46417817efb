// Several processes share the chip, and each of them may die at any time.
#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>
#include <GL/glext.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <functional>
#include <random>
#include <string>
#include <thread>

#include "client/on_machine/program.h"

extern "C" std::size_t __sanitizer_get_current_allocated_bytes();

namespace {

// A process that draws until it is killed and reports each frame.
struct Neighbour {
  Neighbour() {
    int pipes[2];
    if (pipe(pipes)) return;
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, pipes[1], 1);
    char program[] = "/proc/self/exe", role[] = "draw";
    char* arguments[] = {program, role, nullptr};
    posix_spawnattr_t group;
    posix_spawnattr_init(&group);
    posix_spawnattr_setflags(&group, POSIX_SPAWN_SETPGROUP);
    if (posix_spawn(&process, program, &actions, &group, arguments, environ)) process = -1;
    posix_spawnattr_destroy(&group);
    posix_spawn_file_actions_destroy(&actions);
    close(pipes[1]);
    output = pipes[0];
  }
  bool hasDrawn(int frames) const {
    for (char letter; frames && read(output, &letter, 1) == 1;) frames -= letter == '\a';
    return frames == 0;
  }
  ~Neighbour() {
    if (process > 0) kill(-process, SIGKILL), waitpid(process, nullptr, 0);
    close(output);
  }
  pid_t process = -1;
  int output = -1;
};

void drawFrame(const Program& program, Window window) {
  glClear(GL_COLOR_BUFFER_BIT);
  glFlush();
  glXSwapBuffers(program.display, window);
}

TEST(Neighbours, SurviveKilledProcesses) {
  const Program program;
  const Window window = program.createWindow(100, 100, 200);
  ASSERT_TRUE(glXMakeCurrent(program.display, window, program.createContext()));
  for (int i = 0; i < 5; i++) {
    const Neighbour neighbour;
    ASSERT_TRUE(neighbour.hasDrawn(20 + i));
    for (int frame = 0; frame < 20; frame++) drawFrame(program, window);
  }
  // More frames than there are command buffers.
  for (int frame = 0; frame < 200; frame++) drawFrame(program, window);
  glFinish();
  EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
}

// One process is stopped or killed at any moment, while a child that it has forked keeps its files open. Processes hold
// no lock while they wait for the chip; if one is stopped while it writes to the ring, the kernel lets it finish that
// first.
TEST(Neighbours, KeepDrawingWhileOneIsStopped) {
  for (unsigned time = 0; time < 3; time++) {
    const Neighbour neighbour;
    ASSERT_TRUE(neighbour.hasDrawn(2));
    const pid_t other = fork();
    if (!other) {
      alarm(60);  // enough on a busy computer; a deadlock lasts for ever
      std::mt19937 dice(time);
      const Program own;
      const Window window = own.createWindow(50, 50, 200);
      if (!glXMakeCurrent(own.display, window, own.createContext())) _exit(100);
      constexpr int moments = 20;
      for (int moment = 1; moment <= moments; moment++) {
        usleep(dice() % 3000);
        kill(neighbour.process, moment < moments ? SIGSTOP : SIGKILL);
        XMoveWindow(own.display, window, 200 + moment, 0);
        drawFrame(own, window);
        glFinish();
        kill(neighbour.process, SIGCONT);
      }
      _exit(0);
    }
    int status = -1;
    waitpid(other, &status, 0);
    EXPECT_EQ(status, 0);
  }
}

int wrongFrames(const Program& program, Window window, float red, int frames) {
  int wrong = 0;
  for (int i = 0; i < frames; i++) {
    GLubyte pixel[4] = {};
    glClearColor(red, 1 - red, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    glReadPixels(5, 5, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixel);
    wrong += pixel[0] != static_cast<int>(255 * red);
    glXSwapBuffers(program.display, window);
  }
  return wrong;
}

// The server repaints the area that a shrinking window uncovers. Frames that are still queued must be copied before
// that. The server's own drawing just before makes the program wait for the lock.
TEST(Neighbours, LeaveNoPixelsWhenShrinking) {
  constexpr unsigned large = 300, small = 20;
  const Program desktop;
  Display* const display = desktop.display;
  const Window root = DefaultRootWindow(display), window = desktop.createWindow(large, large);
  std::atomic<bool> over = false;
  std::atomic<int> frames = 0;
  std::thread painter([&] {
    const Program program;
    glXMakeCurrent(program.display, window, program.createContext());
    glClearColor(1, 1, 1, 1);
    for (; !over; frames++) drawFrame(program, window);
  });
  const auto awaitFrames = [&] {
    for (const int enough = frames + 3; frames < enough;) usleep(100);
  };
  const GC gc = XCreateGC(display, root, 0, nullptr);
  std::vector<char> black(std::size_t{large} * large * 4);
  XImage* cover = XCreateImage(display, desktop.visual->visual, 24, ZPixmap, 0, black.data(), large, large, 32, 0);
  int left = 0;
  for (int time = 0; time < 30; time++) {
    XResizeWindow(display, window, large, large);
    XSync(display, False);
    awaitFrames();
    XPutImage(display, root, gc, cover, 0, 0, large, 0, large, large);
    XResizeWindow(display, window, small, small);
    XSync(display, False);
    awaitFrames();
    XImage* seen = XGetImage(display, root, small, small, large - small, large - small, ~0ul, ZPixmap);
    for (int at = 0; at < int(large - small); at += 5) left += XGetPixel(seen, at, at) != 0;
    XDestroyImage(seen);
  }
  EXPECT_EQ(left, 0);
  over = true;
  painter.join();
  cover->data = nullptr;
  XDestroyImage(cover);
  XFreeGC(display, gc);
}

// The children open their own display, while their parent's context is still current in them.
TEST(Neighbours, DrawInForkedChildren) {
  const Program program;
  const Window window = program.createWindow(100, 100);
  ASSERT_TRUE(glXMakeCurrent(program.display, window, program.createContext()));
  glClear(GL_COLOR_BUFFER_BIT);
  pid_t children[3];
  for (pid_t& child : children) {
    child = fork();
    if (child) continue;
    const Program own;
    const Window other = own.createWindow(100, 100, 200);
    if (!glXMakeCurrent(own.display, other, own.createContext())) _exit(100);
    _exit(wrongFrames(own, other, 0, 50));
  }
  EXPECT_EQ(wrongFrames(program, window, 1, 100), 0);
  for (const pid_t child : children) {
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
  }
  EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
}

int statusOfChild(const std::function<int()>& work) {
  const pid_t child = fork();
  if (!child) {
    alarm(60);
    _exit(work());
  }
  int status = -1;
  waitpid(child, &status, 0);
  return status;
}

// Has a pixmap current, whose pixels are copied with requests to the X server.
struct PixmapProgram : Program {
  PixmapProgram() : Program({GLX_RGBA}) { glXMakeCurrent(display, drawable, context); }

  const Pixmap pixmap = XCreatePixmap(display, DefaultRootWindow(display), 50, 50, unsigned(visual->depth));
  const GLXPixmap drawable = glXCreateGLXPixmap(display, visual, pixmap);
  const GLXContext context = createContext();
};

// Only the parent may use its connection to the X server, for what it has current or has destroyed.
TEST(Neighbours, LeaveTheirParentsConnectionAlone) {
  for (const bool destroyed : {false, true}) {
    const int status = statusOfChild([&] {
      const PixmapProgram program;
      if (destroyed) {
        glXDestroyGLXPixmap(program.display, program.drawable);
        glXDestroyContext(program.display, program.context);
      }
      const int childsStatus = statusOfChild([] {
        const Program own;
        return int(!glXMakeCurrent(own.display, own.createWindow(50, 50), own.createContext()));
      });
      glXMakeCurrent(program.display, None, nullptr);
      XSync(program.display, False);
      return int(childsStatus != 0);
    });
    EXPECT_EQ(status, 0) << destroyed;
  }
}

// A program moves to the background: its child continues with the display and the context.
TEST(Neighbours, ContinueInAForkedChild) {
  for (const bool bindsAgain : {false, true}) {
    const int status = statusOfChild([&] {
      const PixmapProgram& program = *new PixmapProgram;  // the child closes its display
      const int childsStatus = statusOfChild([&] {
        if (bindsAgain) {
          glXMakeCurrent(program.display, None, nullptr);
          glXMakeCurrent(program.display, program.drawable, program.context);
        }
        glClearColor(0, 1, 0, 1);
        glClear(GL_COLOR_BUFFER_BIT);
        glFlush();
        XImage* const seen = XGetImage(program.display, program.pixmap, 5, 5, 1, 1, ~0ul, ZPixmap);
        const bool isGreen = (XGetPixel(seen, 0, 0) & 0xFFFFFF) == 0x00FF00;
        XCloseDisplay(program.display);
        return int(!isGreen);
      });
      return int(childsStatus != 0);
    });
    EXPECT_EQ(status, 0) << bindsAgain;
  }
}

// The child has no copies of the other threads, nor may it wait for locks that they held.
TEST(Threads, KeepWorkingDuringFork) {
  XInitThreads();
  std::atomic<bool> ready = false, over = false;
  std::thread compiler([&] {
    const Program program;
    glXMakeCurrent(program.display, program.createWindow(50, 50), program.createContext());
    const char* const text = "void main() { gl_FragColor = gl_Color.bgra; }";
    for (; !over; ready = true) {
      const GLhandleARB shader = glCreateShaderObjectARB(GL_FRAGMENT_SHADER_ARB);
      glShaderSourceARB(shader, 1, const_cast<const char**>(&text), nullptr);
      glCompileShaderARB(shader);
      glDeleteObjectARB(shader);
    }
    glXMakeCurrent(program.display, None, nullptr);
  });
  while (!ready) usleep(100);
  for (int time = 0; time < 5; time++) {
    const pid_t child = fork();
    if (!child) {
      alarm(20);
      const Program own;
      const Window window = own.createWindow(50, 50, 100);
      if (!glXMakeCurrent(own.display, window, own.createContext())) _exit(100);
      _exit(wrongFrames(own, window, 0, 2));
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
  }
  over = true;
  compiler.join();
}

// exit() does not wait for threads. What the drivers need must still be valid then; the X library's own locks are not.
TEST(Threads, KeepDrawingDuringExit) {
  for (int time = 0; time < 4; time++) {
    int errors[2];
    ASSERT_EQ(pipe(errors), 0);
    const pid_t child = fork();
    if (!child) {
      dup2(errors[1], 2);
      XInitThreads();
      static std::atomic<int> ready;
      for (int i = 0; i < 2; i++)
        std::thread([] {
          const Program program;
          const Window window = program.createWindow(50, 50);
          for (;; ready++) {
            const GLXContext context = program.createContext();
            glXMakeCurrent(program.display, window, context);
            drawFrame(program, window);
            glXMakeCurrent(program.display, None, nullptr);
            glXDestroyContext(program.display, context);
          }
        }).detach();
      while (ready < 2) usleep(100);
      std::exit(0);
    }
    close(errors[1]);
    std::string said;
    for (char letter; read(errors[0], &letter, 1) == 1;) said += letter;
    close(errors[0]);
    waitpid(child, nullptr, 0);
    EXPECT_EQ(said.find("heap-use-after-free"), std::string::npos) << said;
  }
}

// exit() first destroys the X library's lock for the whole process.
TEST(Threads, DrawWithoutTheXLibrarysLock) {
  const pid_t child = fork();
  if (!child) {
    const Program program;
    const Window window = program.createWindow(50, 50);
    for (int time = 0; time < 3; time++) {
      const GLXContext context = program.createContext();
      glXMakeCurrent(program.display, window, context);
      drawFrame(program, window);
      glXMakeCurrent(program.display, None, nullptr);
      glXDestroyContext(program.display, context);
      if (!time) XFreeThreads();
    }
    _exit(0);
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

TEST(Contexts, DoNotLeakMemory) {
  const Program program;
  const Window window = program.createWindow(64, 64);
  const auto round = [&] {
    const GLXContext context = program.createContext();
    ASSERT_TRUE(glXMakeCurrent(program.display, window, context));
    drawFrame(program, window);
    glXMakeCurrent(program.display, None, nullptr);
    glXDestroyContext(program.display, context);
  };
  for (int i = 0; i < 10; i++) round();
  const std::size_t before = __sanitizer_get_current_allocated_bytes();
  for (int i = 0; i < 100; i++) round();
  EXPECT_LT(__sanitizer_get_current_allocated_bytes(), before + 1000);
}

// The X server does not report destroyed windows.
TEST(Contexts, DoNotLeakMemoryOfDestroyedWindows) {
  const Program program;
  const GLXContext context = program.createContext();
  const auto round = [&] {
    const Window window = program.createWindow(64, 64);
    ASSERT_TRUE(glXMakeCurrent(program.display, window, context));
    glXMakeCurrent(program.display, None, nullptr);
    XDestroyWindow(program.display, window);
  };
  for (int i = 0; i < 40; i++) round();
  const std::size_t before = __sanitizer_get_current_allocated_bytes();
  for (int i = 0; i < 200; i++) round();
  EXPECT_LT(__sanitizer_get_current_allocated_bytes(), before + 1'000'000);
}

}  // namespace

void drawForever() {
  const Program program;
  const Window window = program.createWindow(100, 100);
  if (!glXMakeCurrent(program.display, window, program.createContext())) return;
  if (!fork())
    for (;;) pause();
  const std::vector<GLubyte> image(64 * 64 * 4);
  int frame = 0;
  do {
    // Each of these calls takes other locks.
    XMoveWindow(program.display, window, frame++ % 50, 0);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 64, 64, 0, GL_RGBA, GL_UNSIGNED_BYTE, image.data());
    drawFrame(program, window);
  } while (write(1, "\a", 1) == 1);
}
