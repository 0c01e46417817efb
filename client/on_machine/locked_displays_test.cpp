// Threads draw in windows that move, change their size and are destroyed, while X requests fail. They create and bind
// contexts that share objects. Programs may put all their calls of GLX and Xlib between XLockDisplay and
// XUnlockDisplay, none, or only those of some threads: no thread may wait for another for ever, and what they draw must
// be right.
#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>
#include <GL/glext.h>

#include <array>
#include <atomic>
#include <random>
#include <thread>

#include "client/on_machine/program.h"
// X's headers come after the test library's, which their macros would break.
#include <X11/Xutil.h>
#include <unistd.h>

namespace {

constexpr int threads = 4, largest = 200, pbufferSize = 32;
constexpr XID nothing = 0x7777;  // no resource has this id
std::atomic<int> reported;       // errors about it

struct Shared {
  const Program program{};
  GLXFBConfig config;  // of the pbuffers
  GLXContext root;     // all others share its objects
  GLuint buffer, list;
  bool locked;  // by any thread
};

class Worker {
  template <class Call>
  auto locked(Call call) {
    if (locks_) XLockDisplay(display_);
    const auto result = call();
    if (locks_) XUnlockDisplay(display_);
    return result;
  }

 public:
  Worker(const Shared& shared, int number, bool locks)
      : shared_(shared), display_(shared.program.display), number_(number), locks_(locks), chance_(unsigned(number)) {}

  void work(int steps) {
    const std::array size{GLX_PBUFFER_WIDTH, pbufferSize, GLX_PBUFFER_HEIGHT, pbufferSize, int(None)};
    pbuffer_ = locked([&] { return glXCreatePbuffer(display_, shared_.config, size.data()); });
    replaceWindow(), replaceContext();
    for (int i = 0; i < steps; ++i) step();
    locked([&] {
      glXMakeCurrent(display_, None, nullptr);
      glXDestroyContext(display_, context_);
      glXDestroyPbuffer(display_, pbuffer_);
      return XDestroyWindow(display_, window_);
    });
  }
  int failed = 0, wrong = 0;  // requests that had to fail; pictures

 private:
  int below(int limit) { return int(chance_() % unsigned(limit)); }
  // The other windows stay out of this thread's column.
  int left() { return 250 * number_ + below(50); }

