// Random scenes, which are repeated with small changes, must look the same in recorded frames as in others.
// SCENES=count and SCENE=seed in the environment set their number and the first seed:
//   SCENES=2000 SCENE=100 build/checked/test_recorded_frames values --gtest_filter='RecordedScenes*'
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <map>

#include "client/on_machine/recorded_frames_driver.h"
#include "client/on_machine/scenes/random_scene.h"
#include "client/on_machine/scenes/tables.h"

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

// Data that a program keeps from frame to frame and changes in place: arrays, a buffer object, lists, and a second
// context. Each frame starts with the same data; arrays are written only where they differ from it.
struct Kept {
  std::array<Vertex, 48> vertices;
  std::array<GLushort, 64> indices;
  bool operator==(const Kept& other) const { return !std::memcmp(this, &other, sizeof other); }
};
Kept kept;
constexpr GLuint keptBuffer = 20, firstList = 30, lists = 3;
std::map<GLXContext, GLXContext> companions;

void startWithTheSame() {
  static const Kept first = [] {
    Dice dice(1);
    Kept values{};
    std::ranges::generate(values.vertices, [&] { return randomVertex(dice); });
    std::ranges::generate(values.indices, [&] { return GLushort(dice.below(48)); });
    return values;
  }();
  if (!(kept == first)) kept = first;
  glBindBufferARB(GL_ARRAY_BUFFER, keptBuffer);
  glBufferDataARB(GL_ARRAY_BUFFER, sizeof kept.vertices, kept.vertices.data(), GL_STATIC_DRAW);
  glBindBufferARB(GL_ARRAY_BUFFER, 0);
  std::array<GLubyte, 8 * 8 * 4> texels;
  for (std::size_t i = 0; i < texels.size(); ++i) texels[i] = GLubyte(37 * i);
  glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 8, 8, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
  for (GLuint list = 0; list < lists; ++list) {
    glNewList(firstList + list, GL_COMPILE);
    glColor3f(0.5f, 1, float(list) / 2);
    glEndList();
  }
}

GLenum anyMode(Dice& dice) { return GLenum(dice.below(GL_POLYGON + 1)); }
// Attributes that every recording supports, and sometimes others.
int attributesOf(Dice& dice) { return dice.below(4) | (dice.oneIn(8) ? dice.below(128) : 0); }

Step inPlace(Dice& dice) {
  const int at = dice.below(48);
  const Vertex vertex = randomVertex(dice);
  if (dice.oneIn(3)) {
    const auto index = GLushort(dice.below(48));
    return {"indices[" + std::to_string(at) + "] = " + std::to_string(index), [=] { kept.indices[at] = index; }};
  }
  std::ostringstream text;
  text << "vertices[" << at << "] = ";
  print(text, vertex.place);
  if (dice.oneIn(3))
    return {text.str() + ", in the buffer", [=] {
              glBindBufferARB(GL_ARRAY_BUFFER, keptBuffer);
              glBufferSubDataARB(GL_ARRAY_BUFFER, at * GLintptr{sizeof vertex}, sizeof vertex, &vertex);
              glBindBufferARB(GL_ARRAY_BUFFER, 0);
            }};
  return {text.str(), [=] { kept.vertices[at] = vertex; }};
}

Step keptDrawing(Dice& dice) {
  const GLenum mode = anyMode(dice);
  const int way = dice.below(6), first = dice.below(24), count = dice.below(25), attributes = attributesOf(dice);
  std::ostringstream text;
  text << "draw kept vertices, mode " << mode << ", way " << way << ", attributes " << attributes << ", first " << first
       << ", count " << count;
  return {text.str(), [=] {
            if (way == 0) {
              glBegin(mode);
              for (int i = first; i < first + count; ++i) {
                give(kept.vertices[i], attributes);
                glVertex3fv(kept.vertices[i].place.data());
              }
              return glEnd();
            }
            glPushClientAttrib(GL_CLIENT_VERTEX_ARRAY_BIT);
            if (way == 1) glBindBufferARB(GL_ARRAY_BUFFER, keptBuffer);
            setVertexArrays(way == 1 ? 0 : reinterpret_cast<std::uintptr_t>(kept.vertices.data()), attributes);
            if (way < 4) {
              glDrawArrays(mode, first, count);
            } else if (way == 4) {
              glDrawElements(mode, count, GL_UNSIGNED_SHORT, kept.indices.data() + first);
            } else {
              glBegin(mode);
              for (int i = first; i < first + count; ++i) glArrayElement(kept.indices[i]);
              glEnd();
            }
            glPopClientAttrib();
            give({{}, {0, 0, 1}, {}, {1, 0.5f, 0.25f, 1}, {{0, 0, 0, 1}, {0, 0, 0, 1}}, {1, 0, 0, 0}, 0, GL_TRUE},
                 attributes);
          }};
}

