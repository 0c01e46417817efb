// Random pixel calls in a window that is resized, and in pbuffers of every kind, which are also bound as textures.
// Faults are found by the sanitizers and by the chip, which rejects accesses outside of its memory.
// PIXEL_STORM=SEED,CALLS in the environment sets the seed and the number of calls.
#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>
#include <GL/glext.h>

#include <cstdio>
#include <cstdlib>
#include <list>
#include <random>
#include <vector>

#include "client/on_machine/pbuffer_kinds.h"
#include "client/on_machine/program.h"

namespace {

struct RandomPixelCalls {
  std::mt19937 chance;
  const Program program{{GLX_RGBA, GLX_DOUBLEBUFFER, GLX_DEPTH_SIZE, 24, GLX_STENCIL_SIZE, 8, GLX_ACCUM_RED_SIZE, 16}};
  const Window window = program.createWindow(256, 256);
  const GLXContext context = program.createContext();
  std::list<KindPbuffer> pbuffers;
  static constexpr int pbufferSize = 64;

  int below(int limit) { return int(chance() % unsigned(limit)); }
  template <class Value, std::size_t count>
  Value one(const Value (&values)[count]) {
    return values[below(int(count))];
  }

  struct Format {
    GLenum format;
    int components;
  };
  static constexpr Format formats[] = {{GL_RGBA, 4},
                                       {GL_BGRA, 4},
                                       {GL_RGB, 3},
                                       {GL_BGR, 3},
                                       {GL_ABGR_EXT, 4},
                                       {GL_LUMINANCE, 1},
                                       {GL_LUMINANCE_ALPHA, 2},
                                       {GL_RED, 1},
                                       {GL_ALPHA, 1},
                                       {GL_COLOR_INDEX, 1},
                                       {GL_STENCIL_INDEX, 1},
                                       {GL_DEPTH_COMPONENT, 1}};
  struct Type {
    GLenum type;
    int bytes;
    bool packed;
  };
  static constexpr Type types[] = {{GL_UNSIGNED_BYTE, 1},
                                   {GL_BYTE, 1},
                                   {GL_UNSIGNED_SHORT, 2},
                                   {GL_SHORT, 2},
                                   {GL_UNSIGNED_INT, 4},
                                   {GL_INT, 4},
                                   {GL_FLOAT, 4},
                                   {GL_BITMAP, 1},
                                   {GL_UNSIGNED_BYTE_3_3_2, 1, true},
                                   {GL_UNSIGNED_SHORT_5_6_5, 2, true},
                                   {GL_UNSIGNED_SHORT_4_4_4_4, 2, true},
                                   {GL_UNSIGNED_SHORT_5_5_5_1, 2, true},
                                   {GL_UNSIGNED_INT_8_8_8_8, 4, true},
                                   {GL_UNSIGNED_INT_2_10_10_10_REV, 4, true}};

  static constexpr GLint textureFormats[] = {GL_RGB,
                                             GL_RGBA,
                                             GL_LUMINANCE8,
                                             GL_INTENSITY16,
                                             GL_RGB5_A1,
                                             GL_COMPRESSED_RGB,
                                             GL_COMPRESSED_RGB_S3TC_DXT1_EXT,
                                             GL_COMPRESSED_RGBA_S3TC_DXT5_EXT,
                                             GL_DEPTH_COMPONENT24};

  std::vector<unsigned char> noise = std::vector<unsigned char>(200 * 100 * 16);
  struct Rows {
    int alignment = 4, skipPixels = 0;
  } unpack, pack;

  struct Image {
    int width, height;
    Format format;
    Type type;

