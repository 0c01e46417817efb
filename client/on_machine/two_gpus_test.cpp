// With the setting TwoGpu, two chips of a board draw each frame together. The border between their parts must not be
// visible.
#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>
#include <GL/glext.h>

#include <cstdlib>

#include "client/on_machine/program.h"

namespace {

// What is compared between a run with one chip and a run with two. `film` collects these from
// `draw`, and the test compares them position by position, without a tolerance.
struct Frame {
  std::vector<std::uint8_t> color;
  std::vector<float> depth;
  GLuint samples = 0;

  // Colours come from the read buffer that is selected at the time, so the caller chooses between
  // back and front. `samples` stays 0 here, and `film` fills it in for back buffers.
  static Frame read(int width, int height) {
    Frame frame;
    frame.color.resize(static_cast<std::size_t>(width * height * 4));
    frame.depth.resize(static_cast<std::size_t>(width * height));
    glReadPixels(0, 0, width, height, GL_BGRA, GL_UNSIGNED_BYTE, frame.color.data());
    glReadPixels(0, 0, width, height, GL_DEPTH_COMPONENT, GL_FLOAT, frame.depth.data());
    return frame;
  }
  bool operator==(const Frame&) const = default;
};

// Three overlapping triangles, turned by `turn` degrees. i % 3 selects the corner, and i / 3 moves
// the left and top corners by 0.2. The depths repeat after four vertices, not three, so the
// triangles are tilted differently. The texture coordinates reach 3 to repeat the texture, and the
// alpha of 0.4 matters once blending is on.
void triangles(float turn) {
  glPushMatrix();
  glRotatef(turn, 0.1f, 0.2f, 1);
  glBegin(GL_TRIANGLES);
  for (int i = 0; i < 9; ++i) {
    glColor4f(0.1f * static_cast<float>(i), i % 2 ? 0.3f : 0.9f, i % 3 ? 0.8f : 0.2f, 0.4f);
    glTexCoord2f(i % 3 == 1 ? 3.0f : 0.0f, i % 3 == 2 ? 3.0f : 0.0f);
    glVertex3f(i % 3 == 1 ? 0.95f : -0.9f + 0.2f * static_cast<float>(i / 3), i % 3 == 2 ? 0.9f : -0.8f,
               0.3f * static_cast<float>(i % 4) - 0.4f);
  }
  glEnd();
  glPopMatrix();
}

// A frame with everything that is divided between the chips in different ways.
void draw(int width, int height, float turn, GLuint query) {
  glViewport(0, 0, width, height);
  // glClear respects the scissor rectangle, so it has to be off for the whole window to be
  // cleared.
  glDisable(GL_SCISSOR_TEST);
  glClearColor(0.2f, 0.4f, turn / 90, 1);
  glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
  glEnable(GL_DEPTH_TEST);
  // Counts the samples of the first triangles alone, on a freshly cleared depth buffer.
  glBeginQuery(GL_SAMPLES_PASSED, query);
  triangles(turn);
  glEndQuery(GL_SAMPLES_PASSED);
  glEnable(GL_BLEND);
  glBlendFunc(GL_SRC_ALPHA, GL_ONE);
  triangles(turn + 40);
  glDisable(GL_BLEND);
  glEnable(GL_SCISSOR_TEST);
  // In the window of 200 by 230 pixels this is a rectangle of 66 by 115 at (66, 46).
  glScissor(width / 3, height / 5, width / 3, height / 2);
  glClearColor(0.7f, 0, 0, 1);
  glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
  triangles(-turn);
  glDisable(GL_SCISSOR_TEST);
  // Copies the image into a texture and draws with it.
  glEnable(GL_TEXTURE_2D);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
  // The 128 by 128 pixels have to lie inside both window sizes. At a height of 170 they start at
  // 42 and end exactly at the upper edge.
  glCopyTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, width / 4, height / 4, 128, 128, 0);
  triangles(90);
  glTexParameteri(GL_TEXTURE_2D, GL_GENERATE_MIPMAP, GL_TRUE);
  // Replaces a quarter of level 0. As generation was turned on before, this also renews the
  // smaller levels that the next filter needs.
  glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 0, 0, 64, 64);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_LOD, 1);  // forces the software rasteriser
  triangles(120);
  // Back to the initial value, since the same texture object is used again in the next frame.
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_LOD, -1000);
  glDisable(GL_TEXTURE_2D);
  glWindowPos2i(width / 2, 3);
  glCopyPixels(0, height / 2, width / 2, height / 3, GL_COLOR);
}

