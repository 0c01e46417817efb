// Random scenes, repeated and changed a little now and then, look the same in recorded frames as in others.
// SCENES=count and SCENE=seed in the environment ask for more of them, or for others:
//   SCENES=2000 SCENE=100 build/checked/test_recorded_frames values --gtest_filter='RecordedScenes*'
#include <algorithm>
#include <cstdlib>

#include "client/on_machine/random_scene.h"
#include "client/on_machine/recorded_frames_driver.h"

namespace {

using namespace scenes;

Step newTexels(Dice& dice) {
  const std::array<GLubyte, 16> texels = [&] {
    std::array<GLubyte, 16> bytes;
    for (GLubyte& byte : bytes) byte = GLubyte(dice.below(256));
    return bytes;
  }();
  return GL_STEP(glTexSubImage2D, GLenum{GL_TEXTURE_2D}, 0, dice.below(7), dice.below(7), 2, 2, GLenum{GL_RGBA},
                 GLenum{GL_UNSIGNED_BYTE}, texels);
}

// Each frame is the one before with a change.
std::vector<Scene> randomFrames(unsigned seed) {
  Dice dice(seed);
  std::vector<Scene> frames{randomScene(dice)};
  const Scene others = randomScene(dice);
  for (int i = 0; i < 6; ++i)  // most scenes have little that can be recorded
    frames[0].insert(frames[0].begin() + dice.below(int(frames[0].size())), drawing(dice, COLOR | NORMAL));
  while (frames.size() < 6) {
    Scene scene = frames.back();
    const auto place = scene.begin() + dice.below(int(scene.size()));
    const Step other = dice.oneIn(4) ? drawing(dice) : others[std::size_t(dice.below(int(others.size())))];
    switch (dice.below(5)) {
      case 0:
        if (scene.size() > 1) scene.erase(place);
        break;
      case 1:
        *place = other;
        break;
      case 2:  // before all that shows them, since a frame is drawn several times
        scene.insert(scene.begin(), newTexels(dice));
        break;
      default:
        scene.insert(place, other);
    }
    frames.push_back(scene);
  }
  return frames;
}

class RecordedScenes : public testing::Test {
 protected:
  RecordedScenes() {
    for (GLXContext& context : contexts) {
      glXMakeCurrent(program.display, window, context = program.createContext());
      prepareContext();
      context == contexts[RECORDED] ? replaySmallFrames() : neverRecord();
    }
  }

  // The first frame that looks otherwise when it is recorded or replayed; as many as there are: none.
  std::size_t firstWrong(const std::vector<Scene>& frames) {
    std::vector<Picture> expected;
    glXMakeCurrent(program.display, window, contexts[PLAIN]);
    prepareContext();
    for (const Scene& scene : frames) expected.push_back(drawScene(scene));
    glXMakeCurrent(program.display, window, contexts[RECORDED]);
    prepareContext();
    for (std::size_t i = 0; i < frames.size(); ++i) {
      for (int again = 0; again < (i ? 2 : 3); ++again) {
        recordNextFrame();
        const Picture picture = drawScene(frames[i]);
        ++drawn;
        replayed += recordedFrame().kind == FrameKind::replayed;
        if (picture.error != expected[i].error || compare(picture, expected[i]).matter()) return i;
      }
    }
    return frames.size();
  }

  void report(unsigned seed, std::vector<Scene> frames) {
    // The fewest frames and steps that still make a difference.
    const auto stillWrong = [&](const std::vector<Scene>& fewer) { return firstWrong(fewer) < fewer.size(); };
    const auto without = [](auto list, std::size_t i) { return list.erase(list.begin() + std::ptrdiff_t(i)), list; };
    for (std::size_t i = frames.size(); i-- > 0 && frames.size() > 1;)
      if (const auto fewer = without(frames, i); stillWrong(fewer)) frames = fewer;
    std::vector<std::string> steps;
    for (const Scene& scene : frames)
      for (const Step& step : scene)
        if (std::ranges::find(steps, step.text) == steps.end()) steps.push_back(step.text);
    for (const std::string& text : steps) {
      std::vector<Scene> fewer = frames;
      for (Scene& scene : fewer) std::erase_if(scene, [&](const Step& step) { return step.text == text; });
      if (stillWrong(fewer)) frames = fewer;
    }
    std::ostringstream text;
    text << "SCENE=" << seed << "\n";
    for (const Scene& scene : frames) {
      text << "a frame:\n";
      for (const Step& step : scene) text << "  " << step.text << "\n";
    }
    ADD_FAILURE() << text.str();
  }

  enum { PLAIN, RECORDED };
  const Program program{{GLX_RGBA, GLX_DOUBLEBUFFER, GLX_ALPHA_SIZE, 8, GLX_DEPTH_SIZE, 24, GLX_STENCIL_SIZE, 8}};
  const Window window = program.createWindow(size, size);
  GLXContext contexts[2];
  int drawn = 0, replayed = 0;
};

TEST_F(RecordedScenes, lookLikeOthers) {
  const unsigned first = asked("SCENE", 1), count = asked("SCENES", 10);
  for (unsigned seed = first; seed != first + count; ++seed) {
    const std::vector<Scene> frames = randomFrames(seed);
    if (firstWrong(frames) < frames.size()) report(seed, frames);
  }
  EXPECT_GT(replayed, drawn / 3);
}

}  // namespace
