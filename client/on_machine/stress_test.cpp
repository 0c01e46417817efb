// Threads that create, bind, move and destroy windows and contexts in any order, on displays that they share.
#include <GL/gl.h>

#include <atomic>
#include <functional>
#include <random>
#include <thread>

#include "client/on_machine/program.h"

namespace {

constexpr int steps = 400;

class RandomCaller {
 public:
  RandomCaller(const Program& program, GLXContext common, unsigned seed)
      : program_(program), display_(program.display), common_(common), random_(seed) {}

  void play() {
    for (int i = 0; i < steps; i++) step(below(11));
    leave();
    for (GLXContext context : contexts_) glXDestroyContext(display_, context);
  }
  int refused = 0, errors = 0;

 private:
  unsigned below(unsigned end) { return static_cast<unsigned>(random_() % end); }
  template <class Thing>
  Thing one(const std::vector<Thing>& things) {
    return things[below(static_cast<unsigned>(things.size()))];
  }
  template <class Thing>
  Thing takeOne(std::vector<Thing>& things) {
    std::swap(things[below(static_cast<unsigned>(things.size()))], things.back());
    const Thing thing = things.back();
    things.pop_back();
    return thing;
  }

  void leave() {
    glXMakeCurrent(display_, None, nullptr);
    current_ = false;
  }
  void step(unsigned action) {
    if (action == 0 && windows_.size() < 5)
      windows_.push_back(program_.createWindow(1 + below(300), 1 + below(300), static_cast<int>(below(800))));
    if (action == 1 && contexts_.size() < 6)
      contexts_.push_back(program_.createContext(contexts_.empty() || below(2) ? common_ : one(contexts_)));
    if (windows_.empty() || contexts_.empty()) return;
    if (action == 2 && windows_.size() > 1) XDestroyWindow(display_, takeOne(windows_));
    if (action == 3) {
      // A current context exists until it is released.
      const GLXContext context = takeOne(contexts_);
      const bool own = context == glXGetCurrentContext();
      glXDestroyContext(display_, context);
      if (own) leave();
    }
    if ((action == 4 || action == 5) && !contexts_.empty()) {
      const Window draw = one(windows_), read = below(3) ? draw : one(windows_);
      current_ = glXMakeContextCurrent(display_, draw, read, one(contexts_));
      refused += !current_;
    }
    if (action == 6)
      XMoveResizeWindow(display_, one(windows_), static_cast<int>(below(1200)) - 100,
                        static_cast<int>(below(900)) - 100, 1 + below(400), 1 + below(400));
    if (action == 7) glXSwapBuffers(display_, one(windows_));
    if (action == 8 && below(4) == 0) leave();
    if (!current_) return;
    if (action == 9) glFinish();
    if (action == 10) glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT), glFlush();
    errors += glGetError() != GL_NO_ERROR;
  }

  const Program& program_;
  Display* display_;
  GLXContext common_;
  std::mt19937 random_;
  std::vector<GLXContext> contexts_;
  std::vector<Window> windows_;
  bool current_ = false;
};

TEST(Threads, UseWindowsAndContextsInAnyOrder) {
  XInitThreads();
  const Program programs[2];
  const GLXContext common[2] = {programs[0].createContext(), programs[1].createContext()};
  std::vector<std::thread> threads;
  std::vector<RandomCaller> players;
  for (unsigned i = 0; i < 4; i++) players.emplace_back(programs[i % 2], common[i % 2], i + 1);
  for (RandomCaller& player : players) threads.emplace_back(&RandomCaller::play, std::ref(player));
  for (std::thread& thread : threads) thread.join();
  for (const RandomCaller& player : players) {
    EXPECT_EQ(player.refused, 0);
    EXPECT_EQ(player.errors, 0);
  }
}

// Calls may name a window or a context that another thread destroys at that moment: this is an X error at most.
TEST(Threads, DestroyWhatOthersUse) {
  XInitThreads();
  const auto handler = XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });
  {
    const Program program;
    Display* const display = program.display;
    std::atomic<Window> window = program.createWindow(50, 50);
    std::atomic<GLXContext> context = program.createContext();
    const auto work = [&](unsigned seed) {
      std::mt19937 random(seed);
      for (int i = 0; i < steps; ++i) {
        const GLXContext other = context;
        int value;
        switch (random() % 8) {
          case 0:
            XDestroyWindow(display, window.exchange(program.createWindow(50, 50)));
            break;
          case 1:
            glXDestroyContext(display, context.exchange(program.createContext()));
            break;
          case 2:
            if (const GLXContext own = program.createContext(other)) glXDestroyContext(display, own);
            break;
          case 3:
            if (const GLXContext own = program.createContext()) {
              glXCopyContext(display, other, own, GL_ALL_ATTRIB_BITS);
              glXDestroyContext(display, own);
            }
            break;
          case 4:
            glXQueryContext(display, other, GLX_SCREEN, &value);
            break;
          case 5:
            glXMakeCurrent(display, None, nullptr);
            break;
          case 6:
            if (glXMakeCurrent(display, window, other)) glClear(GL_COLOR_BUFFER_BIT);
            break;
          default:
            glXSwapBuffers(display, window);
        }
      }
      glXMakeCurrent(display, None, nullptr);
    };
    std::vector<std::thread> threads;
    for (unsigned i = 0; i < 4; ++i) threads.emplace_back(work, i);
    for (std::thread& thread : threads) thread.join();
  }
  XSetErrorHandler(handler);
}

// A context can be copied while another thread draws with it, and while a third one begins to share its objects.
TEST(Threads, CopyContextsThatOthersUse) {
  XInitThreads();
  const Program program;
  const Window window = program.createWindow(20, 20);
  XUnmapWindow(program.display, window), XSync(program.display, False);  // each draw asks whether it is mapped
  for (int round = 0; round < 100; ++round) {
    std::atomic<bool> drawing = false, over = false;
    const GLXContext used = program.createContext(), copy = program.createContext();
    std::thread drawer([&] {
      glXMakeCurrent(program.display, window, used);
      for (; !over; drawing = true) glRecti(0, 0, 1, 1), glFlush();
      glXMakeCurrent(program.display, None, nullptr);
    });
    while (!drawing) std::this_thread::yield();
    std::thread copier([&] {
      while (!over) glXCopyContext(program.display, used, copy, GL_ALL_ATTRIB_BITS);
    });
    const GLXContext sharing = program.createContext(used);
    over = true;
    drawer.join(), copier.join();
    for (const GLXContext each : {used, copy, sharing}) glXDestroyContext(program.display, each);
  }
}

}  // namespace