    // The image's size in memory, up to the end of its last row.
    std::size_t bytes(const Rows& rows) const {
      const auto row = [this](int pixels) {
        return type.type == GL_BITMAP ? (pixels + 7) / 8 : pixels * type.bytes * (type.packed ? 1 : format.components);
      };
      const int step = (row(width) + rows.alignment - 1) / rows.alignment * rows.alignment;
      return width && height ? std::size_t(step * (height - 1) + row(rows.skipPixels + width)) : 0;
    }
  };
  Image anyImage(int widest = 140, int highest = 90) {
    return {below(widest), below(highest), one(formats), one(types)};
  }
  std::vector<unsigned char> given(const Image& image) const {
    return {noise.begin(), noise.begin() + std::ptrdiff_t(image.bytes(unpack))};
  }
  std::vector<unsigned char> roomFor(const Image& image) const { return std::vector<unsigned char>(image.bytes(pack)); }

  void changeState() {
    static constexpr float zooms[] = {1, 1, 1, -1, 2, -2, .5f, -.5f, .3f, 1.01f, -1.3f, 7.5f, .01f, 0, -40};
    glPixelZoom(one(zooms), one(zooms));
    glWindowPos2i(below(256), below(256));
    glPixelStorei(GL_UNPACK_ALIGNMENT, unpack.alignment = 1 << below(4));
    glPixelStorei(GL_PACK_ALIGNMENT, pack.alignment = 1 << below(4));
    glPixelStorei(GL_UNPACK_SKIP_PIXELS, unpack.skipPixels = below(4) ? 0 : below(9));
    glPixelStorei(GL_UNPACK_SWAP_BYTES, !below(5));
    for (const GLenum mode : {GL_UNPACK_SKIP_IMAGES, GL_PACK_SKIP_IMAGES}) glPixelStorei(mode, !below(5));
    if (!below(4)) glPixelTransferi(GL_MAP_COLOR, below(2));
    if (!below(4)) glPixelTransferf(GL_RED_SCALE, float(below(3)) * .5f + .5f);
    static constexpr GLenum tests[] = {GL_SCISSOR_TEST,   GL_DEPTH_TEST, GL_STENCIL_TEST,
                                       GL_BLEND,          GL_ALPHA_TEST, GL_FOG,
                                       GL_COLOR_LOGIC_OP, GL_TEXTURE_2D, GL_TEXTURE_CUBE_MAP};
    if (!below(3)) (below(3) ? glDisable : glEnable)(one(tests));
    glScissor(below(100), below(100), below(200), below(200));
    GLboolean doubled = GL_FALSE;
    glGetBooleanv(GL_DOUBLEBUFFER, &doubled);
    glDrawBuffer(!below(9) ? GL_NONE : doubled ? GL_BACK : GL_FRONT);
  }

  void changeDrawable() {
    if (!below(4)) {
      XResizeWindow(program.display, window, unsigned(1 + below(300)), unsigned(1 + below(300)));
      XSync(program.display, False);
    }
    if (!below(4)) return void(glXMakeCurrent(program.display, window, context));
    const auto place = std::next(pbuffers.begin(), below(int(pbuffers.size())));
    static constexpr int buffers[] = {frontLeft, backLeft};
    const char* function = "glXBindTexImageZOX";
    switch (below(8)) {
      case 0:
      case 1:
        return place->choose(below(6), below(7));
      case 2:
        function = "glXReleaseTexImageZOX";
        [[fallthrough]];
      case 3:
      case 4:
        procedure<TexImageFunction>(function)(program.display, place->pbuffer, one(buffers));
        return;
      case 5:
        return glXSwapBuffers(program.display, glXGetCurrentDrawable());
      case 6:
        pbuffers.emplace(place, program.display, place->kind, pbufferSize, context);
        pbuffers.erase(place);
        return;
      default:
        glXMakeCurrent(program.display, place->pbuffer, place->context);
    }
  }

  void draw() {
    static constexpr GLbitfield cleared[] = {GL_COLOR_BUFFER_BIT, GL_DEPTH_BUFFER_BIT, GL_STENCIL_BUFFER_BIT,
                                             GL_ACCUM_BUFFER_BIT};
    static constexpr GLenum sums[] = {GL_ACCUM, GL_LOAD, GL_ADD, GL_MULT, GL_RETURN};
    static constexpr GLenum primitives[] = {GL_QUADS, GL_LINES, GL_POINTS};
    switch (below(4)) {
      case 0:
        return glClear(one(cleared) | one(cleared));
      case 1:
        return glAccum(one(sums), float(below(5)) * .5f - 1);
      default:
        glBegin(one(primitives));
        for (const auto& [x, y] : {std::pair{0, 0}, {1, 0}, {1, 1}, {0, 1}}) {
          glTexCoord2i(x, y);
          glVertex2i(2 * x - 1, 2 * y - 1);
        }
        glEnd();
    }
  }

