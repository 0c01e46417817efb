// Textured draws: formats, filters, wrap modes, targets and units.
#include <algorithm>
#include <array>
#include <cstdint>
#include <random>
#include <vector>

#include "client/on_machine/program.h"

namespace {

using Color = std::array<std::uint8_t, 4>;
// Every constant is opaque, because `read` replaces the alpha it gets with 255 and the tests then
// compare whole colours with EXPECT_EQ.
constexpr Color red{255, 0, 0, 255}, green{0, 255, 0, 255}, blue{0, 0, 255, 255}, white{255, 255, 255, 255},
    black{0, 0, 0, 255};

// The largest difference of a channel.
int distance(const Color& a, const Color& b) {
  int maximum = 0;
  // The bytes are promoted to int before the subtraction, so a difference may be negative and does
  // not wrap: 50 and 200 give 150 in either order.
  for (int i = 0; i < 4; ++i) maximum = std::max(maximum, std::abs(a[i] - b[i]));
  return maximum;
}

// Googletest makes a new fixture for each test, so state that one test leaves behind, such as the
// texture matrix or the active unit, need not be restored. The tests upload an image, draw it over
// the whole window with `drawQuad` and check single pixels with `read`. The constructor leaves
// texture object 0 of GL_TEXTURE_2D bound and enabled on unit 0, and many tests rely on that.
class Textures : public testing::Test {
 protected:
  // The tests calculate their pixel positions from this width: with two texels across the window,
  // each covers 32 pixels. Another value needs new positions.
  static constexpr int size = 64;

  Textures() {
    const Window window = program.createWindow(size, size, 20, 10);
    EXPECT_TRUE(glXMakeCurrent(program.display, window, program.createContext()));
    glClear(GL_COLOR_BUFFER_BIT);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    // The initial minifying filter uses mipmaps. A texture that has just level 0 would be
    // incomplete with it and would not be applied at all.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    glEnable(GL_TEXTURE_2D);
  }
  // The check needs the context to be current still. That holds because the member `program` is
  // destroyed after this body has run.
  ~Textures() override { EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR}); }

  // Fills the window, with texture coordinates from 0 to `s` and `t`.
  static void drawQuad(float s = 1, float t = 1) {
    // The modelview and projection matrices stay at the identity, so the corners from -1 to 1 are
    // those of the window. They go anticlockwise from the lower left, which gets the texture
    // coordinate (0, 0). Values above 1 for `s` and `t` repeat the texture and so also select
    // smaller mipmap levels.
    glBegin(GL_QUADS);
    glTexCoord2f(0, 0);
    glVertex2f(-1, -1);
    glTexCoord2f(s, 0);
    glVertex2f(1, -1);
    glTexCoord2f(s, t);
    glVertex2f(1, 1);
    glTexCoord2f(0, t);
    glVertex2f(-1, 1);
    glEnd();
  }
  // Window coordinates start at the lower left, so the first row of an image is found at small
  // `y`. The alpha becomes 255 whatever the window stores, which keeps comparisons with opaque
  // colours exact.
  static Color read(int x, int y) {
    Color color{};
    glReadPixels(x, y, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, color.data());
    color[3] = 255;
    return color;
  }

  const Program program;
};

// Each texel covers 32 by 32 pixels. The first and the last pixel of each block are read, for x =
// 1 columns 32 and 63, so that a shift by a single pixel is noticed.
TEST_F(Textures, CoverAQuad) {
  const Color texels[2][2] = {{red, green}, {blue, white}};
  glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 2, 2, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
  drawQuad();
  for (int y = 0; y < 2; ++y)
    for (int x = 0; x < 2; ++x) {
      EXPECT_EQ(read(x * 32, y * 32), texels[y][x]) << x << ' ' << y;
      EXPECT_EQ(read(x * 32 + 31, y * 32 + 31), texels[y][x]) << x << ' ' << y;
    }
}

