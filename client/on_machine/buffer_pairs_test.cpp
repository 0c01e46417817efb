// Overlapping copies, reads, clears and draws with any read and draw buffers. After each step the window's buffers are
// compared with a model.
#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>
#include <GL/glext.h>

#include <array>
#include <cmath>
#include <cstdlib>
#include <random>
#include <sstream>

#include "client/on_machine/program.h"

namespace {

constexpr int width = 70, height = 50;

template <class Value>
using Plane = std::array<std::array<Value, width>, height>;
using Color = std::array<GLubyte, 3>;

struct Area {
  int x, y, width, height;
};

struct DrawBuffers {
  const char* name;
  std::vector<GLenum> list;
  bool front, back;
};
const DrawBuffers drawBuffers[] = {{"front", {GL_FRONT}, true, false},
                                   {"back", {GL_BACK}, false, true},
                                   {"front and back", {GL_FRONT_AND_BACK}, true, true},
                                   {"back, none, front", {GL_BACK_LEFT, GL_NONE, GL_FRONT_LEFT}, true, true},
                                   {"none, front", {GL_NONE, GL_FRONT_LEFT}, true, false}};

class BufferPairs : public testing::TestWithParam<const char*> {
 protected:
  BufferPairs() { setenv("lnx_SoftwareRendering", GetParam(), 1); }
  ~BufferPairs() override { unsetenv("lnx_SoftwareRendering"); }

  int below(int limit) { return int(chance_() % unsigned(limit)); }
  Area anyArea() {
    const int x = below(width), y = below(height);
    return {x, y, 1 + below(width - x), 1 + below(height - y)};
  }
  void eachDrawn(auto change) {
    if (drawn_->front) change(front_);
    if (drawn_->back) change(back_);
  }

  void chooseBuffers() {
    drawn_ = &drawBuffers[below(int(std::size(drawBuffers)))];
    if (drawn_->list.size() == 1)
      glDrawBuffer(drawn_->list[0]);
    else
      glDrawBuffersARB(GLsizei(drawn_->list.size()), drawn_->list.data());
    readsFront_ = below(2);
    glReadBuffer(readsFront_ ? GL_FRONT : GL_BACK);
  }

  void fill() {
    const auto noise = [this](auto& plane) {
      for (auto& row : plane)
        for (auto& value : row)
          if constexpr (requires { value[0]; })
            value = {GLubyte(below(256)), GLubyte(below(256)), GLubyte(below(256))};
          else
            value = std::remove_reference_t<decltype(value)>(below(256));
    };
    noise(front_), noise(back_), noise(depths_), noise(stencils_);
    for (auto& row : depths_)
      for (GLfloat& depth : row) depth /= 256;
    glWindowPos2i(0, 0);
    for (const bool front : {true, false}) {
      glDrawBuffer(front ? GL_FRONT : GL_BACK);
      glDrawPixels(width, height, GL_RGB, GL_UNSIGNED_BYTE, front ? &front_ : &back_);
    }
    withDepths([&] { glDrawPixels(width, height, GL_DEPTH_COMPONENT, GL_FLOAT, &depths_); });
    glDrawPixels(width, height, GL_STENCIL_INDEX, GL_UNSIGNED_BYTE, &stencils_);
  }

  static void withDepths(auto draw) {
    glEnable(GL_DEPTH_TEST), glDepthFunc(GL_ALWAYS), glColorMask(0, 0, 0, 0);
    draw();
    glDisable(GL_DEPTH_TEST), glColorMask(1, 1, 1, 1);
  }

  template <class Value>
  static void copy(const Plane<Value>& from, Plane<Value>& to, const Area& source, int x, int y, auto combine) {
    const Plane<Value> before = from;
    for (int row = 0; row < source.height && y + row < height; ++row)
      for (int i = 0; i < source.width && x + i < width; ++i)
        to[y + row][x + i] = combine(before[source.y + row][source.x + i], to[y + row][x + i]);
  }

  std::string copyPixels() {
    const Area from = anyArea();
    // Mostly overlaps the source.
    const bool near = below(4);
    const int x = near ? std::clamp(from.x + below(13) - 6, 0, width - 1) : below(width),
              y = near ? std::clamp(from.y + below(13) - 6, 0, height - 1) : below(height);
    glWindowPos2i(x, y);
    const auto take = [](auto value, auto) { return value; };
    std::ostringstream what;
    what << from.width << "x" << from.height << " from " << from.x << "," << from.y << " to " << x << "," << y;
    switch (below(4)) {
      case 0:
        withDepths([&] { glCopyPixels(from.x, from.y, from.width, from.height, GL_DEPTH); });
        copy(depths_, depths_, from, x, y, take);
        return "depths " + what.str();
      case 1:
        glCopyPixels(from.x, from.y, from.width, from.height, GL_STENCIL);
        copy(stencils_, stencils_, from, x, y, take);
        return "stencils " + what.str();
      default: {
        constexpr GLenum operations[] = {GL_COPY, GL_COPY_INVERTED, GL_XOR};
        const int operation = below(3);
        if (operation) glEnable(GL_COLOR_LOGIC_OP), glLogicOp(operations[operation]);
        glCopyPixels(from.x, from.y, from.width, from.height, GL_COLOR);
        glDisable(GL_COLOR_LOGIC_OP);
        const Plane<Color> source = readsFront_ ? front_ : back_;
        eachDrawn([&](Plane<Color>& plane) {
          copy(source, plane, from, x, y, [operation](Color value, const Color& old) {
            for (std::size_t c = 0; c < 3; ++c)
              value[c] = GLubyte(operation == 0 ? value[c] : operation == 1 ? ~value[c] : value[c] ^ old[c]);
            return value;
          });
        });
        return "colours " + what.str() + ", operation " + std::to_string(operation);
      }
    }
  }