  void bind(GLXDrawable drawable) {
    locked([&] { return glXMakeCurrent(display_, drawable, context_); });
  }
  void replaceContext() {
    const GLXContext old = std::exchange(context_, locked([&] { return shared_.program.createContext(shared_.root); }));
    bind(window_);
    if (old) locked([&] { return glXDestroyContext(display_, old), 0; });
  }
  void replaceWindow() {
    const Window old = std::exchange(
        window_,
        locked([&] { return shared_.program.createWindow(unsigned(20 + below(largest - 20)), 99, left(), 0); }));
    if (below(2)) bind(window_);
    if (old) locked([&] { return XDestroyWindow(display_, old); });  // perhaps while it is drawn to
    bind(window_);
  }
  void draw() {
    glClear(GL_COLOR_BUFFER_BIT);
    glBindBufferARB(GL_ARRAY_BUFFER_ARB, shared_.buffer);
    glEnableClientState(GL_VERTEX_ARRAY);
    glVertexPointer(2, GL_FLOAT, 0, nullptr);
    for (int i = 0; i < 20; ++i) glDrawArrays(GL_TRIANGLES, 0, 3);
    for (int i = 0; i < 20; ++i) glCallList(shared_.list);
  }
  // The picture in a pbuffer is always defined: the lower triangle comes from the buffer, the upper one from the list.
  void check() {
    bind(pbuffer_);
    glViewport(0, 0, pbufferSize, pbufferSize);
    const std::array color{GLubyte(below(256)), GLubyte(below(256)), GLubyte(255)};
    glColor3ubv(color.data());
    draw();
    for (const int at : {4, pbufferSize - 4}) {
      std::array<GLubyte, 3> found{};
      glReadPixels(at, at, 1, 1, GL_RGB, GL_UNSIGNED_BYTE, found.data());
      wrong += found != color;
    }
    bind(window_);
  }
  void step() {
    switch (below(12)) {
      case 0:
        return replaceContext();
      case 1:
        return replaceWindow();
      case 2:
        return check();
      case 3:
        ++failed;
        // Xlib itself hangs if it finds an error while another thread waits for a reply between the two calls.
        if (shared_.locked) XLockDisplay(display_);
        XMapWindow(display_, nothing), XSync(display_, False);
        if (shared_.locked) XUnlockDisplay(display_);
        return;
      case 4:
        ++failed;
        locked([&] { return glXMakeCurrent(display_, nothing, context_); });
        return;
      case 5: {
        GLubyte pixels[20 * 20 * 4];
        return glReadPixels(0, 0, 20, 20, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
      }
      case 6: {
        const GLuint list = glGenLists(1);
        glNewList(list, GL_COMPILE), glRecti(0, 0, 1, 1), glEndList();
        return glDeleteLists(list, 1);
      }
      default:
        locked([&] {
          if (below(2)) XResizeWindow(display_, window_, unsigned(20 + below(largest - 20)), unsigned(20 + below(300)));
          return XMoveWindow(display_, window_, left(), below(400));
        });
        draw();
        locked([&] { return glXSwapBuffers(display_, window_), 0; });
    }
  }

  const Shared& shared_;
  Display* const display_;
  const int number_;
  const bool locks_;
  std::mt19937 chance_;
  GLXPbuffer pbuffer_ = None;
  Window window_ = None;
  GLXContext context_ = nullptr;
};

// With the number of threads that lock the display.
class LockedDisplays : public testing::TestWithParam<int> {
 protected:
  void SetUp() override { alarm(60); }  // ends the process if its threads wait for each other for ever
  void TearDown() override { alarm(0); }
};

TEST_P(LockedDisplays, LetAllThreadsDraw) {
  XInitThreads();
  reported = 0;
  const auto handler = XSetErrorHandler([](Display*, XErrorEvent* error) {
    reported += error->resourceid == nothing;
    return 0;
  });
  Shared shared{};
  shared.locked = GetParam();
  Display* const display = shared.program.display;
  const int wanted[] = {
      GLX_DRAWABLE_TYPE, GLX_PBUFFER_BIT | GLX_WINDOW_BIT, GLX_RED_SIZE, 8, GLX_DOUBLEBUFFER, True, 0};
  int count = 0;
  GLXFBConfig* const configs = glXChooseFBConfig(display, 0, wanted, &count);
  ASSERT_GT(count, 0);
  shared.config = configs[0];
  XFree(configs);
  shared.root = shared.program.createContext();
  ASSERT_TRUE(glXMakeCurrent(display, shared.program.createWindow(20, 20, 1000), shared.root));
  constexpr GLfloat lower[] = {-1, -1, 1, -1, -1, 1};
  glGenBuffersARB(1, &shared.buffer);
  glBindBufferARB(GL_ARRAY_BUFFER_ARB, shared.buffer);
  glBufferDataARB(GL_ARRAY_BUFFER_ARB, sizeof lower, lower, GL_STATIC_DRAW_ARB);
  shared.list = glGenLists(1);
  glNewList(shared.list, GL_COMPILE);
  glBegin(GL_TRIANGLES), glVertex2i(1, -1), glVertex2i(1, 1), glVertex2i(-1, 1), glEnd();
  glEndList();
  glXMakeCurrent(display, None, nullptr);

  std::vector<Worker> workers;
  for (int i = 0; i < threads; ++i) workers.emplace_back(shared, i, i < GetParam());
  std::vector<std::thread> running;
  for (Worker& worker : workers) running.emplace_back([&worker] { worker.work(130); });
  for (std::thread& thread : running) thread.join();
  int failed = 0;
  for (const Worker& worker : workers) {
    failed += worker.failed;
    EXPECT_EQ(worker.wrong, 0);
  }
  XSync(display, False);
  EXPECT_EQ(reported, failed);
  XSetErrorHandler(handler);
}

INSTANTIATE_TEST_SUITE_P(, LockedDisplays, testing::Values(0, threads / 2, threads));

// The thread that begins to share objects holds the display, and so may not wait for the one that draws with them.
TEST(LockedDisplay, LetsOtherContextsBeginToShareWhatIsDrawn) {
  XInitThreads();
  alarm(60);
  const Program program;
  const Window windows[] = {program.createWindow(20, 20), program.createWindow(20, 20, 100)};
  XUnmapWindow(program.display, windows[1]), XSync(program.display, False);  // each draw asks whether it is mapped
  for (int round = 0; round < 20; ++round) {
    std::atomic<bool> drawing = false, over = false;
    const GLXContext context = program.createContext();
    std::thread thread([&] {
      glXMakeCurrent(program.display, windows[round / 2 % 2], context);
      glEnableClientState(GL_VERTEX_ARRAY);
      glBindBufferARB(GL_ARRAY_BUFFER_ARB, 1);
      glVertexPointer(2, GL_FLOAT, 0, nullptr);
      for (int i = 0; !over; ++i, drawing = true) {
        constexpr GLfloat corners[6] = {};
        glBufferDataARB(GL_ARRAY_BUFFER_ARB, sizeof corners, corners, GL_STATIC_DRAW_ARB);
        glDrawArrays(GL_TRIANGLES, 0, 3);
        if (round % 2) glNewList(1, GL_COMPILE), glRecti(0, 0, 1, 1), glEndList(), glCallList(1);
        if (i % 16 == 0) XMoveWindow(program.display, windows[0], i % 64, 0);
      }
      glXMakeCurrent(program.display, None, nullptr);
    });
    while (!drawing) usleep(100);
    XLockDisplay(program.display);
    const GLXContext other = program.createContext(context);
    XUnlockDisplay(program.display);
    over = true;
    thread.join();
    for (const GLXContext each : {context, other}) glXDestroyContext(program.display, each);
  }
  alarm(0);
}

}  // namespace