struct Format {
  // Either a sized format or one of the old component counts, such as 3 and 4 at the end of the
  // table.
  GLint internal;
  GLenum format, type;
  Color shown;  // of the texel {200, 100, 50, 150}
  // The largest difference allowed for a channel, in steps of 8 bits. Formats with fewer bits need
  // more.
  int tolerance = 1;
};

TEST_F(Textures, ShowEveryFormat) {
  // Replacing passes the texel's colour on without the current colour. An alpha texture has no
  // colour of its own, so there the current colour remains, which is why GL_ALPHA8 expects {10,
  // 20, 30}.
  glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_REPLACE);
  glColor4ub(10, 20, 30, 255);
  const Color texel{200, 100, 50, 150};
  // Luminance and intensity take their value from the red channel, hence three times 200, and
  // GL_BGRA swaps red and blue. With 5 bits the steps are about 8 apart, so 200 becomes 197; with
  // 4 bits they are 17 apart, so it becomes 204. Where the alpha is left out it is 0, which does
  // no harm because alpha is not compared.
  const Format formats[] = {{GL_RGBA8, GL_RGBA, GL_UNSIGNED_BYTE, texel},
                            {GL_RGB8, GL_RGBA, GL_UNSIGNED_BYTE, texel},
                            {GL_RGBA8, GL_BGRA, GL_UNSIGNED_BYTE, {50, 100, 200}},
                            {GL_RGB5, GL_RGBA, GL_UNSIGNED_BYTE, texel, 8},
                            {GL_RGBA4, GL_RGBA, GL_UNSIGNED_BYTE, texel, 16},
                            {GL_RGB5_A1, GL_RGBA, GL_UNSIGNED_BYTE, texel, 8},
                            {GL_RGB10_A2, GL_RGBA, GL_UNSIGNED_BYTE, texel},
                            {GL_RGBA16, GL_RGBA, GL_UNSIGNED_BYTE, texel},
                            {GL_LUMINANCE8, GL_RGBA, GL_UNSIGNED_BYTE, {200, 200, 200}},
                            {GL_LUMINANCE8_ALPHA8, GL_RGBA, GL_UNSIGNED_BYTE, {200, 200, 200}},
                            {GL_LUMINANCE16, GL_RGBA, GL_UNSIGNED_BYTE, {200, 200, 200}},
                            {GL_INTENSITY8, GL_RGBA, GL_UNSIGNED_BYTE, {200, 200, 200}},
                            {GL_ALPHA8, GL_RGBA, GL_UNSIGNED_BYTE, {10, 20, 30}},
                            {3, GL_RGBA, GL_UNSIGNED_BYTE, texel},
                            {4, GL_RGBA, GL_UNSIGNED_BYTE, texel}};
  for (const Format& format : formats) {
    const std::vector<Color> image(16 * 8, texel);
    glTexImage2D(GL_TEXTURE_2D, 0, format.internal, 16, 8, 0, format.format, format.type, image.data());
    // Without this, a draw that does nothing would leave the colour of the previous format and
    // might pass.
    glClear(GL_COLOR_BUFFER_BIT);
    drawQuad();
    Color shown = read(33, 17);
    // Takes alpha out of the comparison, as `read` has already replaced it.
    shown[3] = format.shown[3];
    EXPECT_LE(distance(shown, format.shown), format.tolerance)
        << std::hex << format.internal << std::dec << ": " << int(shown[0]) << ' ' << int(shown[1]) << ' '
        << int(shown[2]);
  }
}

