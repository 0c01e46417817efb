// Fixed-function fragment processing, from GL calls to the screen.
#include "client/on_machine/fragments.h"

#include <string>

namespace {

// Sets up one part of the fixed-function pipeline per test, draws with it, and compares a few
// pixels with colours worked out from GL's formulas. The fixture makes a new context for each
// test, so state that a test does not set has GL's initial value, and nothing is restored at the
// end. Within a test, state carries over from one draw to the next, and several expectations build
// on that.
TEST_F(Fragments, InterpolateVertexColors) {
  glBegin(GL_QUADS);
  glColor3f(0, 0, 1);
  glVertex2i(0, 0);
  glColor3f(1, 0, 1);
  glVertex2i(size, 0);
  glColor3f(1, 1, 1);
  glVertex2i(size, size);
  glColor3f(0, 1, 1);
  glVertex2i(0, size);
  glEnd();
  show();
  // Colours belong to pixel centres: x = 20 gives 20.5 / 64 = 0.32 of red.
  for (const int x : {0, 20, 63})
    for (const int y : {0, 31, 63}) expect(x, y, {(float(x) + 0.5f) / size, (float(y) + 0.5f) / size, 1}, "ramp");
}

TEST_F(Fragments, AddTheSecondaryColorIfEnabled) {
  glColor3f(0.5f, 0.25f, 0.75f);
  const auto glSecondaryColor = find<PFNGLSECONDARYCOLOR3FPROC>("glSecondaryColor3f");
  // Set before GL_COLOR_SUM is enabled, so the first picture also shows that it has no effect yet.
  glSecondaryColor(0.25f, 0, 0.5f);
  quad();
  show();
  expect(5, 5, {0.5f, 0.25f, 0.75f}, "one colour");
  glEnable(GL_COLOR_SUM);
  quad();
  show();
  // Blue is 0.75 + 0.5 = 1.25, clamped to 1.
  expect(5, 5, {0.75f, 0.25f, 1}, "the sum");
}

TEST_F(Fragments, BlendWithFog) {
  const auto glFogCoord = find<PFNGLFOGCOORDFPROC>("glFogCoordf");
  const float fog[] = {0, 1, 0.5f, 1};
  glColor3f(1, 0, 0);
  glEnable(GL_FOG);
  glFogi(GL_FOG_MODE, GL_LINEAR);
  glFogf(GL_FOG_START, 0);
  glFogf(GL_FOG_END, 4);
  glFogfv(GL_FOG_COLOR, fog);
  // Takes the distance from glFogCoord instead of the fragment's depth.
  glFogi(GL_FOG_COORDINATE_SOURCE, GL_FOG_COORDINATE);
  for (const GLenum hint : {GL_FASTEST, GL_NICEST})
    for (const float distance : {1.0f, 3.0f}) {
      glHint(GL_FOG_HINT, hint);
      glFogCoord(distance);
      quad();
      show();
      // The part of the colour that the fog leaves. Distance 1 of 4 leaves 0.75: red 0.75, green
      // 0.25, blue 0.125.
      const float left = 1 - distance / 4;
      expect(30, 30, {left, 1 - left, (1 - left) / 2}, hint == GL_NICEST ? "for each fragment" : "for each vertex");
    }
}

// However many texture units are in use, and wherever the distance is interpolated. w: a white texture, i: an
// incomplete one, s: a shadow map, -: none. Smooth lines need a coordinate set, too.
TEST_F(Fragments, ComputeFogBetweenVertices) {
  const auto glActiveTexture = find<PFNGLACTIVETEXTUREPROC>("glActiveTexture");
  const auto glFogCoord = find<PFNGLFOGCOORDFPROC>("glFogCoordf");
  const GLubyte texel[] = {255, 255, 255, 255}, half = 127;
  // The position of a letter is the texture's name: w is 1, s is 2. Name 3 never gets an image, so
  // it is incomplete and its unit acts as if disabled.
  const std::string textures = "-wsi";  // by name
  glBindTexture(GL_TEXTURE_2D, 1);
  glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, texel);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
  glBindTexture(GL_TEXTURE_2D, 2);
  glTexImage2D(GL_TEXTURE_2D, 0, GL_DEPTH_COMPONENT, 1, 1, 0, GL_DEPTH_COMPONENT, GL_UNSIGNED_BYTE, &half);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_COMPARE_MODE, GL_COMPARE_R_TO_TEXTURE);
  // This sets the coordinates of unit 0 alone. Other units keep r = 0, which also lies in front of
  // 127 / 255, so the comparison gives white there, too.
  glTexCoord3f(0.9f, 0.9f, 0.25f);  // in front of the shadow map's depth
  glBlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
  glLineWidth(7);
  glEnable(GL_FOG);  // to black
  glFogi(GL_FOG_MODE, GL_LINEAR);
  glFogi(GL_FOG_COORDINATE_SOURCE, GL_FOG_COORDINATE);
  glFogf(GL_FOG_START, 1);
  glFogf(GL_FOG_END, 2);
  // Smoothing puts a line's coverage into alpha, which only blending applies to the colour.
  for (const bool line : {false, true}) {
    (line ? glEnable : glDisable)(GL_LINE_SMOOTH);
    (line ? glEnable : glDisable)(GL_BLEND);
    for (const std::string units : {"w-------", "iw------", "wwiw----", "wwwwwww-", "wwwwwwww", "swwwwwww", "wswwwwww",
                                    "wwwwwwwi", "--------", "-w-wwwww", "ww-www-w"}) {
      // Sets all eight units, so none stays enabled from the previous combination.
      for (unsigned i = 0; i < 8; ++i) {
        glActiveTexture(GL_TEXTURE0 + i);
        (units[i] == '-' ? glDisable : glEnable)(GL_TEXTURE_2D);
        if (units[i] != '-') glBindTexture(GL_TEXTURE_2D, static_cast<GLuint>(textures.find(units[i])));
      }
      glClear(GL_COLOR_BUFFER_BIT);
      glBegin(line ? GL_LINES : GL_QUADS);
      glFogCoord(0), glVertex2i(0, 30);
      glFogCoord(4), glVertex2i(size, 30);
      // The third vertex keeps the distance 4, so the fog changes along x only.
      if (!line) glVertex2i(size, 40), glFogCoord(0), glVertex2i(0, 40);
      glEnd();
      show();
      for (const int x : {8, 20, 28, 40}) {
        // The fog starts and ends between the vertices. x = 20 has the distance 4 * 20.5 / 64 =
        // 1.28, which leaves 0.72. At x = 8 nothing is lost yet, while a factor interpolated from
        // the vertices would give 0.87.
        const float left = std::clamp(2 - 4 * (float(x) + 0.5f) / size, 0.0f, 1.0f);
        expect(x, 30, {left, left, left}, (units + (line ? ", line" : ", polygon")).c_str());
      }
    }
  }
}