// Two frames in each of two window sizes. After each swap the front buffer is read as well.
std::vector<Frame> film(const char* setting, const std::vector<int>& visual) {
  std::vector<Frame> frames;
  {
    const Program program(visual);
    // An empty result tells the caller to skip this visual.
    if (!program.visual) return {};  // no such visual
    const Window window = program.createWindow(200, 230, 40, 30);
    const GLXContext context = program.createContext();
    // The variable is present just while the context is made current, so each film gets its own
    // setting and later ones do not inherit it.
    setenv("lnx_TwoGpu", setting, 1);
    glXMakeCurrent(program.display, window, context);
    unsetenv("lnx_TwoGpu");
    GLuint query;
    glGenQueries(1, &query);
    for (const auto& [width, height, turn] :
         {std::tuple{200, 230, 10.0f}, {200, 230, 30.0f}, {310, 170, 50.0f}, {310, 170, 70.0f}}) {
      XResizeWindow(program.display, window, static_cast<unsigned>(width), static_cast<unsigned>(height));
      // Waits until the server has handled the new size, before anything is drawn for it.
      XSync(program.display, False);
      // The previous round left the front buffer selected, and the copies in `draw` read from this
      // buffer too.
      glReadBuffer(GL_BACK);
      draw(width, height, turn, query);
      frames.push_back(Frame::read(width, height));
      // Waits for the query's result. It belongs to the frame just read from the back buffer, so
      // it has to be stored before the front buffer's frame is appended.
      glGetQueryObjectuiv(query, GL_QUERY_RESULT, &frames.back().samples);
      glXSwapBuffers(program.display, window);
      glReadBuffer(GL_FRONT);
      frames.push_back(Frame::read(width, height));
    }
    // Has to come before the context is released, as glGetError needs a current one.
    EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
    glXMakeCurrent(program.display, None, nullptr);
    glXDestroyContext(program.display, context);
    XDestroyWindow(program.display, window);
  }
  return frames;
}

TEST(TwoGpus, MatchASingleGpu) {
  const std::vector<int> plain{GLX_RGBA, GLX_DOUBLEBUFFER, GLX_DEPTH_SIZE, 24, GLX_STENCIL_SIZE, 8};
  std::vector<int> samples = plain;
  samples.insert(samples.end(), {GLX_SAMPLE_BUFFERS, 1, GLX_SAMPLES, 4});
  for (const std::vector<int>& visual : {plain, samples}) {
    const std::vector<Frame> alone = film("0", visual);
    if (alone.empty()) continue;
    // Makes sure that the reference shows something, since two empty films would match as well.
    EXPECT_GT(alone[0].samples, 1000u);
    for (const char* setting : {"1", "2", "3", "4", "5", "6", "7", "8"}) {
      const std::vector<Frame> together = film(setting, visual);
      // Even positions are back buffers and odd ones front buffers: i = 5 is the front buffer of
      // the third picture.
      for (std::size_t i = 0; i < alone.size(); ++i) {
        EXPECT_EQ(together[i].samples, alone[i].samples) << setting << " " << i;
        // EXPECT_TRUE on the comparison keeps a failure from printing the vectors, which have
        // 184000 bytes for the first size.
        EXPECT_TRUE(together[i].color == alone[i].color) << "colours of frame " << i << ", setting " << setting;
        EXPECT_TRUE(together[i].depth == alone[i].depth) << "depths of frame " << i << ", setting " << setting;
      }
    }
  }
}

}  // namespace