  // The draw right after a clear finds the registers as the clear has left them.
  std::string clearAndDraw() {
    const auto paint = [this](const Area& area, GLubyte value) {
      eachDrawn([&](Plane<Color>& plane) {
        for (int y = area.y; y < area.y + area.height; ++y)
          for (int x = area.x; x < area.x + area.width; ++x) plane[y][x] = {value, 0, 255};
      });
    };
    const Area cleared = below(3) ? anyArea() : Area{0, 0, width, height}, drawn = anyArea();
    const auto first = GLubyte(below(256)), second = GLubyte(below(256));
    (cleared.width == width && cleared.height == height ? glDisable : glEnable)(GL_SCISSOR_TEST);
    glScissor(cleared.x, cleared.y, cleared.width, cleared.height);
    glClearColor(float(first) / 255, 0, 1, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    glDisable(GL_SCISSOR_TEST);
    glColor3ub(second, 0, 255);
    glRecti(drawn.x, drawn.y, drawn.x + drawn.width, drawn.y + drawn.height);
    paint(cleared, first), paint(drawn, second);
    return "a clear and a draw";
  }

  // Reads a random part of the current read buffer. Its size selects the readback path.
  void checkPart() {
    const Area part = anyArea();
    std::vector<Color> found(std::size_t(part.width * part.height));
    glReadPixels(part.x, part.y, part.width, part.height, GL_RGB, GL_UNSIGNED_BYTE, found.data());
    int wrong = 0;
    for (int y = 0; y < part.height; ++y)
      for (int x = 0; x < part.width; ++x)
        wrong += found[std::size_t(y * part.width + x)] != (readsFront_ ? front_ : back_)[part.y + y][part.x + x];
    EXPECT_EQ(wrong, 0) << "in a part of " << part.width << "x" << part.height;
  }

  void checkAll() {
    const auto check = [](GLenum format, GLenum type, const auto& expected, const char* name, auto differ) {
      static std::remove_cvref_t<decltype(expected)> found;
      glReadPixels(0, 0, width, height, format, type, &found);
      int wrong = 0;
      for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) wrong += differ(found[y][x], expected[y][x]);
      EXPECT_EQ(wrong, 0) << name;
    };
    constexpr auto unequal = [](const auto& a, const auto& b) { return a != b; };
    glReadBuffer(GL_FRONT), check(GL_RGB, GL_UNSIGNED_BYTE, front_, "front", unequal);
    glReadBuffer(GL_BACK), check(GL_RGB, GL_UNSIGNED_BYTE, back_, "back", unequal);
    check(GL_DEPTH_COMPONENT, GL_FLOAT, depths_, "depths", [](float a, float b) { return std::fabs(a - b) > 1e-5f; });
    check(GL_STENCIL_INDEX, GL_UNSIGNED_BYTE, stencils_, "stencils", unequal);
  }

  std::mt19937 chance_{1};
  const DrawBuffers* drawn_ = drawBuffers;
  bool readsFront_ = false;
  Plane<Color> front_, back_;
  Plane<GLfloat> depths_;
  Plane<GLubyte> stencils_;
};

TEST_P(BufferPairs, MatchTheModel) {
  const Program program({GLX_RGBA, GLX_DOUBLEBUFFER, GLX_DEPTH_SIZE, 24, GLX_STENCIL_SIZE, 8});
  ASSERT_TRUE(glXMakeCurrent(program.display, program.createWindow(width, height, 30, 20), program.createContext()));
  glDisable(GL_DITHER);
  glPixelStorei(GL_PACK_ALIGNMENT, 1), glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
  glMatrixMode(GL_PROJECTION), glOrtho(0, width, 0, height, -1, 1);
  fill();
  const char* const steps = std::getenv("BUFFER_PAIRS");
  for (int i = 0; i < (steps ? std::atoi(steps) : 150) && !HasFailure(); ++i) {
    chooseBuffers();
    const std::string what = below(3) ? copyPixels() : clearAndDraw();
    SCOPED_TRACE("step " + std::to_string(i) + ", reads " + (readsFront_ ? "front" : "back") + ", draws " +
                 drawn_->name + ": " + what);
    checkPart();
    checkAll();
  }
  EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
  glXMakeCurrent(program.display, None, nullptr);
}

INSTANTIATE_TEST_SUITE_P(, BufferPairs, testing::Values("0", "1"));

}  // namespace