// The quad's coordinates from 0 to 4 are moved by the texture matrix to -1 to 3. With two texels
// per unit these are texels -2 to 5, and just entries 2 and 3 of a row lie inside the image. With
// the nearest filter, GL_CLAMP never blends in the border and so gives the same row as
// GL_CLAMP_TO_EDGE.
TEST_F(Textures, ApplyTheirWrapModes) {
  const Color texels[2][2] = {{red, green}, {red, green}};
  const float border[] = {0, 0, 1, 1};
  glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 2, 2, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
  glTexParameterfv(GL_TEXTURE_2D, GL_TEXTURE_BORDER_COLOR, border);
  // Coordinates from -1 to 3: eight texels across the window.
  glMatrixMode(GL_TEXTURE);
  // Translations accumulate, so this one stays outside the loop over the modes.
  glTranslatef(-1, 0, 0);
  const struct {
    GLint wrap;
    std::array<Color, 8> row;
  } cases[] = {{GL_REPEAT, {red, green, red, green, red, green, red, green}},
               {GL_MIRRORED_REPEAT, {green, red, red, green, green, red, red, green}},
               {GL_CLAMP_TO_EDGE, {red, red, red, green, green, green, green, green}},
               {GL_CLAMP, {red, red, red, green, green, green, green, green}},
               {GL_CLAMP_TO_BORDER, {blue, blue, red, green, blue, blue, blue, blue}}};
  for (const auto& [wrap, row] : cases) {
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, wrap);
    drawQuad(4);
    // A texel is 8 pixels wide here, and 8 * i + 4 lies in its middle, away from the edges where
    // rounding could decide.
    for (int i = 0; i < 8; ++i) EXPECT_EQ(read(8 * i + 4, 10), row[std::size_t(i)]) << std::hex << wrap << ' ' << i;
  }
}

TEST_F(Textures, AreFilteredBetweenTexelsAndLevels) {
  const Color texels[2] = {black, white};
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
  // With the initial repeating mode, the pixels near the left and right edges would be blended
  // with the texel of the opposite side and would be neither pure black nor pure white.
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
  glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 2, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
  drawQuad();
  EXPECT_EQ(read(2, 5), black);
  // The centre of pixel 32 is at 32.5 / 64 * 2 = 1.016 texels, half a texel less is 0.516, and so
  // white has a weight of about 0.52: roughly 131.
  EXPECT_LE(distance(read(32, 5), {130, 130, 130, 255}), 3);
  EXPECT_EQ(read(61, 5), white);

  // The sizes 16, 8, 4, 2 and 1 make up the full chain. If one were missing, the texture would be
  // incomplete with the mipmap filters below.
  const Color levels[] = {red, green, blue, white, black};
  for (int i = 0; i < 5; ++i) {
    const std::vector<Color> image(std::size_t(16 >> i) * std::size_t(16 >> i), levels[i]);
    glTexImage2D(GL_TEXTURE_2D, i, GL_RGBA, 16 >> i, 16 >> i, 0, GL_RGBA, GL_UNSIGNED_BYTE, image.data());
  }
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST_MIPMAP_NEAREST);
  // For i = 2 the texture is repeated 16 times, which is 256 texels for 64 pixels. Four texels per
  // pixel select level 2, as its logarithm to base 2 is the level.
  for (int i = 0; i < 4; ++i) {
    drawQuad(float(4 << i), float(4 << i));  // 64 << i texels for 64 pixels
    EXPECT_EQ(read(20, 20), levels[i]) << i;
  }
  // Level 1 now counts as the largest image. Its 8 texels, repeated 4 times, are fewer than the 64
  // pixels, so it is magnified and shown itself.
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_BASE_LEVEL, 1);
  drawQuad(4, 4);
  EXPECT_EQ(read(20, 20), green);
  // Levels are counted from the base level, so it has to be 0 again for the calculation below.
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_BASE_LEVEL, 0);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
  drawQuad(5.7f, 5.7f);  // halfway between levels 0 and 1
  // 5.7 * 16 / 64 is 1.425 texels per pixel, with a logarithm of about 0.51: nearly equal parts of
  // red and green.
  EXPECT_LE(distance(read(20, 20), {127, 128, 0, 255}), 6);
}

