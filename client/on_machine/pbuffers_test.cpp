// Drawing that no window shows.
#include <GL/gl.h>

#include "client/on_machine/program.h"

namespace {

struct Pbuffers : testing::Test {
  const Program program;
  GLXFBConfig config = nullptr;
  GLXContext context = nullptr;

  Pbuffers() {
    int count = 0;
    const int wanted[] = {GLX_DRAWABLE_TYPE, GLX_PBUFFER_BIT, GLX_RED_SIZE, 8, GLX_DEPTH_SIZE, 16, None};
    GLXFBConfig* configs = glXChooseFBConfig(program.display, 0, wanted, &count);
    if (!count) return;
    config = configs[0];
    context = glXCreateNewContext(program.display, config, GLX_RGBA_TYPE, nullptr, True);
    XFree(configs);
  }
  void SetUp() override { ASSERT_TRUE(context); }

  GLXPbuffer create(int width, int height, bool largest = false) const {
    const int attributes[] = {GLX_PBUFFER_WIDTH, width, GLX_PBUFFER_HEIGHT, height, GLX_LARGEST_PBUFFER, largest, None};
    return glXCreatePbuffer(program.display, config, attributes);
  }
  unsigned query(GLXPbuffer pbuffer, int attribute) const {
    unsigned value = 0;
    glXQueryDrawable(program.display, pbuffer, attribute, &value);
    return value;
  }
};

int ignoreError(Display*, XErrorEvent*) { return 0; }

TEST_F(Pbuffers, areCutToTheLargestOnRequest) {
  const auto previous = XSetErrorHandler(ignoreError);
  EXPECT_FALSE(create(4000, 1000));
  EXPECT_FALSE(create(0, 10));
  XSetErrorHandler(previous);
  const GLXPbuffer pbuffer = create(4000, 1000, true);
  ASSERT_TRUE(pbuffer);
  EXPECT_EQ(query(pbuffer, GLX_WIDTH), 2048u);
  EXPECT_EQ(query(pbuffer, GLX_HEIGHT), 1000u);
  EXPECT_EQ(query(pbuffer, GLX_LARGEST_PBUFFER), 1u);
  glXDestroyPbuffer(program.display, pbuffer);
}

// The maker's attributes for pbuffers that are textures as well.
TEST_F(Pbuffers, mayBeTextures) {
  enum { format = 0x9802, target = 0x9803, mipmap = 0x9804, rgb = 0x9805, cube = 0x9808, flat = 0x980A };
  const auto createFor = [this](int targetValue, int width, int height) {
    const int attributes[] = {
        GLX_PBUFFER_WIDTH, width, GLX_PBUFFER_HEIGHT, height, format, rgb, target, targetValue, mipmap, 1, None};
    return glXCreatePbuffer(program.display, config, attributes);
  };
  const auto previous = XSetErrorHandler(ignoreError);
  EXPECT_FALSE(createFor(cube, 64, 32));
  EXPECT_FALSE(createFor(flat, 64, 30));
  XSetErrorHandler(previous);
  for (const int kind : {cube, flat}) {
    const GLXPbuffer pbuffer = createFor(kind, 64, 64);
    ASSERT_TRUE(pbuffer);
    ASSERT_TRUE(glXMakeContextCurrent(program.display, pbuffer, pbuffer, context));
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glFinish();
    EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
    glXMakeCurrent(program.display, None, nullptr);
    glXDestroyPbuffer(program.display, pbuffer);
  }
}

// Narrow and flat ones too: whoever draws and whoever samples must agree on how the pixels lie.
TEST_F(Pbuffers, areReadAsTextures) {
  enum { format = 0x9802, target = 0x9803, rgb = 0x9805, flat = 0x980A, frontLeft = 0x9813, backLeft = 0x9815 };
  using BindImage = Bool (*)(Display*, GLXPbuffer, int);
  const auto function = [](const char* name) {
    return reinterpret_cast<BindImage>(glXGetProcAddressARB(reinterpret_cast<const GLubyte*>(name)));
  };
  const BindImage bind = function("glXBindTexImageZOX"), release = function("glXReleaseTexImageZOX");
  int doubleBuffer = 0;
  glXGetFBConfigAttrib(program.display, config, GLX_DOUBLEBUFFER, &doubleBuffer);
  const int buffer = doubleBuffer ? backLeft : frontLeft;
  const Window window = program.createWindow(512, 512);
  const GLXContext viewer = program.createContext();
  for (const auto& [width, height] :
       {std::pair{1, 256}, {4, 512}, {8, 128}, {16, 64}, {128, 8}, {256, 4}, {512, 1}, {512, 8}, {16, 16}, {64, 64}}) {
    const int attributes[] = {GLX_PBUFFER_WIDTH, width, GLX_PBUFFER_HEIGHT, height, format, rgb, target, flat, None};
    const GLXPbuffer pbuffer = glXCreatePbuffer(program.display, config, attributes);
    ASSERT_TRUE(pbuffer);
    std::vector<std::uint32_t> drawn, seen(static_cast<std::size_t>(width * height));
    for (int i = 0; i < width * height; i++)
      drawn.push_back(static_cast<std::uint32_t>(i % width * 31 + i / width * 0x0701) & 0xFFFFFF);
    ASSERT_TRUE(glXMakeContextCurrent(program.display, pbuffer, pbuffer, context));
    glViewport(0, 0, width, height);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glEnable(GL_DEPTH_TEST);
    glRasterPos2f(-1, -1);
    glDrawPixels(width, height, GL_RGBA, GL_UNSIGNED_BYTE, drawn.data());

    ASSERT_TRUE(glXMakeCurrent(program.display, window, viewer));
    glViewport(0, 0, width, height);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_REPLACE);
    glEnable(GL_TEXTURE_2D);
    ASSERT_TRUE(bind(program.display, pbuffer, buffer));
    glBegin(GL_QUADS);
    for (const auto& [x, y] : {std::pair{0, 0}, {1, 0}, {1, 1}, {0, 1}}) {
      glTexCoord2i(x, y);
      glVertex2i(2 * x - 1, 2 * y - 1);
    }
    glEnd();
    glReadPixels(0, 0, width, height, GL_RGBA, GL_UNSIGNED_BYTE, seen.data());
    int wrong = 0;
    for (std::size_t i = 0; i < seen.size(); i++) wrong += (seen[i] & 0xFFFFFF) != drawn[i];
    EXPECT_EQ(wrong, 0) << width << "x" << height;
    release(program.display, pbuffer, buffer);
    glXDestroyPbuffer(program.display, pbuffer);
  }
}