  void changeImaging() {
    static constexpr GLenum stages[] = {GL_CONVOLUTION_2D,
                                        GL_SEPARABLE_2D,
                                        GL_CONVOLUTION_1D,
                                        GL_HISTOGRAM,
                                        GL_MINMAX,
                                        GL_COLOR_TABLE,
                                        GL_POST_CONVOLUTION_COLOR_TABLE};
    (below(2) ? glDisable : glEnable)(one(stages));
    if (below(3)) return;
    const std::vector<float> weights(64 * 64 * 4, .02f);
    const bool flat = below(2);
    const GLenum target = flat ? GL_CONVOLUTION_2D : GL_SEPARABLE_2D;
    const int width = below(12), height = below(12);
    if (flat)
      glConvolutionFilter2D(target, GL_RGBA, width, height, GL_RGBA, GL_FLOAT, weights.data());
    else
      glSeparableFilter2D(target, GL_LUMINANCE, width, height, GL_RGBA, GL_FLOAT, weights.data(), weights.data());
    static constexpr GLint borders[] = {GL_REDUCE, GL_CONSTANT_BORDER, GL_REPLICATE_BORDER};
    glConvolutionParameteri(target, GL_CONVOLUTION_BORDER_MODE, one(borders));
    glHistogram(GL_HISTOGRAM, 1 << below(9), GL_RGBA, !below(4));
    glColorTable(GL_COLOR_TABLE, GL_RGBA, 1 << below(9), GL_RGBA, GL_FLOAT, weights.data());
    if (!below(3))
      glCopyConvolutionFilter2D(GL_CONVOLUTION_2D, GL_RGBA, below(300) - 30, below(300) - 30, below(12), below(12));
    if (!below(3)) glCopyColorTable(GL_COLOR_TABLE, GL_RGBA, below(300) - 30, below(300) - 30, 1 << below(9));
  }

  void readImaging() {
    Image image = anyImage();
    image.width = 2, image.height = 1;
    glGetMinmax(GL_MINMAX, below(2), image.format.format, image.type.type, roomFor(image).data());
    glGetHistogramParameteriv(GL_HISTOGRAM, GL_HISTOGRAM_WIDTH, &image.width);
    glGetHistogram(GL_HISTOGRAM, below(2), image.format.format, image.type.type, roomFor(image).data());
  }

  void changeCompressed(GLint level, int x, int y) const {
    constexpr GLenum format = GL_COMPRESSED_RGB_S3TC_DXT1_EXT;
    constexpr int width = 36, height = 20, bytes = width * height / 2;
    if (x)
      glCompressedTexSubImage2D(GL_TEXTURE_2D, level, x, y, width, height, format, bytes, noise.data());
    else
      glCompressedTexImage2D(GL_TEXTURE_2D, level, format, width, height, 0, bytes, noise.data());
  }

  // The levels of a texture may have different formats.
  void changeTexture() {
    const GLenum target = GL_TEXTURE_2D;
    const GLint level = below(3), x = 4 * below(9), y = 4 * below(9);
    const Image image = anyImage();
    const GLint stored = image.format.format == GL_DEPTH_COMPONENT ? GL_DEPTH_COMPONENT : one(textureFormats);
    switch (below(6)) {
      case 0:
        return changeCompressed(level, x, y);
      case 1:
        return glTexSubImage2D(target, level, x, y, image.width, image.height, image.format.format, image.type.type,
                               given(image).data());
      case 2:
        return glCopyTexImage2D(target, level, GLenum(stored), below(300) - 30, below(300) - 30, image.width,
                                image.height, 0);
      case 3:
        return glCopyTexSubImage2D(target, level, x, y, below(300) - 30, below(300) - 30, image.width, image.height);
      default:
        glTexImage2D(target, level, stored, image.width, image.height, 0, image.format.format, image.type.type,
                     given(image).data());
    }
  }