// The sum of the colours is clamped to 1 before the fog is applied.
TEST_F(Fragments, ClampColorsBeforeFog) {
  glEnable(GL_COLOR_SUM);
  glEnable(GL_FOG);
  glFogi(GL_FOG_MODE, GL_LINEAR);
  glFogi(GL_FOG_COORDINATE_SOURCE, GL_FOG_COORDINATE);
  find<PFNGLFOGCOORDFPROC>("glFogCoordf")(0.5f);
  find<PFNGLSECONDARYCOLOR3FPROC>("glSecondaryColor3f")(1, 0.5f, 0);
  glColor3f(1, 0.25f, 1);
  quad();
  show();
  // Red is 1 + 1, clamped to 1 and halved. Without the clamp it would stay 1. Green is (0.25 +
  // 0.5) / 2. The fog's range is the initial 0 to 1, its colour black.
  expect(9, 9, {0.5f, 0.375f, 0.5f}, "half in the fog");
}

TEST_F(Fragments, AreDiscardedByTheAlphaTest) {
  // The row is the function's distance from GL_NEVER, as the eight constants are consecutive. The
  // columns are alpha below, equal to and above the reference.
  constexpr bool passes[8][3] = {{},
                                 {true, false, false},
                                 {false, true, false},
                                 {true, true, false},  // GL_LEQUAL: alpha below or equal to the reference
                                 {false, false, true},
                                 {true, false, true},
                                 {false, true, true},
                                 {true, true, true}};
  glEnable(GL_ALPHA_TEST);
  for (GLenum function = GL_NEVER; function <= GL_ALWAYS; ++function) {
    glClear(GL_COLOR_BUFFER_BIT);
    glAlphaFunc(function, 0.6f);
    for (int i = 0; i < 3; ++i) {  // alpha below, equal to and above the reference
      // 0.4f + 0.2f rounds to the same float as 0.6f, which the middle strip needs to count as
      // equal.
      glColor4f(1, 1, 1, 0.4f + 0.2f * float(i));
      glRecti(20 * i, 0, 20 * i + 20, size);
    }
    show();
    for (int i = 0; i < 3; ++i)
      EXPECT_EQ(pixel(20 * i + 10, 30)[0] == 255, passes[function - GL_NEVER][i]) << std::hex << function << ": " << i;
  }
}

