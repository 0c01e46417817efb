// Random scenes look the same whoever draws them: the chip, the chip behind the processor's transform, the processor;
// and with any of the driver's settings.
// SCENES=count and SCENE=seed in the environment ask for more of them, or for others:
//   SCENES=20000 SCENE=1000 build/checked/test_on_machine agp --gtest_filter='Scenes*'
#include "client/on_machine/scenes.h"

#include <algorithm>
#include <cstdlib>
#include <span>

#include "client/on_machine/pictures.h"
#include "client/on_machine/program.h"
#include "client/on_machine/scene_fragments.h"
#include "client/on_machine/scene_textures.h"
#include "client/on_machine/scene_vertices.h"

namespace {

using namespace scenes;

constexpr std::span<const Kind> tables[] = {vertexSteps, fragmentSteps, textureSteps};

using Scene = std::vector<Step>;

// Each scene has kinds that it leaves out and others that it likes, so that things meet which seldom would.
Scene randomScene(unsigned seed) {
  Dice dice(seed);
  std::vector<const Kind*> kinds;
  for (const auto& table : tables)
    for (const Kind& kind : table) kinds.insert(kinds.end(), std::size_t(kind.chances * dice.of({0, 0, 1, 3})), &kind);
  Scene scene;
  for (int count = dice.from(5, 40); count && !kinds.empty(); --count) {
    scene.push_back(kinds[std::size_t(dice.below(int(kinds.size())))]->make(dice));
    if (dice.oneIn(4)) scene.push_back(drawing(dice));
  }
  scene.push_back(drawing(dice));
  return scene;
}

struct Road {
  const char *option, *value;
};
// In this order: once a context has done without the chip's transform, all later ones of the program do.
constexpr Road roads[] = {
    {"lnx_SoftwareRendering", "0"}, {"lnx_HardwareTransform", "0"}, {"lnx_SoftwareRendering", "1"}};
enum { CHIP, PROCESSOR_TRANSFORMS, PROCESSOR };

// A new context as scenes expect it.
void prepare() {
  glClearColor(0.2f, 0.1f, 0.3f, 0.5f);
  glDisable(GL_DITHER);
  glDepthFunc(GL_LEQUAL);
  GLubyte texels[8][8][4];
  for (int texel = 0; texel < 64; ++texel) {
    const int x = texel % 8, y = texel / 8;
    std::ranges::copy(std::array{GLubyte(30 * x), GLubyte(30 * y), GLubyte(90), GLubyte(255 - 10 * x)}, texels[y][x]);
  }
  for (const GLenum target : {GL_TEXTURE_2D, GL_TEXTURE_RECTANGLE_ARB}) {  // the same on every unit
    glTexImage2D(target, 0, GL_RGBA, 8, 8, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
    glTexParameteri(target, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
  }
  std::vector<GLbyte> offsets;
  for (int texel = 0; texel < 64; ++texel)
    offsets.insert(offsets.end(), {static_cast<GLbyte>(texel % 8 * 8), static_cast<GLbyte>(-texel)});
  glBindTexture(GL_TEXTURE_2D, bumps);
  glTexImage2D(GL_TEXTURE_2D, 0, GL_DUDV_ZOX, 8, 8, 0, GL_DUDV_ZOX, GL_BYTE, offsets.data());
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
  glBindTexture(GL_TEXTURE_2D, 0);
}

// Scenes leave the context as it was. What no attribute group saves is set back here.
Picture drawScene(const Scene& scene) {
  glPushAttrib(GL_ALL_ATTRIB_BITS);
  glPushClientAttrib(GL_CLIENT_ALL_ATTRIB_BITS);
  glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
  for (const Step& step : scene) step.take();
  const Picture picture = readPicture();
  for (const GLenum matrix :
       {GL_PROJECTION, GL_TEXTURE, GL_MODELVIEW1_ARB, GL_MODELVIEW2_ARB, GL_MODELVIEW3_ARB, GL_MODELVIEW}) {
    glMatrixMode(matrix);
    glLoadIdentity();
  }
  glVertexBlendARB(1);
  glPopClientAttrib();
  glPopAttrib();
  return picture;
}

// Which face a sliver shows hangs on how its corners are rounded, and with it all of its picture. What is wrong is so
// wherever the scene lies.
template <class Draw, class DrawOther>
bool differWherever(const Scene& scene, Draw draw, DrawOther drawOther) {
  return std::ranges::all_of(std::array{0.0f, 0.011f, -0.007f, 0.019f}, [&](float aside) {
    Scene moved = scene;
    moved.insert(moved.begin(), GL_STEP(glTranslatef, aside, aside / 2, 0.0f));
    const Picture expected = draw(moved), other = drawOther(moved);
    return expected.error != other.error || compare(expected, other).matter();
  });
}

class Scenes : public testing::Test {
 protected:
  Scenes() {
    for (std::size_t i = 0; i < std::size(roads); ++i) {
      setenv(roads[i].option, roads[i].value, 1);
      contexts[i] = program.createContext();
      glXMakeCurrent(program.display, window, contexts[i]);
      unsetenv(roads[i].option);
      prepare();
    }
  }

  const Program program{{GLX_RGBA, GLX_DOUBLEBUFFER, GLX_ALPHA_SIZE, 8, GLX_DEPTH_SIZE, 24, GLX_STENCIL_SIZE, 8}};
  const Window window = program.createWindow(size, size);
  GLXContext contexts[std::size(roads)];

  Picture draw(const Scene& scene, int road) const {
    glXMakeCurrent(program.display, window, contexts[road]);
    return drawScene(scene);
  }

  bool differ(const Scene& scene, int road) const {
    return differWherever(
        scene, [this](const Scene& moved) { return draw(moved, PROCESSOR); },
        [this, road](const Scene& moved) { return draw(moved, road); });
  }

  // The fewest steps that still make a difference.
  Scene reduce(Scene scene, int road) const {
    for (int pass = 0; pass < 2; ++pass)
      for (std::size_t i = scene.size(); i-- > 0;) {
        Scene shorter = scene;
        shorter.erase(shorter.begin() + static_cast<std::ptrdiff_t>(i));
        if (differ(shorter, road)) scene = shorter;
      }
    return scene;
  }

  void report(unsigned seed, const Scene& scene, int road) const {
    const Scene few = reduce(scene, road);
    const Picture expected = draw(few, PROCESSOR), other = draw(few, road);
    const Differences differences = compare(expected, other);
    const std::vector<int>& places = differences.areas.empty() ? differences.edges : differences.areas;
    std::ostringstream text;
    text << "SCENE=" << seed << " with " << roads[road].option << " " << roads[road].value << ": "
         << differences.areas.size() << " pixels differ, " << differences.edges.size() << " at edges, errors "
         << expected.error << " and " << other.error << "\n";
    for (const Step& step : few) text << "  " << step.text << "\n";
    if (!places.empty()) {
      const auto place = static_cast<std::size_t>(places[places.size() / 2]);
      text << "  at " << place % size << ", " << place / size << ":";
      for (const Picture* picture : {&expected, &other}) {
        for (std::size_t c = 0; c < 4; ++c) text << " " << +picture->color[4 * place + c];
        text << " depth " << picture->depth[place] << " stencil " << +picture->stencil[place]
             << (picture == &expected ? ", not" : "\n");
      }
    }
    ADD_FAILURE() << text.str();
  }
};

unsigned asked(const char* name, unsigned usual) {
  const char* value = std::getenv(name);
  return value ? static_cast<unsigned>(std::strtoul(value, nullptr, 10)) : usual;
}

TEST_F(Scenes, lookTheSameOnAllRoads) {
  const unsigned first = asked("SCENE", 1), count = asked("SCENES", 60);
  for (unsigned seed = first; seed != first + count; ++seed) {
    const Scene scene = randomScene(seed);
    for (const int road : {CHIP, PROCESSOR_TRANSFORMS})
      if (differ(scene, road)) report(seed, scene, road);
  }
}

// ---- Settings ------------------------------------------------------------------------------------------------------

// They say how a picture is made, never what it shows.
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
                                    "lnx_KeepBufferPlacement",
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
  const Program program{{GLX_RGBA, GLX_DOUBLEBUFFER, GLX_ALPHA_SIZE, 8, GLX_DEPTH_SIZE, 24, GLX_STENCIL_SIZE, 8}};
  struct Place {
    Window window;
    GLXContext context;
  };
  const Place plain = open();

  // Both read the settings when they are made.
  Place open() const {
    const Place place{program.createWindow(size, size), program.createContext()};
    glXMakeCurrent(program.display, place.window, place.context);
    prepare();
    return place;
  }
  // By a window and a context that have the present settings.
  bool looksTheSame(const Scene& scene) const {
    const Place other = open();
    for (const char* name : settings) unsetenv(name);
    const auto drawIn = [this](const Place& place) {
      return [this, &place](const Scene& moved) {
        glXMakeCurrent(program.display, place.window, place.context);
        return drawScene(moved);
      };
    };
    const bool same = !differWherever(scene, drawIn(plain), drawIn(other));
    glXMakeCurrent(program.display, None, nullptr);
    glXDestroyContext(program.display, other.context);
    XDestroyWindow(program.display, other.window);
    return same;
  }
};

// SETTINGS=count and SETTING=seed ask for more of them, or for others.
TEST_F(Settings, changeNoPicture) {
  const unsigned first = asked("SETTING", 1), count = asked("SETTINGS", 60);
  for (unsigned seed = first; seed != first + count; ++seed) {
    Dice dice(seed);
    std::string chosen;
    for (int more = dice.from(1, 6); more; --more) {
      const char* const name = settings[dice.below(int(std::size(settings)))];
      const char* const value = dice.of({"0", "1", "1", "-1", "2", "99999999999999999999", "none"});
      setenv(name, value, 1);
      chosen += std::string(" ") + name + "=" + value;
    }
    EXPECT_TRUE(looksTheSame(randomScene(seed))) << "SETTING=" << seed << chosen;
  }
}

Step square(float left, bool colored) {
  return {"square", [=] {
            const float places[] = {left, -0.5f, left + 0.8f, -0.5f, left + 0.8f, 0.5f, left, 0.5f};
            static constexpr GLubyte colors[4][4] = {{255}, {255}, {255}, {255}};
            glEnableClientState(GL_VERTEX_ARRAY);
            if (colored) glEnableClientState(GL_COLOR_ARRAY);
            glVertexPointer(2, GL_FLOAT, 0, places);
            glColorPointer(4, GL_UNSIGNED_BYTE, 0, colors);
            glDrawArrays(GL_QUADS, 0, 4);
            glDisableClientState(GL_COLOR_ARRAY);
          }};
}

TEST_F(Settings, leaveTheCurrentColorBehindArrays) {
  const Step green = GL_STEP(glColor4fv, std::array{0.0f, 1.0f, 0.0f, 1.0f});
  setenv("lnx_FastPath", "1", 1);
  EXPECT_TRUE(looksTheSame({green, square(-0.9f, true), green, square(0.1f, false)}));
}

TEST_F(Settings, leaveCoordinatesBehindSprites) {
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
