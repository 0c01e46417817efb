// Random GL calls with random arguments must neither stop the driver nor the chip, nor affect other contexts. In the
// environment, STORMS=count sets the number of runs, STORM=seed the first seed.
#include "client/on_machine/random_calls.h"
#include "client/on_machine/scenes/random_scene.h"

namespace {

TEST(AnyCalls, LeaveOtherContextsIntact) {
  // In GL 1.1, names follow multiples of 256 and fill most of 0xB00 to 0xDFF. Later names start at 0x8000.
  std::vector<GLenum> names;
  for (GLenum name = 0; name < 0x3000; ++name)
    if (name % 256 < 16 || (name >= 0xB00 && name < 0xE00)) names.push_back(name);
  for (GLenum name = 0x8000; name < 0x8C00; ++name) names.push_back(name);

  const Program program;
  const Window window = program.createWindow(100, 80);
  const GLXContext other = program.createContext();
  const unsigned first = scenes::environmentNumber("STORM", 1), count = scenes::environmentNumber("STORMS", 4);
  for (unsigned seed = first; seed < first + count; ++seed) {
    SCOPED_TRACE("STORM=" + std::to_string(seed));
    const GLXContext context = program.createContext();
    glXMakeCurrent(program.display, window, context);
    RandomCalls(seed, names, true).makeCalls(5000);
    glFinish();
    glXMakeCurrent(program.display, window, other);
    glClear(GL_COLOR_BUFFER_BIT);
    glColor3f(0, 1, 0);
    glRectf(-1, -1, 0, 1);
    GLubyte pixels[2][4];
    glReadPixels(49, 40, 2, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
    EXPECT_EQ(pixels[0][1], 255);
    EXPECT_EQ(pixels[1][1], 0);
    EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
    glXDestroyContext(program.display, context);
  }
}

}  // namespace
