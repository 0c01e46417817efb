// ARB program objects as applications use them.
#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>
#include <GL/glext.h>

#include <atomic>
#include <string>
#include <thread>

#include "client/on_machine/program.h"

namespace {

constexpr GLenum target = GL_FRAGMENT_PROGRAM_ARB;

std::string textOf(int number) {
  return "!!ARBfp1.0\nPARAM p = program.local[0];\nMAD result.color, fragment.color, p, " + std::to_string(number) +
         ";\nEND\n";
}

void load(const std::string& text) {
  glProgramStringARB(target, GL_PROGRAM_FORMAT_ASCII_ARB, static_cast<GLsizei>(text.size()), text.data());
}

GLint ask(GLenum pname) {
  GLint value = -77;
  glGetProgramivARB(target, pname, &value);
  return value;
}

std::string loaded() {
  const GLint length = ask(GL_PROGRAM_LENGTH_ARB);
  std::string text(static_cast<std::size_t>(length > 0 ? length : 0), ' ');
  glGetProgramStringARB(target, GL_PROGRAM_STRING_ARB, text.data());
  return text;
}

struct Programs : testing::Test {
  const Program program;
  const GLXContext context = program.createContext();
  const Window window = program.createWindow(64, 64);

  Programs() { EXPECT_TRUE(glXMakeCurrent(program.display, window, context)); }
  ~Programs() override {
    EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
    glXMakeCurrent(program.display, None, nullptr);
    glXDestroyContext(program.display, context);
  }
};

TEST_F(Programs, areLoadedAndRefused) {
  GLuint names[2];
  glGenProgramsARB(2, names);
  glBindProgramARB(target, names[0]);
  load(textOf(1));
  ASSERT_EQ(glGetError(), GLenum{GL_NO_ERROR}) << glGetString(GL_PROGRAM_ERROR_STRING_ARB);
  EXPECT_EQ(loaded(), textOf(1));
  EXPECT_TRUE(ask(GL_PROGRAM_UNDER_NATIVE_LIMITS_ARB));
  EXPECT_GT(ask(GL_PROGRAM_NATIVE_INSTRUCTIONS_ARB), 0);

  load("!!ARBfp1.0\nMOV result.colour, 1;\nEND");
  EXPECT_EQ(glGetError(), GLenum{GL_INVALID_OPERATION});
  GLint position = 0;
  glGetIntegerv(GL_PROGRAM_ERROR_POSITION_ARB, &position);
  EXPECT_EQ(position, 22);
  EXPECT_STREQ(reinterpret_cast<const char*>(glGetString(GL_PROGRAM_ERROR_STRING_ARB)),
               "line 2: invalid result binding");
  EXPECT_EQ(loaded(), textOf(1));

  glEnable(target);
  glClear(GL_COLOR_BUFFER_BIT);
  glDeleteProgramsARB(2, names);
  EXPECT_FALSE(glIsProgramARB(names[0]));
  EXPECT_EQ(ask(GL_PROGRAM_BINDING_ARB), 0);
  glXSwapBuffers(program.display, window);
}

// One thread loads what the other one deletes under its hands.
TEST_F(Programs, areSharedByThreads) {
  const GLXContext second = program.createContext(context);
  const Window other = program.createWindow(64, 64);
  std::atomic<bool> done = false;
  std::thread deleting([&] {
    EXPECT_TRUE(glXMakeCurrent(program.display, other, second));
    glEnable(target);
    for (GLuint i = 0; !done; i++) {
      const GLuint name = 1 + i % 3;
      glBindProgramARB(target, 1 + i % 2);
      if (i % 5 == 0) load(textOf(7));
      glDeleteProgramsARB(1, &name);
      glClear(GL_COLOR_BUFFER_BIT);
    }
    EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
    glXMakeCurrent(program.display, None, nullptr);
  });
  glEnable(target);
  for (int i = 0; i < 500; i++) {
    glBindProgramARB(target, 1 + static_cast<GLuint>(i) % 3);
    load(textOf(i));
    glProgramLocalParameter4fARB(target, 0, 1, 2, 3, 4);
    glClear(GL_COLOR_BUFFER_BIT);
    char buffer[200] = {};  // the length may change after it was asked for
    glGetProgramStringARB(target, GL_PROGRAM_STRING_ARB, buffer);
    const std::string text = buffer;
    EXPECT_TRUE(text.empty() || (text.starts_with("!!ARBfp1.0\nPARAM") && text.ends_with(";\nEND\n"))) << text;
  }
  done = true;
  deleting.join();
  glXDestroyContext(program.display, second);
}

TEST_F(Programs, outliveTheContextThatMadeThem) {
  const GLXContext maker = program.createContext(context);
  ASSERT_TRUE(glXMakeCurrent(program.display, window, maker));
  glBindProgramARB(target, 9);
  load(textOf(3));
  ASSERT_TRUE(glXMakeCurrent(program.display, window, context));
  glXDestroyContext(program.display, maker);
  glBindProgramARB(target, 9);
  EXPECT_EQ(loaded(), textOf(3));
}

}  // namespace