// A call between two vertices; recordings do not support most of them.
Step between(Dice& dice) {
  switch (dice.below(9)) {
    case 0:
      return GL_STEP(glCallList, firstList + GLuint(dice.below(lists)));
    case 1:
      return GL_STEP(glMaterialfv, GLenum{GL_FRONT_AND_BACK}, GLenum{GL_DIFFUSE}, dice.vector(0, 1));
    case 2:
      return GL_STEP(glArrayElement, 0);
    case 3:
      return GL_STEP(glVertex4f, dice.from(-1.f, 1.f), dice.from(-1.f, 1.f), 0.f, dice.from(0.8f, 1.5f));
    case 4:
      return GL_STEP(glLineWidth, 3.f);  // an error
    case 5:
      return GL_STEP(glEdgeFlag, GLboolean(dice.below(2)));
    case 6:
      return GL_STEP(glTexCoord2f, dice.from(0.f, 1.f), dice.from(0.f, 1.f));
    case 7:
      return GL_STEP(glVertex2f, dice.from(-1.f, 1.f), dice.from(-1.f, 1.f));
    default:
      return GL_STEP(glColor3f, dice.from(0.f, 1.f), 0.5f, 0.f);
  }
}

Step mixedPrimitive(Dice& dice) {
  Step step = GL_STEP(glBegin, anyMode(dice));
  for (int count = dice.below(12); count > 0; --count) {
    if (dice.oneIn(3)) step = step + GL_STEP(glColor4fv, dice.vector(0, 1));
    if (dice.oneIn(6)) step = step + between(dice);
    step = step + GL_STEP(glVertex3fv, dice.vector<3>(-1, 1));
  }
  return step + GL_STEP(glEnd);
}

Step listStep(Dice& dice) {
  const GLuint list = firstList + GLuint(dice.below(lists));
  if (dice.below(3)) return GL_STEP(glCallList, list);
  const Step content = dice.below(2) ? mixedPrimitive(dice) : between(dice);
  return GL_STEP(glNewList, list, dice.of<GLenum>({GL_COMPILE, GL_COMPILE, GL_COMPILE_AND_EXECUTE})) + content +
         GL_STEP(glEndList);
}

Step inTheOtherContext(Dice& dice) {
  const Step step = dice.oneIn(3) ? GL_STEP(glClear, GLbitfield{GL_DEPTH_BUFFER_BIT}) : mixedPrimitive(dice);
  return {"in the other context: " + step.text, [take = step.take] {
            const GLXContext context = glXGetCurrentContext();
            glXMakeCurrent(glXGetCurrentDisplay(), glXGetCurrentDrawable(), companions[context]);
            glColor3f(0, 0.5f, 1);
            take();
            glXMakeCurrent(glXGetCurrentDisplay(), glXGetCurrentDrawable(), context);
          }};
}

Step currentColor(Dice&) {
  return {"the current colour, turned round", [] {
            std::array<float, 4> color;
            glGetFloatv(GL_CURRENT_COLOR, color.data());
            glColor4f(color[2], color[0], color[1], color[3]);
          }};
}

// More vertices than fit into a draw, a group or a buffer.
Step longPrimitive(Dice& dice) {
  const GLenum mode = anyMode(dice);
  const int count = dice.of({300, 1000, 4000}) + dice.below(7), attributes = attributesOf(dice),
            moved = dice.below(count);
  const bool arrays = dice.below(2);
  std::ostringstream text;
  text << "draw " << count << (arrays ? " vertices" : " single vertices") << ", mode " << mode << ", attributes "
       << attributes << ", another place for " << moved;
  return {text.str(), [=] {
            std::vector<Vertex> all;
            for (int i = 0; i < count; ++i) all.push_back(kept.vertices[i % 48]);
            all[std::size_t(moved)].place[1] += 0.1f;
            if (arrays) {
              glPushClientAttrib(GL_CLIENT_VERTEX_ARRAY_BIT);
              setVertexArrays(reinterpret_cast<std::uintptr_t>(all.data()), attributes);
              glDrawArrays(mode, 0, count);
              glPopClientAttrib();
            } else {
              glBegin(mode);
              for (const Vertex& vertex : all) give(vertex, attributes), glVertex3fv(vertex.place.data());
              glEnd();
            }
            resetCurrentValues(attributes);
          }};
}