TEST_F(Textures, MayChangePartially) {
  const std::vector<Color> image(32 * 32, red);
  glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 32, 32, 0, GL_RGBA, GL_UNSIGNED_BYTE, image.data());
  // Drawing before the change means that the texture is already in use when a part of it is
  // replaced.
  drawQuad();
  EXPECT_EQ(read(20, 20), red);
  const std::vector<Color> part(5 * 3, green);
  glTexSubImage2D(GL_TEXTURE_2D, 0, 8, 10, 5, 3, GL_RGBA, GL_UNSIGNED_BYTE, part.data());
  drawQuad();
  // A texel covers 2 by 2 pixels. The part has texels 8 to 12 and 10 to 12, thus pixels 16 to 25
  // and 20 to 25. Two opposite corners must be green, and their neighbours just outside must still
  // be red.
  for (const auto& [x, y, color] :
       {std::tuple{16, 20, green}, {25, 25, green}, {26, 25, red}, {25, 26, red}, {15, 20, red}, {16, 19, red}})
    EXPECT_EQ(read(x, y), color) << x << ' ' << y;
  std::vector<Color> back(32 * 32);
  glGetTexImage(GL_TEXTURE_2D, 0, GL_RGBA, GL_UNSIGNED_BYTE, back.data());
  // Rows have 32 texels, so row 10 and column 8 are the first texel of the part. The texel one row
  // below it in the array's order, in row 9, is unchanged.
  EXPECT_EQ(back[10 * 32 + 8], green);
  EXPECT_EQ(back[9 * 32 + 8], red);
}