// Two units with textures of a single colour.
TEST_F(Fragments, ApplyTextureEnvironments) {
  const auto glActiveTexture = find<PFNGLACTIVETEXTUREPROC>("glActiveTexture");
  // Leaves its unit active, as set() does; later calls without a unit rely on that.
  const auto texture = [&](unsigned unit, GLint format, std::array<std::uint8_t, 4> texel) {
    glActiveTexture(GL_TEXTURE0 + unit);
    glBindTexture(GL_TEXTURE_2D, unit + 1);
    glTexImage2D(GL_TEXTURE_2D, 0, format, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, texel.data());
    // The initial filter needs mipmaps, without which the texture would be incomplete.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glEnable(GL_TEXTURE_2D);
  };
  const auto set = [&](unsigned unit, std::initializer_list<std::pair<GLenum, GLint>> values) {
    glActiveTexture(GL_TEXTURE0 + unit);
    for (const auto& [name, value] : values) glTexEnvi(GL_TEXTURE_ENV, name, value);
  };
  const float constant[] = {0.5f, 0.25f, 1, 0.5f};
  glColor4f(0.8f, 0.4f, 0.2f, 1);
  texture(0, GL_RGB8, {51, 102, 204, 0});  // 0.2, 0.4, 0.8
  set(0, {{GL_TEXTURE_ENV_MODE, GL_MODULATE}});
  quad();
  show();
  expect(9, 9, {0.16f, 0.16f, 0.16f}, "modulate");
  set(0, {{GL_TEXTURE_ENV_MODE, GL_BLEND}});
  // Goes to unit 0, which set() has just made active.
  glTexEnvfv(GL_TEXTURE_ENV, GL_TEXTURE_ENV_COLOR, constant);
  quad();
  show();
  // Colour * (1 - texel) + constant * texel; red: 0.8 * 0.8 + 0.5 * 0.2 = 0.74.
  expect(9, 9, {0.74f, 0.34f, 0.84f}, "blend");

  texture(1, GL_RGBA8, {255, 0, 102, 51});  // 1, 0, 0.4, 0.2
  set(0, {{GL_TEXTURE_ENV_MODE, GL_REPLACE}});
  set(1, {{GL_TEXTURE_ENV_MODE, GL_DECAL}});
  quad();
  show();
  // The alpha of unit 1 mixes its texel into the result of unit 0; red: 0.2 * 0.8 + 1 * 0.2 =
  // 0.36.
  expect(9, 9, {0.36f, 0.32f, 0.72f}, "decal");
  set(1, {{GL_TEXTURE_ENV_MODE, GL_COMBINE},
          {GL_COMBINE_RGB, GL_INTERPOLATE},
          {GL_SOURCE0_RGB, GL_TEXTURE0},
          {GL_SOURCE1_RGB, GL_PRIMARY_COLOR},
          {GL_SOURCE2_RGB, GL_TEXTURE1},
          {GL_OPERAND2_RGB, GL_ONE_MINUS_SRC_ALPHA}});
  quad();
  show();
  // The weight is 1 - 0.2 = 0.8 for the texel of unit 0, the rest for the vertex colour; red: 0.2
  // * 0.8 + 0.8 * 0.2 = 0.32.
  expect(9, 9, {0.32f, 0.4f, 0.68f}, "interpolate");
  set(1, {{GL_COMBINE_RGB, GL_DOT3_RGB}, {GL_SOURCE1_RGB, GL_TEXTURE}, {GL_OPERAND0_RGB, GL_ONE_MINUS_SRC_COLOR}});
  quad();
  show();
  // The first argument is now inverted to 0.8, 0.6, 0.2, the second is 1, 0, 0.4. Four times the
  // sum of (a - 0.5) * (b - 0.5) is 4 * (0.15 - 0.05 + 0.03) = 0.52.
  expect(9, 9, {0.52f, 0.52f, 0.52f}, "dot product");
  glActiveTexture(GL_TEXTURE1);
  glDisable(GL_TEXTURE_2D);
  quad();
  show();
  // The disabled unit passes on what GL_REPLACE in unit 0 gives.
  expect(9, 9, {0.2f, 0.4f, 0.8f}, "one unit again");
}

}  // namespace