Step oddPrimitive(Dice& dice) {
  Step step = GL_STEP(glBegin, anyMode(dice));
  for (int count = dice.from(3, 12), odd = dice.of({1, 2, 12}); count > 0; --count) {
    auto place = dice.vector<3>(-1, 1);
    if (count <= odd)
      place[std::size_t(dice.below(3))] = dice.of({INFINITY, -INFINITY, NAN, 1e38f, -1e38f, -1e10f, 1e-41f, 3e5f});
    step = step + GL_STEP(glVertex3fv, place);
  }
  return step + GL_STEP(glEnd);
}

Step materialColor(Dice& dice) {
  return flip(dice, GL_COLOR_MATERIAL) + GL_STEP(glColor4fv, dice.vector(0, 1)) + flip(dice, GL_COLOR_MATERIAL) +
         Step{"the material's colour, turned round", [] {
                std::array<float, 4> color;
                glGetMaterialfv(GL_FRONT, GL_DIFFUSE, color.data());
                glColor4f(color[2], color[0], color[1], color[3]);
              }};
}

const Kind programSteps[] = {
    {6, keptDrawing},
    {4, mixedPrimitive},
    {3, inPlace},
    {2, listStep},
    {1, inTheOtherContext},
    {1, currentColor},
    {1, materialColor},
    {1, longPrimitive},
    {1, oddPrimitive},
    {1, newTexels},
    {2, [](Dice& dice) { return flip(dice, GL_TEXTURE_2D, 3) + flip(dice, GL_LIGHTING, 3) + flip(dice, GL_LIGHT0); }},
    {1, [](Dice& dice) { return GL_STEP(glRectf, dice.from(-1.f, 0.f), -0.5f, dice.from(0.f, 1.f), 0.3f); }},
    {1, [](Dice& dice) { return dice.below(2) ? GL_STEP(glFlush) : GL_STEP(glFinish); }},
    {1,
     [](Dice& dice) {
       return GL_STEP(glClear, dice.of<GLbitfield>({GL_DEPTH_BUFFER_BIT, GL_STENCIL_BUFFER_BIT}));
     }},
    {1, [](Dice& dice) { return GL_STEP(glNormal3fv, dice.vector<3>(0.1f, 1)) + GL_STEP(glTexCoord2f, 0.3f, 0.6f); }},
    {2, [](Dice& dice) { return GL_STEP(glColor4fv, dice.vector(0, 1)); }},
    {1,  // out of the view and back
     [](Dice& dice) {
       return GL_STEP(glTranslatef, dice.of({-2.5f, 2.5f}), 0.f, 0.f);
     }},
};

Scene programScene(Dice& dice) {
  std::vector<const Kind*> kinds;
  for (const Kind& kind : programSteps)
    kinds.insert(kinds.end(), std::size_t(kind.chances * dice.of({0, 1, 1, 3})), &kind);
  kinds.push_back(&programSteps[0]);
  Scene scene;
  for (int count = dice.from(4, 24); count; --count)
    scene.push_back(kinds[std::size_t(dice.below(int(kinds.size())))]->make(dice));
  for (int count = dice.of({0, 0, 1, 3}); count; --count)
    scene.insert(scene.begin() + dice.below(int(scene.size())),
                 vertexSteps[dice.below(int(std::size(vertexSteps)))].make(dice));
  return scene;
}

// Each frame is the one before with one change.
std::vector<Scene> randomFrames(Dice& dice, Scene (*make)(Dice&)) {
  std::vector<Scene> frames{make(dice)};
  const Scene others = make(dice);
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
      case 2:
        scene.insert(place, newTexels(dice));
        break;
      default:
        scene.insert(place, other);
    }
    frames.push_back(scene);
  }
  return frames;
}

// Adds primitives that can be recorded, of which most random scenes have few.
Scene richScene(Dice& dice) {
  Scene scene = randomScene(dice);
  for (int i = 0; i < 6; ++i)
    scene.insert(scene.begin() + dice.below(int(scene.size())), drawing(dice, COLOR | NORMAL));
  return scene;
}

// The same chip draws both, so that colours hardly differ.
bool same(const Picture& one, const Picture& other) {
  for (std::size_t i = 0; i < one.color.size(); ++i)
    if (std::abs(one.color[i] - other.color[i]) > 2) return false;
  return one.stencil == other.stencil;
}