TEST_F(Pbuffers, beginWithTheFaceAndTheLevelThatWereChosen) {
  enum { format = 0x9802, target = 0x9803, mipmap = 0x9804, rgb = 0x9805, cube = 0x9808, level = 0x980B };
  enum { face = 0x980C, right = 0x980D, left = 0x980E };
  using SetAttributes = void (*)(Display*, GLXPbuffer, const int*);
  const auto set = reinterpret_cast<SetAttributes>(
      glXGetProcAddressARB(reinterpret_cast<const GLubyte*>("glXDrawableAttribZOX")));
  const int attributes[] = {
      GLX_PBUFFER_WIDTH, 64, GLX_PBUFFER_HEIGHT, 64, format, rgb, target, cube, mipmap, 1, None};
  const GLXPbuffer pbuffer = glXCreatePbuffer(program.display, config, attributes);
  ASSERT_TRUE(pbuffer);
  const auto choose = [&](int name, int value) {
    const int list[] = {name, value, None};
    set(program.display, pbuffer, list);
  };
  choose(level, 2);
  choose(face, left);
  ASSERT_TRUE(glXMakeContextCurrent(program.display, pbuffer, pbuffer, context));
  GLint box[4];
  glGetIntegerv(GL_VIEWPORT, box);
  EXPECT_EQ(box[2], 16);
  const auto clear = [](float red, float green) {
    glClearColor(red, green, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
  };
  clear(1, 0);
  choose(face, right);
  clear(0, 1);
  choose(face, left);
  GLubyte pixel[4] = {};
  glReadPixels(0, 0, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixel);
  EXPECT_EQ(pixel[0], 255);
  glXMakeCurrent(program.display, None, nullptr);
  glXDestroyPbuffer(program.display, pbuffer);
}

// Each takes megabytes of the chip's memory, which has to come back; the last one goes while it is drawn to.
TEST_F(Pbuffers, comeAndGo) {
  for (int round = 0; round < 16; round++) {
    const GLXPbuffer pbuffer = create(1024, 1024);
    ASSERT_TRUE(pbuffer) << round;
    ASSERT_TRUE(glXMakeContextCurrent(program.display, pbuffer, pbuffer, context));
    GLint box[4];
    glGetIntegerv(GL_VIEWPORT, box);
    EXPECT_EQ(box[2], 1024);
    glClearColor(1, 0, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glFinish();
    EXPECT_EQ(glXGetCurrentDrawable(), pbuffer);
    if (round % 2) glXMakeCurrent(program.display, None, nullptr);
    glXDestroyPbuffer(program.display, pbuffer);
    glClear(GL_COLOR_BUFFER_BIT);
    glFinish();
    glXMakeCurrent(program.display, None, nullptr);
  }
}

}  // namespace