  void readTexture() {
    const GLint level = below(3);
    Image image = anyImage();
    glGetTexLevelParameteriv(GL_TEXTURE_2D, level, GL_TEXTURE_WIDTH, &image.width);
    glGetTexLevelParameteriv(GL_TEXTURE_2D, level, GL_TEXTURE_HEIGHT, &image.height);
    glGetTexImage(GL_TEXTURE_2D, level, image.format.format, image.type.type, roomFor(image).data());
  }

  void call() {
    changeState();
    if (!below(3)) changeImaging();
    const Image image = anyImage();
    static constexpr GLenum copied[] = {GL_COLOR, GL_COLOR, GL_DEPTH, GL_STENCIL};
    switch (below(10)) {
      case 0:
        return readTexture();
      case 1:
      case 2:
        return changeTexture();
      case 3:
        return readImaging();
      case 4:
        return glReadPixels(below(300) - 30, below(300) - 30, image.width, image.height, image.format.format,
                            image.type.type, roomFor(image).data());
      case 5:
        return glCopyPixels(below(300) - 30, below(300) - 30, image.width, image.height, one(copied));
      case 6:
      case 7:
        return draw();
      default:
        glDrawPixels(image.width, image.height, image.format.format, image.type.type, given(image).data());
    }
  }
  // A random call, sometimes through a display list.
  void step() {
    if (!below(4)) changeDrawable();
    const bool listed = !below(6);
    if (listed) glNewList(1, GL_COMPILE);
    call();
    if (listed) glEndList(), glCallList(1);
  }
};

// Where the card lacks the imaging subset, its calls are errors.
class PixelStorm : public testing::TestWithParam<const char*> {
 protected:
  PixelStorm() { setenv("lnx_SoftwareRendering", GetParam(), 1); }
  ~PixelStorm() override { unsetenv("lnx_SoftwareRendering"); }
};

TEST_P(PixelStorm, StaysWithinItsMemory) {
  unsigned seed = 1;
  int calls = 800;
  if (const char* chosen = std::getenv("PIXEL_STORM")) std::sscanf(chosen, "%u,%d", &seed, &calls);
  RandomPixelCalls random{std::mt19937(seed)};
  Display* const display = random.program.display;
  eachPbufferKind([&](PbufferKind kind) {
    random.pbuffers.emplace_back(display, kind, RandomPixelCalls::pbufferSize, random.context);
  });
  for (const KindPbuffer& one : random.pbuffers) ASSERT_TRUE(one.pbuffer && one.context);
  ASSERT_TRUE(glXMakeCurrent(display, random.window, random.context));
  for (unsigned char& byte : random.noise) byte = static_cast<unsigned char>(random.chance());
  for (int i = 0; i < calls; ++i) random.step();

  // The driver must still draw afterwards.
  ASSERT_TRUE(glXMakeCurrent(display, random.window, random.context));
  while (glGetError()) {
  }
  for (const GLenum stage : {GL_SCISSOR_TEST, GL_COLOR_LOGIC_OP}) glDisable(stage);
  glDrawBuffer(GL_BACK);
  glClearColor(0, 1, 0, 1);
  glClear(GL_COLOR_BUFFER_BIT);
  EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
  ASSERT_TRUE(glXMakeCurrent(display, random.window, random.program.createContext()));  // reads without pixel transfer
  GLubyte pixel[4] = {};
  glReadPixels(0, 0, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixel);
  EXPECT_EQ(pixel[0], 0);
  EXPECT_EQ(pixel[1], 255);
  glXMakeCurrent(display, None, nullptr);
}

INSTANTIATE_TEST_SUITE_P(, PixelStorm, testing::Values("0", "1"));

}  // namespace