class RecordedScenes : public testing::Test {
 protected:
  RecordedScenes() { renewContexts(); }

  void renewContexts() {
    glXMakeCurrent(program.display, None, nullptr);
    for (const auto& [context, companion] : std::exchange(companions, {}))
      for (const GLXContext one : {context, companion}) glXDestroyContext(program.display, one);
    for (const bool recorded : {false, true}) {
      // Recorded frames also draw lists that are stored as packets.
      const GLXContext context = contexts[recorded] =
          program.createContext("lnx_ListPacketVertices", recorded ? "5000" : "0");
      companions[context] = program.createContext();
      for (const GLXContext one : {companions[context], context}) {
        glXMakeCurrent(program.display, window, one);
        prepareContext();
        recorded ? replaySmallFrames() : neverRecord();
      }
    }
  }

  // Draws all frames in a plain context and again in the other one. Returns the index of the first frame that differs,
  // or their number.
  std::size_t firstWrong(const std::vector<Scene>& frames, int again = RECORDED) {
    std::vector<Picture> expected;
    glXMakeCurrent(program.display, window, contexts[PLAIN]);
    prepareContext();
    for (const Scene& scene : frames) {
      startWithTheSame();
      expected.push_back(drawScene(scene));
    }
    glXMakeCurrent(program.display, window, contexts[again]);
    prepareContext();
    for (int i = 0; i < 2; ++i) glClear(GL_COLOR_BUFFER_BIT);  // drops what is recorded of earlier scenes
    for (std::size_t i = 0; i < frames.size(); ++i) {
      for (int times = i ? 2 : 3; times; --times) {
        startWithTheSame();
        if (again == RECORDED) recordNextFrame();
        const Picture picture = drawScene(frames[i]);
        ++drawn;
        replayed += recordedFrame().kind == FrameKind::replayed;
        if (picture.error != expected[i].error || !same(picture, expected[i])) return i;
      }
    }
    return frames.size();
  }

  // Reports the smallest set of frames and steps that still fails.
  void report(unsigned seed, std::vector<Scene> frames) {
    // With new contexts each time, so that earlier draws have no effect.
    const auto isWrong = [&](const std::vector<Scene>& some, int again) {
      return renewContexts(), firstWrong(some, again) < some.size();
    };
    const bool always = isWrong(frames, PLAIN);
    const bool alone = always || isWrong(frames, RECORDED);
    const auto without = [](auto list, std::size_t i) { return list.erase(list.begin() + std::ptrdiff_t(i)), list; };
    const auto reduceTo = [&](const std::vector<Scene>& fewer) {
      if (alone && isWrong(fewer, always ? PLAIN : RECORDED)) frames = fewer;
    };
    for (std::size_t i = frames.size(); i-- > 0 && frames.size() > 1;) reduceTo(without(frames, i));
    std::vector<std::string> steps;
    for (const Scene& scene : frames)
      for (const Step& step : scene)
        if (std::ranges::find(steps, step.text) == steps.end()) steps.push_back(step.text);
    for (const std::string& text : steps) {
      std::vector<Scene> fewer = frames;
      for (Scene& scene : fewer) std::erase_if(scene, [&](const Step& step) { return step.text == text; });
      reduceTo(fewer);
    }
    for (std::size_t frame = 0; frame < frames.size(); ++frame)
      for (std::size_t i = frames[frame].size(); i-- > 0;) {
        std::vector<Scene> fewer = frames;
        fewer[frame] = without(frames[frame], i);
        reduceTo(fewer);
      }
    std::ostringstream text;
    text << "SCENE=" << seed
         << (always  ? ", also when nothing is recorded"
             : alone ? ""
                     : ", only behind the seeds before")
         << "\n";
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

TEST_F(RecordedScenes, MatchPlainFrames) {
  const unsigned first = environmentNumber("SCENE", 1), count = environmentNumber("SCENES", 10);
  for (unsigned seed = first; seed != first + count; ++seed) {
    for (Scene (*const make)(Dice&) : {richScene, programScene}) {
      Dice dice(seed);
      const std::vector<Scene> frames = randomFrames(dice, make);
      if (firstWrong(frames) < frames.size()) report(seed, frames);
    }
  }
  if (HasFailure()) return;        // the reduction has drawn many frames
  EXPECT_GT(replayed, drawn / 5);  // a recording ends when the frames have grown
}

}  // namespace
