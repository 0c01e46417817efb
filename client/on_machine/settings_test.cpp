// Random scenes must look the same with all settings that only change how the driver draws:
//   SETTINGS=20000 SETTING=1000 build/checked/test_on_machine agp --gtest_filter='Settings*'
#include <cstdlib>

#include "client/on_machine/scenes/random_scene.h"

namespace {

using namespace scenes;

constexpr const char* settings[] = {"lnx_BuffersInAGP",
                                    "lnx_BuffersInVideo",
                                    "lnx_CaptureHangs",
                                    "lnx_CompressedDepth",
                                    "lnx_CopyPixels",
                                    "lnx_CopyTexSubImage",
                                    "lnx_DrawPixels",
                                    "lnx_EarlyDepth",
                                    "lnx_EyePosition",
                                    "lnx_FastPath",
                                    "lnx_GatherLists",
                                    "lnx_HeapsInAGP",
                                    "lnx_HeapsInHiddenVideo",
                                    "lnx_HeapsInVisibleVideo",
                                    "lnx_HiddenMultisample",
                                    "lnx_HierarchicalZ",
                                    "lnx_HoistLists",
                                    "lnx_ILVertexShader",
                                    "lnx_IndexLists",
                                    "lnx_KeepSystemCopy",
                                    "lnx_ListPacketVertices",
                                    "lnx_ListTrees",
                                    "lnx_ListsInChipMemory",
                                    "lnx_MergeLists",
                                    "lnx_NoCompression",
                                    "lnx_PackLists",
                                    "lnx_PointSprites",
                                    "lnx_PrivateBuffers",
                                    "lnx_ReadPixels",
                                    "lnx_ReversedDepth",
                                    "lnx_ShadowCommands",
                                    "lnx_SoftwareBitmaps",
                                    "lnx_StraightShaders",
                                    "lnx_SynchronousSubmits",
                                    "lnx_SystemBuffersOnly",
                                    "lnx_TexCachePartitioning",
                                    "lnx_TwoGpu",
                                    "lnx_ZFillPass"};

struct Settings : testing::Test {
  const Program plain{{GLX_RGBA, GLX_DOUBLEBUFFER, GLX_ALPHA_SIZE, 8, GLX_DEPTH_SIZE, 24, GLX_STENCIL_SIZE, 8}},
      sampled{{GLX_RGBA, GLX_DOUBLEBUFFER, GLX_ALPHA_SIZE, 8, GLX_DEPTH_SIZE, 24, GLX_STENCIL_SIZE, 8,
               GLX_SAMPLE_BUFFERS, 1, GLX_SAMPLES, 4}};  // not every card has such visuals
  struct Place {
    Window window;
    GLXContext context;
  };

  // Windows and contexts read the settings when they are created. Each window has its own place, as covered pixels are
  // undefined.
  static Place open(const Program& program, int left) {
    const Place place{program.createWindow(size, size, left), program.createContext()};
    glXMakeCurrent(program.display, place.window, place.context);
    prepareContext();
    return place;
  }
  // Does a scene look the same with the current settings as with the defaults?
  bool looksTheSame(const Scene& scene, bool samples = false) const {
    const Program& program = samples ? sampled : plain;
    const Place other = open(program, size);
    for (const char* name : settings) unsetenv(name);
    const Place usual = open(program, 0);  // as new as the other: earlier scenes have side effects
    const auto drawIn = [&program](const Place& place) {
      return [&program, &place](const Scene& moved) {
        glXMakeCurrent(program.display, place.window, place.context);
        return drawScene(moved);
      };
    };
    const bool same =
        !differAtEveryOffset(scene, drawIn(usual), drawIn(other), samples ? Edges::anywhere : Edges::sharp);
    glXMakeCurrent(program.display, None, nullptr);
    for (const Place& place : {usual, other}) {
      glXDestroyContext(program.display, place.context);
      XDestroyWindow(program.display, place.window);
    }
    return same;
  }
};

TEST_F(Settings, DoNotChangeTheImage) {
  const unsigned first = environmentNumber("SETTING", 1), count = environmentNumber("SETTINGS", 40);
  for (unsigned seed = first; seed != first + count; ++seed) {
    Dice dice(seed);
    std::string chosen;
    for (int more = dice.from(1, 6); more; --more) {
      const char* const name = settings[dice.below(int(std::size(settings)))];
      const char* const value = dice.of({"0", "1", "1", "-1", "2", "99999999999999999999", "none"});
      setenv(name, value, 1);
      chosen += std::string(" ") + name + "=" + value;
    }
    const bool samples = sampled.visual && dice.oneIn(3);
    EXPECT_TRUE(looksTheSame(randomScene(dice), samples))
        << "SETTING=" << seed << chosen << (samples ? ", with 4 samples" : "");
  }
}

TEST_F(Settings, KeepTheCurrentColorAfterArrays) {
  const Step green = GL_STEP(glColor4fv, std::array{0.0f, 1.0f, 0.0f, 1.0f});
  const Step redArrays = {
      "red arrays", [] {
        static constexpr float places[3][3] = {{-0.9f, -0.5f, 0}, {-0.1f, -0.5f, 0}, {-0.1f, 0.5f, 0}};
        static constexpr float colors[3][4] = {{1, 0, 0, 1}, {1, 0, 0, 1}, {1, 0, 0, 1}};
        glEnableClientState(GL_VERTEX_ARRAY);
        glEnableClientState(GL_COLOR_ARRAY);
        glVertexPointer(3, GL_FLOAT, 0, places);
        glColorPointer(4, GL_FLOAT, 0, colors);
        glDrawArrays(GL_TRIANGLES, 0, 3);
      }};
  setenv("lnx_FastPath", "1", 1);
  EXPECT_TRUE(looksTheSame({green, redArrays, green, GL_STEP(glRectf, 0.1f, -0.5f, 0.9f, 0.5f)}));
}

TEST_F(Settings, KeepCoordinatesAfterSprites) {
  const Step sprite = {"sprite", [] { glBegin(GL_POINTS), glVertex2f(-0.5f, 0), glEnd(); }};
  const Step quad = {"quad", [] {
                       glBegin(GL_QUADS);
                       for (const auto& [x, y] : {std::pair{0.0f, 0.0f}, {1.0f, 0.0f}, {1.0f, 1.0f}, {0.0f, 1.0f}})
                         glTexCoord2f(x, y), glVertex2f(x, y);
                       glEnd();
                     }};
  setenv("lnx_ILVertexShader", "0", 1);
  EXPECT_TRUE(looksTheSame({GL_STEP(glEnable, GLenum{GL_TEXTURE_2D}), GL_STEP(glEnable, GLenum{GL_POINT_SPRITE}),
                            GL_STEP(glTexEnvi, GLenum{GL_POINT_SPRITE}, GLenum{GL_COORD_REPLACE}, GLint{GL_TRUE}),
                            GL_STEP(glPointSize, 20.0f), sprite, quad}));
}

}  // namespace
