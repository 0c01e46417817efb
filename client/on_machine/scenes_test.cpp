// Random scenes look the same whoever draws them: the chip, the chip behind the processor's transform, the processor.
// SCENES=count and SCENE=seed in the environment ask for more of them, or for others:
//   SCENES=20000 SCENE=1000 build/checked/test_on_machine agp --gtest_filter='Scenes*'
#include "client/on_machine/scenes.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <span>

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

struct Picture {
  std::vector<std::uint8_t> color = std::vector<std::uint8_t>(size * size * 4);
  std::vector<float> depth = std::vector<float>(size * size);
  std::vector<std::uint8_t> stencil = std::vector<std::uint8_t>(size * size);
  GLenum error = GL_NO_ERROR;
};

// Does the pixel lie between those that the other picture has there and beside it? Corners are rounded to a grid, which
// moves a steep slope by a part of a pixel.
bool fits(const Picture& one, const Picture& other, int x, int y, int reach) {
  const auto between = [&](auto Picture::*plane, int channels, int channel, auto tolerance, float part) {
    const auto range = [&](int around) {
      float least = INFINITY, most = -INFINITY;
      for (int v = std::max(y - around, 0); v <= std::min(y + around, size - 1); ++v)
        for (int u = std::max(x - around, 0); u <= std::min(x + around, size - 1); ++u) {
          const auto value =
              static_cast<float>((other.*plane)[static_cast<std::size_t>((v * size + u) * channels + channel)]);
          least = std::min(least, value), most = std::max(most, value);
        }
      return std::pair{least, most};
    };
    const auto [least, most] = range(reach);
    const auto [low, high] = range(1);
    const auto value = static_cast<float>((one.*plane)[static_cast<std::size_t>((y * size + x) * channels + channel)]);
    const float allowed = tolerance + part * (high - low);
    return value + allowed >= least && value <= most + allowed;
  };
  constexpr float moved = 0.1f;
  for (int channel = 0; channel < 4; ++channel)
    if (!between(&Picture::color, 4, channel, 6.0f, moved)) return false;
  return between(&Picture::depth, 1, 0, 3e-3f, moved) && between(&Picture::stencil, 1, 0, 0.0f, 0);
}

// An edge may lie one pixel further on, which GL leaves open.
struct Differences {
  std::vector<int> areas, edges;  // pixels
  bool matter() const { return areas.size() > 12 || edges.size() > 200; }
};

Differences compare(const Picture& a, const Picture& b) {
  Differences found;
  for (int y = 0; y < size; ++y)
    for (int x = 0; x < size; ++x)
      if (!fits(a, b, x, y, 0))
        (fits(a, b, x, y, 1) || fits(b, a, x, y, 1) ? found.edges : found.areas).push_back(y * size + x);
  return found;
}

struct Road {
  const char *option, *value;
};
// In this order: once a context has done without the chip's transform, all later ones of the program do.
constexpr Road roads[] = {
    {"lnx_SoftwareRendering", "0"}, {"lnx_HardwareTransform", "0"}, {"lnx_SoftwareRendering", "1"}};
enum { CHIP, PROCESSOR_TRANSFORMS, PROCESSOR };

class Scenes : public testing::Test {
 protected:
  Scenes() {
    for (std::size_t i = 0; i < std::size(roads); ++i) {
      setenv(roads[i].option, roads[i].value, 1);
      contexts[i] = program.createContext();
      glXMakeCurrent(program.display, window, contexts[i]);
      unsetenv(roads[i].option);
      glClearColor(0.2f, 0.1f, 0.3f, 0.5f);
      glDisable(GL_DITHER);
      glDepthFunc(GL_LEQUAL);
      GLubyte texels[8][8][4];
      for (int texel = 0; texel < 64; ++texel) {
        const int x = texel % 8, y = texel / 8;
        std::ranges::copy(std::array{GLubyte(30 * x), GLubyte(30 * y), GLubyte(90), GLubyte(255 - 10 * x)},
                          texels[y][x]);
      }
      for (const GLenum target : {GL_TEXTURE_2D, GL_TEXTURE_RECTANGLE_ARB}) {  // the same on every unit
        glTexImage2D(target, 0, GL_RGBA, 8, 8, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
        glTexParameteri(target, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
      }
    }
  }

  const Program program{{GLX_RGBA, GLX_DOUBLEBUFFER, GLX_ALPHA_SIZE, 8, GLX_DEPTH_SIZE, 24, GLX_STENCIL_SIZE, 8}};
  const Window window = program.createWindow(size, size);
  GLXContext contexts[std::size(roads)];

  // Scenes leave the contexts as they were. What no attribute group saves is set back here.
  Picture draw(const Scene& scene, int road) const {
    glXMakeCurrent(program.display, window, contexts[road]);
    glPushAttrib(GL_ALL_ATTRIB_BITS);
    glPushClientAttrib(GL_CLIENT_ALL_ATTRIB_BITS);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
    for (const Step& step : scene) step.take();
    Picture picture;
    glReadPixels(0, 0, size, size, GL_RGBA, GL_UNSIGNED_BYTE, picture.color.data());
    glReadPixels(0, 0, size, size, GL_DEPTH_COMPONENT, GL_FLOAT, picture.depth.data());
    glReadPixels(0, 0, size, size, GL_STENCIL_INDEX, GL_UNSIGNED_BYTE, picture.stencil.data());
    picture.error = glGetError();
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
  bool differ(const Scene& scene, int road) const {
    return std::ranges::all_of(std::array{0.0f, 0.011f, -0.007f, 0.019f}, [&](float aside) {
      Scene moved = scene;
      moved.insert(moved.begin(), GL_STEP(glTranslatef, aside, aside / 2, 0.0f));
      const Picture expected = draw(moved, PROCESSOR), other = draw(moved, road);
      return expected.error != other.error || compare(expected, other).matter();
    });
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

}  // namespace
