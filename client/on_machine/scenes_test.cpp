// Random scenes look the same whoever draws them: the chip, the chip behind the processor's transform, the processor.
// SCENES=count and SCENE=seed in the environment ask for more of them, or for others:
//   SCENES=20000 SCENE=1000 build/checked/test_on_machine agp --gtest_filter='Scenes*'
#include "client/on_machine/scenes.h"

#include <algorithm>
#include <cstdlib>
#include <span>

#include "client/on_machine/pictures.h"
#include "client/on_machine/program.h"
#include "client/on_machine/scene_fragments.h"
#include "client/on_machine/scene_programs.h"
#include "client/on_machine/scene_raster.h"
#include "client/on_machine/scene_textures.h"
#include "client/on_machine/scene_vertices.h"

namespace {

using namespace scenes;

constexpr std::span<const Kind> tables[] = {vertexSteps, fragmentSteps, textureSteps, rasterSteps, programSteps};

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
      for (const GLenum target : {GL_VERTEX_PROGRAM_ARB, GL_FRAGMENT_PROGRAM_ARB})
        glBindProgramARB(target, 1 + (target == GL_FRAGMENT_PROGRAM_ARB));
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
    const Picture picture = readPicture();
    for (const GLenum matrix :
         {GL_PROJECTION, GL_TEXTURE, GL_MODELVIEW1_ARB, GL_MODELVIEW2_ARB, GL_MODELVIEW3_ARB, GL_MODELVIEW}) {
      glMatrixMode(matrix);
      glLoadIdentity();
    }
    glVertexBlendARB(1);
    glUseProgramObjectARB(0);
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