TEST_F(Textures, WorkWithEveryTarget) {
  // When several targets are enabled on a unit, 2D takes precedence over 1D, so the fixture's
  // target would hide the first case. Each case below disables its own target at its end as well.
  glDisable(GL_TEXTURE_2D);
  const Color texels[2][2][2] = {{{red, green}, {blue, white}}, {{black, red}, {green, blue}}};
  // Draws over the window and lets `coordinate` set the texture coordinate of each corner, given
  // as 0 or 1 in both directions.
  const auto quad = [](auto coordinate) {
    glBegin(GL_QUADS);
    for (const auto& [x, y] : {std::pair{-1, -1}, {1, -1}, {1, 1}, {-1, 1}}) {
      coordinate(float(x + 1) / 2, float(y + 1) / 2);
      glVertex2i(x, y);
    }
    glEnd();
  };
  const auto plain = [](GLenum target) {
    glEnable(target);
    glTexParameteri(target, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexParameteri(target, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
  };

  plain(GL_TEXTURE_1D);
  // The target reads two texels, which are the first row of the array: red and green.
  glTexImage1D(GL_TEXTURE_1D, 0, GL_RGBA, 2, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
  quad([](float s, float) { glTexCoord1f(s); });
  EXPECT_EQ(read(31, 40), red);
  EXPECT_EQ(read(32, 40), green);
  glDisable(GL_TEXTURE_1D);

  plain(GL_TEXTURE_3D);
  glTexImage3D(GL_TEXTURE_3D, 0, GL_RGBA, 2, 2, 2, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
  for (int z = 0; z < 2; ++z) {
    // Depths of 0.25 and 0.75 are the centres of the two slices.
    quad([z](float s, float t) { glTexCoord3f(s, t, 0.25f + float(z) / 2); });
    // The lowest bit of `i` selects the column and the next one the row: i = 2 reads pixel (9, 41)
    // and expects texels[z][1][0].
    for (int i = 0; i < 4; ++i) EXPECT_EQ(read(i % 2 * 32 + 9, i / 2 * 32 + 9), texels[z][i / 2][i % 2]) << z << i;
  }
  glDisable(GL_TEXTURE_3D);

  plain(GL_TEXTURE_RECTANGLE_ARB);
  const Color three[3] = {red, blue, green};
  glTexImage2D(GL_TEXTURE_RECTANGLE_ARB, 0, GL_RGBA, 3, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, three);
  // Rectangle textures are addressed in texels instead of the range from 0 to 1, hence the factor
  // of 3 for the width. The height is 1.
  quad([](float s, float t) { glTexCoord2f(3 * s, t); });
  // A texel is 64 / 3, about 21.3, pixels wide. Pixels 10, 31 and 52 lie near the middles.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(read(i * 21 + 10, 9), three[i]) << i;
  glDisable(GL_TEXTURE_RECTANGLE_ARB);

  plain(GL_TEXTURE_CUBE_MAP);
  const Color faces[6] = {red, green, blue, white, black, {255, 255, 0, 255}};
  for (GLenum i = 0; i < 6; ++i) {
    const std::vector<Color> image(4 * 4, faces[i]);
    // The constants of the six faces are consecutive: positive and negative x, then y, then z. All
    // faces need the same size for the cube map to be complete.
    glTexImage2D(GL_TEXTURE_CUBE_MAP_POSITIVE_X + i, 0, GL_RGBA, 4, 4, 0, GL_RGBA, GL_UNSIGNED_BYTE, image.data());
  }
  for (int i = 0; i < 6; ++i) {
    quad([i](float s, float t) {
      // The component with the largest magnitude selects the face. The others stay within 0.5, so
      // the one set to 1 or -1 wins over the whole quad. For i = 3 it is component 1 with -1, the
      // negative y face.
      float direction[3] = {s - 0.5f, s - 0.5f, t - 0.5f};
      direction[i / 2] = i % 2 ? -1 : 1;
      glTexCoord3fv(direction);
    });
    EXPECT_EQ(read(20, 20), faces[i]) << i;
  }
}

TEST_F(Textures, AreModulatedByBothUnits) {
  const Color halfRed{128, 255, 255, 255}, halfGreen{255, 128, 0, 255};
  glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, &halfRed);
  glActiveTextureARB(GL_TEXTURE1);
  glEnable(GL_TEXTURE_2D);
  GLuint name = 0;
  glGenTextures(1, &name);
  // Both units start with texture object 0 bound. Without an object of its own, the upload for
  // unit 1 would replace the image of unit 0.
  glBindTexture(GL_TEXTURE_2D, name);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
  glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, &halfGreen);
  // `drawQuad` sets coordinates for unit 0 alone. Unit 1 keeps its initial coordinate, which is
  // enough for a texture of one texel.
  drawQuad();
  // The product of both texels: 128 * 255, 255 * 128 and 255 * 0, each divided by 255.
  EXPECT_LE(distance(read(20, 20), {128, 128, 0, 255}), 1);
  // Unit 1 is still the active one, so unit 0 goes on texturing and its texel alone must remain.
  glDisable(GL_TEXTURE_2D);
  drawQuad();
  EXPECT_LE(distance(read(20, 20), halfRed), 1);
}

// The value of failed comparisons changes between draws that use the same program.
TEST_F(Textures, UseTheLatestCompareFailValue) {
  const float depth = 0.5f;
  glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_REPLACE);
  glTexImage2D(GL_TEXTURE_2D, 0, GL_DEPTH_COMPONENT, 1, 1, 0, GL_DEPTH_COMPONENT, GL_FLOAT, &depth);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_COMPARE_MODE_ARB, GL_COMPARE_R_TO_TEXTURE_ARB);
  // Each comparison fails, so the stored depth has no influence and the draw shows just the fail
  // value.
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_COMPARE_FUNC_ARB, GL_NEVER);
  // The return to 0 in between makes each draw differ from the one before it.
  for (const std::uint8_t failed : {0, 102, 0, 204}) {
    glTexParameterf(GL_TEXTURE_2D, GL_TEXTURE_COMPARE_FAIL_VALUE_ARB, static_cast<float>(failed) / 255);
    drawQuad();
    EXPECT_LE(distance(read(20, 20), {failed, failed, failed, 255}), 1) << int{failed};
  }
}

