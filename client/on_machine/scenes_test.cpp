// Random scenes look the same whoever draws them: the chip, the chip behind the processor's transform, the processor.
// SCENES=count and SCENE=seed in the environment ask for more of them, or for others:
//   SCENES=20000 SCENE=1000 build/checked/test_on_machine agp --gtest_filter='Scenes*'
#include <algorithm>
#include <cstdlib>

#include "client/on_machine/random_scene.h"

namespace {

using namespace scenes;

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
      prepareContext();
    }
  }

  const Program program{
      {GLX_RGBA, GLX_DOUBLEBUFFER, GLX_ALPHA_SIZE, 8, GLX_DEPTH_SIZE, 24, GLX_STENCIL_SIZE, 8, GLX_ACCUM_RED_SIZE, 16}};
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
        if (differ(shorter, road)) {
          scene = shorter;
          continue;
        }
        for (std::size_t held = scene[i].held.size(); held-- > 0;) {
          std::vector<Step> fewer = scene[i].held;
          fewer.erase(fewer.begin() + static_cast<std::ptrdiff_t>(held));
          shorter = scene;
          shorter[i] = scene[i].hold(fewer);
          if (differ(shorter, road)) scene = shorter;
        }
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

TEST_F(Scenes, lookTheSameOnAllRoads) {
  const unsigned first = asked("SCENE", 1), count = asked("SCENES", 60);
  for (unsigned seed = first; seed != first + count; ++seed) {
    Dice dice(seed);
    const Scene scene = randomScene(dice);
    for (const int road : {CHIP, PROCESSOR_TRANSFORMS})
      if (differ(scene, road)) report(seed, scene, road);
  }
}

}  // namespace
