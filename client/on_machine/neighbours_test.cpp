// Several programs share the chip, and any of them may die in the middle.
#include <GL/gl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include "client/on_machine/program.h"

extern "C" std::size_t __sanitizer_get_current_allocated_bytes();

namespace {

// Draws until somebody kills it, and says each time that it has.
struct Neighbour {
  Neighbour() {
    int pipes[2];
    if (pipe(pipes)) return;
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, pipes[1], 1);
    char program[] = "/proc/self/exe", role[] = "draw";
    char* arguments[] = {program, role, nullptr};
    if (posix_spawn(&process, program, &actions, nullptr, arguments, environ)) process = -1;
    posix_spawn_file_actions_destroy(&actions);
    close(pipes[1]);
    output = pipes[0];
  }
  bool hasDrawn(int frames) const {
    for (char letter; frames && read(output, &letter, 1) == 1;) frames -= letter == '\a';
    return frames == 0;
  }
  ~Neighbour() {
    if (process > 0) kill(process, SIGKILL), waitpid(process, nullptr, 0);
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

TEST(Neighbours, outliveEachOther) {
  const Program program;
  const Window window = program.createWindow(100, 100, 200);
  ASSERT_TRUE(glXMakeCurrent(program.display, window, program.createContext()));
  for (int i = 0; i < 5; i++) {
    const Neighbour neighbour;
    ASSERT_TRUE(neighbour.hasDrawn(20 + i));
    for (int frame = 0; frame < 20; frame++) drawFrame(program, window);
  }
  // More than there are command buffers.
  for (int frame = 0; frame < 200; frame++) drawFrame(program, window);
  glFinish();
  EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
}

TEST(Contexts, leaveNoMemoryBehind) {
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

}  // namespace

void drawForever() {
  const Program program;
  const Window window = program.createWindow(100, 100);
  if (!glXMakeCurrent(program.display, window, program.createContext())) return;
  do drawFrame(program, window);
  while (write(1, "\a", 1) == 1);
}