TEST_F(Textures, GenerateMipmaps) {
  std::vector<Color> image(32 * 32);
  // The width is even, so each row starts with black again and the image has vertical stripes.
  for (std::size_t i = 0; i < image.size(); ++i) image[i] = i % 2 ? white : black;
  // Has to precede the upload, because a change of level 0 is what generates the other levels.
  glTexParameteri(GL_TEXTURE_2D, GL_GENERATE_MIPMAP, 1);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST_MIPMAP_NEAREST);
  glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 32, 32, 0, GL_RGBA, GL_UNSIGNED_BYTE, image.data());
  drawQuad(4, 4);
  // 128 texels for 64 pixels select level 1, where each texel is the mean of two black and two
  // white ones. Level 0 would show either 0 or 255.
  EXPECT_LE(distance(read(20, 20), {127, 127, 127, 255}), 1);
}

// The levels are generated or specified in random order, each with a single colour.
TEST_F(Textures, KeepTheirLatestLevels) {
  constexpr int edge = 32, levels = 6;
  // The fixed seed repeats the same steps in each run, so the step number in a failure can be
  // found again.
  std::mt19937 random(1);
  const auto below = [&](unsigned limit) { return int(random() % limit); };
  // The colour that each level should have now. `note` has to be called after each change of a
  // level's image.
  Color model[levels];
  bool generates = false;
  const auto note = [&](int level, const Color& color) {
    // A new level 0 replaces all levels while generation is on, because the mean of a single
    // colour is that colour. Otherwise just the given level changes.
    std::fill(model + level, generates && !level ? model + levels : model + level + 1, color);
  };
  const auto parameter = [](GLenum name, GLint value) { glTexParameteri(GL_TEXTURE_2D, name, value); };
  const auto setImage = [&](int level, const Color& color, bool whole) {
    const int width = edge >> level;
    const std::vector<Color> texels(std::size_t(width * width), color);
    if (whole)
      glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, width, width, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
    else
      glTexSubImage2D(GL_TEXTURE_2D, level, 0, 0, width, width, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
    note(level, color);
  };
  const auto check = [&](int level) {
    parameter(GL_TEXTURE_MIN_FILTER, GL_NEAREST_MIPMAP_NEAREST);
    // For level 2 this is 256 / 32 = 8 repeats, thus 256 texels for 64 pixels, which selects level
    // 2.
    const float repeats = float(size << level) / edge;
    drawQuad(repeats, repeats);
    EXPECT_LE(distance(read(20, 20), model[level]), 1) << "level " << level;
  };
  GLuint texture = 0;
  const auto beginAnew = [&] {
    // In the first call the name is 0, which glDeleteTextures ignores.
    glDeleteTextures(1, &texture);
    glGenTextures(1, &texture);
    glBindTexture(GL_TEXTURE_2D, texture);
    parameter(GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    parameter(GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    // A new object does not generate mipmaps. The flag must be reset before `setImage`, since
    // `note` reads it.
    generates = false;
    for (int level = 0; level < levels; ++level) setImage(level, red, true);
  };
  beginAnew();
  // Stops at the first failure, as later steps would mostly repeat it.
  for (int step = 0; step < 1500 && !HasFailure(); ++step) {
    // Level 0 is preferred, with 7 chances in 12, because it is the one that triggers generation.
    const int level = below(2) ? 0 : below(levels);
    const Color color{std::uint8_t(below(256)), std::uint8_t(below(256)), std::uint8_t(below(256)), 255};
    SCOPED_TRACE(step);
    if (!below(12)) beginAnew();
    switch (below(8)) {
      case 0:
        // Generation is turned on in three of four cases. The switch alone changes no image, so
        // the model stays as it is.
        parameter(GL_GENERATE_MIPMAP, generates = below(4));
        break;
      case 1:
        parameter(GL_TEXTURE_MIN_FILTER, below(2) ? GL_LINEAR : GL_NEAREST_MIPMAP_NEAREST);
        break;
      case 2:
        // Both values admit all six levels, so what is shown must not change.
        parameter(GL_TEXTURE_MAX_LEVEL, below(2) ? levels - 1 : 1000);  // the texture may have to be uploaded again
        break;
      case 3:
        glClearColor(float(color[0]) / 255, float(color[1]) / 255, float(color[2]) / 255, 1);
        glClear(GL_COLOR_BUFFER_BIT);
        // The window was just cleared to `color`, and the largest copy, 32 by 32, fits into its 64
        // by 64 pixels. Copying to level 0 generates mipmaps just as an upload does.
        glCopyTexSubImage2D(GL_TEXTURE_2D, level, 0, 0, 0, 0, edge >> level, edge >> level);
        note(level, color);
        break;
      case 4:
        for (int shown = 0; shown < levels; ++shown) check(shown);
        break;
      default:
        setImage(level, color, below(2));
    }
  }
}

// Another unit's texture needs the software rasteriser while the mipmaps are generated.
TEST_F(Textures, GenerateMipmapsDuringAFallback) {
  // The card does not support this border colour with texels of this size.
  const std::vector<Color> bright(size * size, white), dark(size * size, blue);
  const float border[] = {0.3f, 0.2f, 0.1f, 1};
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_BORDER);
  glTexParameterfv(GL_TEXTURE_2D, GL_TEXTURE_BORDER_COLOR, border);
  glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA16, size, size, 0, GL_RGBA, GL_UNSIGNED_BYTE, bright.data());
  // This unit stays active, so the parameters and the upload that follow belong to the second
  // texture.
  glActiveTexture(GL_TEXTURE1);
  glBindTexture(GL_TEXTURE_2D, 1);
  glEnable(GL_TEXTURE_2D);
  glTexParameteri(GL_TEXTURE_2D, GL_GENERATE_MIPMAP, GL_TRUE);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST_MIPMAP_NEAREST);
  glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, size, size, 0, GL_RGBA, GL_UNSIGNED_BYTE, dark.data());
  glBegin(GL_QUADS);
  for (const auto& [x, y] : {std::pair{0, 0}, {1, 0}, {1, 1}, {0, 1}}) {
    glMultiTexCoord2i(GL_TEXTURE0, x, y);
    // Eight repeats of 64 texels are 512 for 64 pixels, which selects level 3, one of the
    // generated levels.
    glMultiTexCoord2i(GL_TEXTURE1, 8 * x, 8 * y);
    glVertex2i(2 * x - 1, 2 * y - 1);
  }
  glEnd();
  // White of unit 0 multiplied by the blue of unit 1.
  EXPECT_EQ(read(size / 2, size / 2), blue);
}

