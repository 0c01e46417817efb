// Random lists in a perspective view that clips much of them, with feedback and selection in between: each of these
// switches to the software path and back, which must not affect the next image. LISTS_IN_SPACE=1000 in the environment
// draws as many scenes.
#include <GL/gl.h>

#include <cstdlib>
#include <random>

#include "client/on_machine/fragments.h"

namespace {

class Scene {
 public:
  explicit Scene(unsigned seed) : random_(seed) {}
  int upTo(int maximum) { return static_cast<int>(random_() % static_cast<unsigned>(maximum + 1)); }
  bool oneOf(int cases) { return upTo(cases - 1) == 0; }
  float around(float half) { return half * (static_cast<float>(upTo(64)) / 32 - 1); }

  void commands(GLuint name) {
    for (int steps = 1 + upTo(9); steps; steps--) switch (upTo(14)) {
        case 0:
        case 1:
          changeState();
          break;
        case 2:
          glPushMatrix();
          glRotatef(static_cast<float>(upTo(360)), around(1), around(1), 1);
          primitive();
          glPopMatrix();
          break;
        case 3:
          if (name > 1) glCallList(1 + static_cast<GLuint>(upTo(static_cast<int>(name) - 2)));
          break;
        case 4:
          glPushAttrib(GL_ALL_ATTRIB_BITS);
          changeState();
          primitive();
          glPopAttrib();
          break;
        case 5:
          glTranslatef(around(1), around(1), around(1));
          break;
        case 6: {
          const float color[] = {around(1), around(1), 0.5f, 1};
          glMaterialfv(GL_FRONT_AND_BACK, oneOf(2) ? GL_AMBIENT_AND_DIFFUSE : GL_EMISSION, color);
          break;
        }
        default:
          primitive();
      }
  }

 private:
  void changeState() {
    constexpr GLenum capabilities[] = {GL_LIGHTING, GL_COLOR_MATERIAL, GL_TEXTURE_2D, GL_CULL_FACE,
                                       GL_FOG,      GL_NORMALIZE,      GL_DEPTH_TEST};
    const GLenum capability = capabilities[upTo(6)];
    oneOf(2) ? glEnable(capability) : glDisable(capability);
  }

  void primitive() {
    int count = oneOf(3) ? 150 + upTo(900) : upTo(20);
    const int colors = upTo(3), normals = upTo(3);
    const bool coordinates = oneOf(2);
    const float x = around(6), y = around(4), z = around(8), extent = 0.2f + static_cast<float>(upTo(16)) / 8;
    const auto comes = [this](int often, int i) {
      return often == 3 || (often == 2 && !i) || (often == 1 && oneOf(4));
    };
    const GLenum mode = oneOf(2) ? GL_TRIANGLES : GLenum(upTo(9));
    // It crosses itself: its facing depends on where the end of a command buffer splits it.
    if (mode == GL_POLYGON) count = std::min(count, 20);
    glBegin(mode);
    for (int i = 0; i < count; i++) {
      const float value[] = {around(1), around(1), around(1)};
      if (comes(colors, i)) glColor3f(std::abs(value[0]), std::abs(value[1]), std::abs(value[2]));
      if (comes(normals, i)) glNormal3f(value[1], value[2], 1);
      if (coordinates) glTexCoord2f(value[2], value[0]);
      const float dx = around(extent), dy = around(extent), dz = around(extent);
      glVertex3f(x + dx, y + dy, z + dz);
    }
    glEnd();
  }

  std::mt19937 random_;
};

struct Outcome {
  std::vector<GLubyte> picture = std::vector<GLubyte>(4 * size * size);
  int feedback = 0, hits = 0;
};

Outcome outcomeOf(unsigned seed) {
  constexpr GLuint lists = 4;
  glPushAttrib(GL_ALL_ATTRIB_BITS);
  glLoadIdentity();
  glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
  glFinish();
  Scene scene(seed);
  for (GLuint name = 1; name <= lists; name++) {
    glNewList(name, GL_COMPILE);
    scene.commands(name);
    glEndList();
  }
  const auto call = [](GLuint list, float distance, float angle) {
    glLoadIdentity();
    glTranslatef(0, 0, -distance);
    glRotatef(angle, 0, 1, 0);
    glCallList(list);
  };
  for (GLuint name = lists; name > 1; name--)
    call(name, 6 + static_cast<float>(scene.upTo(10)), static_cast<float>(scene.upTo(360)));
  Outcome outcome;
  glReadPixels(0, 0, size, size, GL_RGBA, GL_UNSIGNED_BYTE, outcome.picture.data());
  std::vector<GLfloat> values(400000);
  glFeedbackBuffer(static_cast<GLsizei>(values.size()), GL_3D_COLOR, values.data());
  glRenderMode(GL_FEEDBACK);
  call(lists, 8, 0);
  outcome.feedback = glRenderMode(GL_RENDER);
  GLuint names[64];
  glSelectBuffer(64, names);
  glRenderMode(GL_SELECT);
  glInitNames();
  glPushName(1);
  call(lists, 8, 0);
  outcome.hits = glRenderMode(GL_RENDER);
  glPopAttrib();
  return outcome;
}

using ListsInSpace = Fragments;

TEST_F(ListsInSpace, DrawTheSameWhenPacked) {
  const char* const wanted = std::getenv("LISTS_IN_SPACE");
  const unsigned seeds = wanted ? static_cast<unsigned>(std::atoi(wanted)) : 40;
  GLXContext contexts[2];
  for (GLXContext& context : contexts) {
    if (&context == contexts) setenv("lnx_PackLists", "0", 1);
    context = program.createContext();
    glXMakeCurrent(program.display, window, context);
    unsetenv("lnx_PackLists");
    glMatrixMode(GL_PROJECTION);
    glFrustum(-1, 1, -1, 1, 2, 30);
    glMatrixMode(GL_MODELVIEW);
    glEnable(GL_DEPTH_TEST);
    glEnable(GL_LIGHT0);
    glClearColor(0, 0, 0.25f, 1);
    const std::uint32_t texels[] = {0xFFFFFFFF, 0xFF4080C0, 0xFFC08040, 0xFF808080};
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 2, 2, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
  }
  for (unsigned seed = 0; seed < seeds; seed++) {
    Outcome outcomes[2];
    for (int i = 0; i < 2; i++) {
      glXMakeCurrent(program.display, window, contexts[i]);
      outcomes[i] = outcomeOf(seed);
      ASSERT_EQ(glGetError(), GLenum{GL_NO_ERROR}) << "seed " << seed;
    }
    int different = 0;
    for (std::size_t i = 0; i < outcomes[0].picture.size(); i += 4) {
      const GLubyte *plain = &outcomes[0].picture[i], *packed = &outcomes[1].picture[i];
      different += std::abs(plain[0] - packed[0]) > 3 || std::abs(plain[1] - packed[1]) > 3;
    }
    EXPECT_LE(different, 6) << "seed " << seed;  // where two surfaces intersect
    EXPECT_EQ(outcomes[0].feedback, outcomes[1].feedback) << "seed " << seed;
    EXPECT_EQ(outcomes[0].hits, outcomes[1].hits) << "seed " << seed;
  }
}

}  // namespace