// The card's memory and the system memory that it can use do not hold all of them at once.
TEST_F(Textures, AreEvictedAndUploadedAgain) {
  // Each texture takes 2048 * 2048 * 4 bytes, 16 MiB, and all 24 together 384 MiB.
  constexpr int count = 24, width = 2048;
  std::vector<GLuint> names(count);
  glGenTextures(count, names.data());
  std::vector<Color> image(std::size_t{width} * width);
  // Distinct for each index, so a mixed-up texture is noticed. Up to i = 23 the values stay
  // between 10 * 0 and 255 and do not wrap.
  const auto colorOf = [](int i) { return Color{std::uint8_t(10 * i), std::uint8_t(255 - 10 * i), 77, 255}; };
  // The first round creates and fills the textures. The second just binds and draws them, so their
  // contents must have survived all the uploads in between.
  for (int round = 0; round < 2; ++round)
    for (int i = 0; i < count; ++i) {
      glBindTexture(GL_TEXTURE_2D, names[std::size_t(i)]);
      if (!round) {
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, width, width, 0, GL_RGBA, GL_UNSIGNED_BYTE, image.data());
        // Uses the texture with its old contents, before the whole image is replaced below.
        drawQuad();
        std::ranges::fill(image, colorOf(i));  // uploaded without a copy in system memory
        glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, width, width, GL_RGBA, GL_UNSIGNED_BYTE, image.data());
      }
      drawQuad();
      ASSERT_EQ(read(40, 30), colorOf(i)) << round << ' ' << i;
    }
  glDeleteTextures(count, names.data());
}

}  // namespace
