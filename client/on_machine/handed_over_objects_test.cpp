// Threads hand over textures, buffers and display lists to each other. A thread that has changed an object calls
// glFinish, glFlush, glXSwapBuffers or glXMakeCurrent. Then every thread that binds the object again must see its new
// contents, whatever else the threads draw with it. The expected pictures are computed from the values that were
// stored.
#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>
#include <GL/glext.h>

#include <algorithm>
#include <array>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <random>
#include <shared_mutex>
#include <thread>
#include <utility>

#include "client/on_machine/pbuffer_kinds.h"

namespace {

// Three threads with contexts that share objects pick textures, a display list and buffers at
// random, and change, draw or read them. Each object keeps a copy in memory of what GL should
// hold, from which draw() derives the expected picture. A thread holds the object's contents lock
// alone while it changes and publishes it, and shares the lock while it draws and compares.
// Glances skip that lock and check nothing. Turns runs the steps either one by one in a seeded
// order or all at once.
constexpr int side = 64;  // of all drawables

// Pixels or texels as 0xAABBGGRR, in rows from the bottom. Alpha is not compared: the drawables have none.
struct Image {
  int width = 0, height = 0;
  std::vector<std::uint32_t> colors{};

  Image(int width, int height, std::uint32_t color = 0)
      : width(width), height(height), colors(std::size_t(width) * std::size_t(height), color) {}
  std::uint32_t& at(int x, int y) { return colors[std::size_t(y) * std::size_t(width) + std::size_t(x)]; }
  std::uint32_t at(int x, int y) const { return const_cast<Image*>(this)->at(x, y); }
  // Does not clip: the rectangle must lie within the image.
  void fill(int x, int y, int columns, int rows, std::uint32_t color) {
    for (int i = 0; i < rows; i++) std::fill_n(&at(x, y + i), columns, color);
  }
};

class Random {
 public:
  explicit Random(unsigned seed) : engine_(seed) {}
  // From 0 to end - 1; end must be positive.
  int below(int end) { return int(engine_() % unsigned(end)); }
  std::uint32_t color() { return std::uint32_t(engine_()) | 0xFF000000; }

 private:
  std::mt19937 engine_;
};

// What the window should show after a draw, and by how much each channel may differ.
struct Expected {
  Image picture;
  int tolerance = 0;
};

// An object of all contexts. While a thread changes it, others may draw with it, but only look at the picture
// afterwards.
class SharedObject {
 public:
  virtual ~SharedObject() = default;
  virtual const char* kind() const = 0;
  virtual void create(Random&) = 0;
  virtual void change(Random&) = 0;
  // Binds the object again and draws it into the cleared window.
  virtual Expected draw(Random&) = 0;
  // Draws something with the object, whatever it contains at the moment.
  void glance(Random& random) {
    // Does not take contents, so a glance can fall into the middle of another thread's change. It
    // waits only while create() replaces the name.
    const std::shared_lock lock(names_);
    drawAnything(random);
  }

  // Records all calls for the report of a failure.
  template <class... Values>
  void note(const std::string& what, Values... values) {
    // Glances add to the history without holding contents, so it has a lock of its own.
    const std::lock_guard lock(historyLock_);
    // note("part", 0, 2) appends " part 0 2".
    history_ += ' ' + what;
    (history_.append(' ' + std::to_string(values)), ...);
  }
  std::string lastCalls() {
    const std::lock_guard lock(historyLock_);
    // The minimum keeps the start from wrapping below zero while the history is short.
    return history_.substr(history_.size() - std::min(history_.size(), std::size_t{1500}));
  }

  std::shared_mutex contents;  // exclusive for changes

 protected:
  virtual void drawAnything(Random&) = 0;
  // Taken after contents where both are held, as in create() during a step. Glances take this one
  // alone, so the two cannot block each other.
  std::shared_mutex names_;  // exclusive while the object has no name

 private:
  std::mutex historyLock_;
  std::string history_{};
};

void clearWindow(std::uint32_t color = 0) {
  // Red is in the lowest byte, so shifts of 0, 8 and 16 give red, green and blue.
  const auto channel = [color](int shift) { return float(color >> shift & 255) / 255; };
  glClearColor(channel(0), channel(8), channel(16), 1);
  glClear(GL_COLOR_BUFFER_BIT);
}

// Draws with textures of this target; 0: without. Programs leave it enabled from one draw to the next.
void sample(GLenum target) {
  // Starts at 0, like a new context without texturing. This matches GL only as long as a thread
  // keeps to one context, as the players do.
  thread_local GLenum enabled;
  if (target == enabled) return;
  if (enabled) glDisable(enabled);
  if (target) glEnable(target);
  enabled = target;
}

// Calls send(format, type, pixels) with the image in one of the forms that the driver stores in different ways.
template <class Send>
void sendPixels(Random& random, const Image& image, Send send) {
  // Half of the calls pass the pixels as they are, a quarter with red and blue swapped and a
  // quarter as floats. The converted copies live only until this function returns, so send() must
  // have read them by then.
  const int form = random.below(4);
  if (form < 2) return send(GL_RGBA, GL_UNSIGNED_BYTE, image.colors.data());
  if (form == 2) {
    std::vector<std::uint32_t> swapped;
    // 0xFF112233 becomes 0xFF332211: alpha and green stay, red and blue change places.
    for (const std::uint32_t color : image.colors)
      swapped.push_back((color & 0xFF00FF00) | (color >> 16 & 255) | (color & 255) << 16);
    return send(GL_BGRA, GL_UNSIGNED_BYTE, swapped.data());
  }
  std::vector<float> channels;
  for (const std::uint32_t color : image.colors)
    for (int shift = 0; shift < 32; shift += 8) channels.push_back(float(color >> shift & 255) / 255);
  send(GL_RGBA, GL_FLOAT, channels.data());
}

// A texture with one face or a cube map with six. faces_ mirrors the texels of every level, and
// mipmapped_ and generates_ mirror the parameters, so each GL call that alters them needs its
// counterpart here. The face and level of the last change are remembered for draw() to look at
// them first.
class Texture : public SharedObject {
 public:
  explicit Texture(GLenum target) : target_(target), faces_(target == GL_TEXTURE_2D ? 1 : 6) {}
  const char* kind() const override { return target_ == GL_TEXTURE_2D ? "texture" : "cube map"; }

  void create(Random& random) override {
    {
      // A glance between the deletion and the new binding would use a name without a texture. Once
      // bound, the texture exists, and glances may draw it even before it has images.
      const std::unique_lock lock(names_);
      if (name_) glDeleteTextures(1, &name_);
      glGenTextures(1, &name_);
      bind();
    }
    note("new name");
    glTexParameteri(target_, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    // Must come before the images: newImages() leaves the smaller levels to GL if generates_ is
    // set.
    chooseParameters(random);
    newImages(random);
  }

  void change(Random& random) override {
    bind();
    const std::size_t face = std::size_t(random.below(int(faces_.size())));
    // Favours the first level, from which the others may be generated.
    const int level = random.below(2) ? 0 : random.below(int(faces_[face].size()));
    switch (random.below(12)) {
      case 0:
        return random.below(2) ? create(random) : newImages(random);
      case 1:
        return copyLevel(random, face);
      case 2:
      case 3:
        return copyPart(random, face, level);
      case 4:
        return chooseParameters(random);
      case 5:
      case 6:
        // The smallest size is 4, so a level 1 exists in every face.
        return changeUnseen(random, face, std::max(level, 1));
      default:
        return newPart(random, face, level);
    }
  }

  Expected draw(Random& random) override {
    bind();
    // Two of three draws look at the last change, the others at any face and level to find damage
    // elsewhere.
    const bool latest = random.below(3);
    const std::size_t face = latest ? changedFace_ : std::size_t(random.below(int(faces_.size())));
    // The chip's derivatives for a single pixel are those of pixels beside the face.
    const int levels = int(faces_[face].size()) - (faces_.size() > 1);
    // Without mipmaps GL samples the first level alone. The last level of a cube map is left out,
    // so a change there is looked up one level above.
    const int level = !mipmapped_ ? 0 : latest ? std::min(changedLevel_, levels - 1) : random.below(levels);
    const Image& texels = faces_[face][std::size_t(level)];
    // A level wider than the window is shown from a random offset: 256 texels allow 0 to 192.
    // Smaller ones start at 0.
    const int x = random.below(std::max(texels.width - side, 0) + 1),
              y = random.below(std::max(texels.height - side, 0) + 1);
    note("face, level", face, level);
    clearWindow();
    // One pixel per texel makes GL select exactly this level, and the negative offset moves the
    // chosen part into the window.
    drawFace(face, -x, -y, texels.width, texels.height);
    Expected expected{Image(side, side), level ? roundedLevels : 0};
    // Pixels beyond a small level stay 0, the colour that the window was cleared to.
    for (int row = 0; row < std::min(texels.height, side); row++)
      std::copy_n(&texels.colors[std::size_t((y + row) * texels.width + x)], std::min(texels.width, side),
                  &expected.picture.at(0, row));
    return expected;
  }

 protected:
  void drawAnything(Random& random) override {
    bind();
    // From 1 to 128 pixels, whatever the texture's size, so that different levels may be sampled.
    const int size = 1 << random.below(8);
    drawFace(std::size_t(random.below(int(faces_.size()))), 0, 0, size, size);
  }

 private:
  static constexpr int roundedLevels = 8;  // the CPU and the chip average texels differently

  void bind() const { glBindTexture(target_, name_); }
  // The constants of the six faces are consecutive.
  GLenum targetOf(std::size_t face) const {
    return target_ == GL_TEXTURE_2D ? target_ : GL_TEXTURE_CUBE_MAP_POSITIVE_X + GLenum(face);
  }

  void drawFace(std::size_t face, int x, int y, int width, int height) const {
    sample(target_);
    glBegin(GL_QUADS);
    for (const auto& [s, t] : {std::pair{0, 0}, {1, 0}, {1, 1}, {0, 1}}) {
      const int a = 2 * s - 1, b = 2 * t - 1;
      // Inverts GL's mapping from directions to faces. On the first face s grows with -z and t
      // with -y, so the corner s = 1, t = 0 with a = 1, b = -1 is the direction (1, 1, -1).
      const int directions[][3] = {{1, -b, -a}, {-1, -b, a}, {a, 1, b}, {a, -1, -b}, {a, -b, 1}, {-a, -b, -1}};
      target_ == GL_TEXTURE_2D ? glTexCoord2i(s, t) : glTexCoord3iv(directions[face]);
      glVertex2i(x + s * width, y + t * height);
    }
    glEnd();
  }

  void chooseParameters(Random& random) {
    // Turning generation on does not touch the levels yet. They follow with the next change of the
    // first level, here in noteChange() and in GL alike.
    generates_ = random.below(4) == 0;
    readByCpu_ = random.below(8) == 0;
    note("generated, read by the CPU", generates_, readByCpu_);
    glTexParameteri(target_, GL_GENERATE_MIPMAP, generates_);
    // The chip cannot limit the level like this, though it selects the same one here.
    glTexParameterf(target_, GL_TEXTURE_MIN_LOD, readByCpu_ ? 0.25f : -1000);
    setMipmapped(random.below(2));
  }
  void setMipmapped(bool mipmapped) {
    note("mipmapped", mipmapped);
    mipmapped_ = mipmapped;
    glTexParameteri(target_, GL_TEXTURE_MIN_FILTER, mipmapped ? GL_NEAREST_MIPMAP_NEAREST : GL_NEAREST);
  }
  // Changes a level while no draw needs it.
  void changeUnseen(Random& random, std::size_t face, int level) {
    // While the filter ignores mipmaps, the level changes and the texture is drawn without it.
    // Turning mipmaps on again must still bring the new texels to the next draw. The picture that
    // draw() returns is dropped.
    setMipmapped(false);
    newPart(random, face, level);
    draw(random);
    setMipmapped(true);
  }

  void newImages(Random& random) {
    // Those with 256 texels in a row are uploaded level by level.
    const auto size = [&random] { return random.below(2) ? 256 : 4 << random.below(6); };
    // The faces of a cube map must be square. Other textures are square in two of three cases.
    const int width = size(), height = random.below(3) || faces_.size() > 1 ? width : size();
    note("images", width, height);
    for (std::size_t face = 0; face < faces_.size(); face++) {
      faces_[face].clear();
      // Goes on until the longer side is 1: 256 by 4 has nine levels.
      for (int level = 0; std::max(width, height) >> level; level++) {
        // Each level gets its own colour, so that a draw from the wrong one can show.
        faces_[face].emplace_back(std::max(width >> level, 1), std::max(height >> level, 1), random.color());
        const Image& image = faces_[face].back();
        // GL makes this level itself. Its random colour here is replaced by noteChange() below,
        // which needs the whole list of levels.
        if (level && generates_) continue;
        sendPixels(random, image, [&](GLenum format, GLenum type, const void* pixels) {
          glTexImage2D(targetOf(face), level, GL_RGBA8, image.width, image.height, 0, format, type, pixels);
        });
      }
      noteChange(face, 0);
    }
  }

  void newPart(Random& random, std::size_t face, int level) {
    Image& image = faces_[face][std::size_t(level)];
    const int width =
        random.below(3) ? 1 + random.below(image.width) : image.width;  // whole rows are uploaded directly
    const Image part(width, 1 + random.below(image.height), random.color());
    const int x = random.below(image.width - part.width + 1), y = random.below(image.height - part.height + 1);
    note("part", face, level, x, y, part.width, part.height);
    sendPixels(random, part, [&](GLenum format, GLenum type, const void* pixels) {
      glTexSubImage2D(targetOf(face), level, x, y, part.width, part.height, format, type, pixels);
    });
    // The part has a single colour, so filling the copy is enough. It comes before noteChange(),
    // which averages the changed texels.
    image.fill(x, y, part.width, part.height, part.colors[0]);
    noteChange(face, level);
  }

  void copyPart(Random& random, std::size_t face, int level) {
    Image& image = faces_[face][std::size_t(level)];
    // The window is the source, so a part cannot be larger than it.
    const int width = 1 + random.below(std::min(image.width, side)),
              height = 1 + random.below(std::min(image.height, side));
    const int x = random.below(image.width - width + 1), y = random.below(image.height - height + 1);
    const std::uint32_t color = random.color();
    note("copy", face, level, x, y, width, height);
    // The copied pixels are the cleared window, so their colour is known. Whatever was drawn
    // before is lost.
    clearWindow(color);
    glCopyTexSubImage2D(targetOf(face), level, x, y, 0, 0, width, height);
    image.fill(x, y, width, height, color);
    noteChange(face, level);
  }

  void copyLevel(Random& random, std::size_t face) {
    // Finds the first level that the window can hold: level 2 for 256 texels.
    int level = 0;
    while (std::max(faces_[face][std::size_t(level)].width, faces_[face][std::size_t(level)].height) > side) level++;
    Image& image = faces_[face][std::size_t(level)];
    // Size and format stay the same, which keeps the texture complete.
    image = Image(image.width, image.height, random.color());
    note("copied level", face, level);
    clearWindow(image.colors[0]);
    glCopyTexImage2D(targetOf(face), level, GL_RGBA8, 0, 0, image.width, image.height, 0);
    noteChange(face, level);
  }

  // GL generates all smaller levels when the first one changes.
  void noteChange(std::size_t face, int level) {
    changedFace_ = face, changedLevel_ = level;
    if (level || !generates_) return;
    std::vector<Image>& levels = faces_[face];
    // From large to small, because each level is averaged from the one before.
    for (std::size_t i = 1; i < levels.size(); i++)
      for (int y = 0; y < levels[i].height; y++)
        for (int x = 0; x < levels[i].width; x++) levels[i].at(x, y) = average(levels[i - 1], 2 * x, 2 * y);
  }
  static std::uint32_t average(const Image& image, int x, int y) {
    // A level that is one texel wide or high uses that texel twice.
    const int right = std::min(x + 1, image.width - 1), above = std::min(y + 1, image.height - 1);
    std::uint32_t color = 0;
    for (int shift = 0; shift < 32; shift += 8) {
      // Starting at 2 rounds to the nearest: 10, 10, 11 and 11 give 44 / 4 = 11.
      std::uint32_t sum = 2;
      for (const std::uint32_t texel : {image.at(x, y), image.at(right, y), image.at(x, above), image.at(right, above)})
        sum += texel >> shift & 255;
      color |= sum / 4 << shift;
    }
    return color;
  }

  const GLenum target_;
  GLuint name_ = 0;
  std::vector<std::vector<Image>> faces_;  // each with all its levels
  std::size_t changedFace_ = 0;
  int changedLevel_ = 0;
  bool mipmapped_ = false, generates_ = false, readByCpu_ = false;
};

// The window's squares, each with a colour; 0: the square is not drawn.
constexpr int columns = 8, square = side / columns, squareCount = columns * columns;
using Squares = std::array<std::uint32_t, squareCount>;

// Corners run counterclockwise from the lower left. Corner 2 of square 9, in column 1 and row 1,
// is (16, 16).
std::array<GLshort, 2> cornerOf(int index, int corner) {
  const int x = index % columns + (corner == 1 || corner == 2), y = index / columns + corner / 2;
  return {GLshort(x * square), GLshort(y * square)};
}

// Squares with the colour 0 look like the cleared window, so they need no special case.
Expected pictureOf(const Squares& squares) {
  Expected expected{Image(side, side)};
  for (int i = 0; i < squareCount; i++)
    expected.picture.fill(i % columns * square, i / columns * square, square, square, squares[std::size_t(i)]);
  return expected;
}

// A display list of coloured squares. squares_ holds the colours of the latest compilation.
class List : public SharedObject {
 public:
  const char* kind() const override { return "list"; }
  void create(Random& random) override {
    {
      // glGenLists already creates an empty list, so a glance may call it once the lock is
      // released, before it is compiled.
      const std::unique_lock lock(names_);
      if (name_) glDeleteLists(name_, 1);
      name_ = glGenLists(1);
    }
    compile(random);
  }
  // Two of three changes compile again under the same name, the others under a new one.
  void change(Random& random) override { random.below(3) ? compile(random) : create(random); }
  Expected draw(Random&) override {
    clearWindow();
    sample(0);
    glCallList(name_);
    return pictureOf(squares_);
  }

 protected:
  void drawAnything(Random&) override {
    sample(0);
    glCallList(name_);
  }

 private:
  void compile(Random& random) {
    // Squares from end on are not drawn and must be 0, also if the previous list had them.
    squares_ = {};
    const int end = 1 + random.below(squareCount), times = random.below(4) ? 1 : 30;  // long ones are drawn differently
    // The second mode also draws into the window now, which leaves no trace in the comparison as
    // draw() clears first.
    glNewList(name_, random.below(4) ? GL_COMPILE : GL_COMPILE_AND_EXECUTE);
    glBegin(GL_QUADS);
    for (int i = 0; i < end * times; i++) {
      std::uint32_t& color = squares_[std::size_t(i % end)];
      // Only the first pass chooses colours. Repeated passes draw the same squares again, so a
      // long list gives the same picture as a short one.
      if (i < end) color = random.color();
      // In memory the lowest byte comes first, so GL reads red, green, blue, alpha.
      glColor4ubv(reinterpret_cast<const GLubyte*>(&color));
      for (int corner = 0; corner < 4; corner++) glVertex2sv(cornerOf(i % end, corner).data());
    }
    glEnd();
    glEndList();
  }

  GLuint name_ = 0;
  Squares squares_{};
};

// Vertices and the indices that select some of them.
class Buffers : public SharedObject {
 public:
  const char* kind() const override { return "buffer"; }
  void create(Random& random) override {
    {
      // Keeps glances out until both new names are bound. The lock also covers newest_, which
      // glances read.
      const std::unique_lock lock(names_);
      if (buffers_[0]) glDeleteBuffersARB(2, buffers_);
      glGenBuffersARB(2, buffers_);
      newest_++;
      bind();
    }
    // Fills the vertices first, then the indices. Partial changes need existing vertices.
    change(random, 0);
    change(random, 1);
  }
  void change(Random& random) override { random.below(6) ? change(random, random.below(6)) : create(random); }
  Expected draw(Random& random) override {
    clearWindow();
    const bool indexed = random.below(2);
    drawSquares(indexed ? int(indices_.size()) : 0, random.below(4) == 0);
    if (!indexed) return pictureOf(squares_);
    // Four consecutive indices belong to one square, so index / 4 names it. Squares that are not
    // selected stay black.
    Squares selected{};
    for (const GLushort index : indices_) selected[index / 4u] = squares_[index / 4u];
    return pictureOf(selected);
  }

 protected:
  // Either no indices or just four. The size of indices_ cannot be asked here, since another
  // thread may be changing it during a glance.
  void drawAnything(Random& random) override { drawSquares(random.below(2) * 4, false); }

 private:
  // GL reads this layout straight from the buffer, with the stride and offset given in
  // drawSquares().
  struct Vertex {
    std::array<GLshort, 2> position;
    std::uint32_t color;
  };

  void bind() const {
    glBindBufferARB(GL_ARRAY_BUFFER_ARB, buffers_[0]);
    glBindBufferARB(GL_ELEMENT_ARRAY_BUFFER_ARB, buffers_[1]);
  }

  // 0 indices: draws all squares. `readByCpu`: then with glArrayElement.
  void drawSquares(int indexCount, bool readByCpu) const {
    sample(0);
    bind();
    thread_local GLuint pointedAt;  // binding the buffer again is enough, also if it has got new memory
    // A thread's first draw sets the pointers, as newest_ is at least 1 after create(). The
    // counter belongs to the object but pointedAt to the thread, so this works for one Buffers
    // object per thread, as play() creates.
    if (std::exchange(pointedAt, newest_) != newest_) {
      // The pointers are offsets into the buffer bound to GL_ARRAY_BUFFER_ARB at this moment, so
      // bind() must come first.
      glVertexPointer(2, GL_SHORT, sizeof(Vertex), nullptr);
      glColorPointer(4, GL_UNSIGNED_BYTE, sizeof(Vertex), reinterpret_cast<void*>(offsetof(Vertex, color)));
    }
    glEnableClientState(GL_VERTEX_ARRAY);
    glEnableClientState(GL_COLOR_ARRAY);
    if (indexCount) {
      glDrawElements(GL_QUADS, indexCount, GL_UNSIGNED_SHORT, nullptr);
    } else if (readByCpu) {
      glBegin(GL_QUADS);
      for (int i = 0; i < 4 * squareCount; i++) glArrayElement(i);
      glEnd();
    } else {
      glDrawArrays(GL_QUADS, 0, 4 * squareCount);
    }
    glDisableClientState(GL_COLOR_ARRAY);
    glDisableClientState(GL_VERTEX_ARRAY);
  }

  // 0 replaces all vertices, 1 the indices, 2 to 4 write some squares with glBufferSubDataARB, 5
  // writes them into the mapped buffer.
  void change(Random& random, int what) {
    bind();
    if (what == 0) {
      for (std::uint32_t& color : squares_) color = random.color();
      // Adds 0, 5000 or 10000 vertices that no draw uses, so the buffer's size varies while the
      // picture depends on the first 256 alone.
      const std::size_t unused = std::size_t(random.below(3) * 5000);
      std::vector<Vertex> vertices(4 * squareCount + unused);
      for (int i = 0; i < 4 * squareCount; i++) vertices[std::size_t(i)] = vertex(i);
      glBufferDataARB(GL_ARRAY_BUFFER_ARB, GLsizeiptrARB(vertices.size() * sizeof(Vertex)), vertices.data(),
                      random.below(2) ? GL_STATIC_DRAW_ARB : GL_STREAM_DRAW_ARB);
    } else if (what == 1) {
      indices_.clear();
      // Square 0 is always selected: drawAnything() counts on at least four indices.
      for (GLushort i = 0; i < squareCount; i++)
        if (!i || random.below(2))
          for (const int corner : {0, 1, 2, 3}) indices_.push_back(GLushort(4 * i + corner));
      glBufferDataARB(GL_ELEMENT_ARRAY_BUFFER_ARB, GLsizeiptrARB(2 * indices_.size()), indices_.data(),
                      GL_STATIC_DRAW_ARB);
    } else {
      // Stays inside the window's 64 squares: first = 60 allows 1 to 4.
      const int first = random.below(squareCount), count = 1 + random.below(squareCount - first);
      std::vector<Vertex> vertices;
      // vertex() takes its colour from squares_, so the colours change first.
      for (int i = first; i < first + count; i++) squares_[std::size_t(i)] = random.color();
      for (int i = 4 * first; i < 4 * (first + count); i++) vertices.push_back(vertex(i));
      if (what < 5) {
        // In bytes: first = 10 starts at 4 * 10 * 8 = 320.
        glBufferSubDataARB(GL_ARRAY_BUFFER_ARB, GLintptrARB(4 * std::size_t(first) * sizeof(Vertex)),
                           GLsizeiptrARB(vertices.size() * sizeof(Vertex)), vertices.data());
      } else {
        auto* const mapped = static_cast<Vertex*>(glMapBufferARB(GL_ARRAY_BUFFER_ARB, GL_READ_WRITE_ARB));
        // The mapping starts at the buffer's first vertex, hence the offset.
        std::copy(vertices.begin(), vertices.end(), mapped + 4 * first);
        glUnmapBufferARB(GL_ARRAY_BUFFER_ARB);
      }
    }
  }
  Vertex vertex(int i) const { return {cornerOf(i / 4, i % 4), squares_[std::size_t(i / 4)]}; }

  GLuint buffers_[2] = {};
  GLuint newest_ = 0;  // counts the buffers, whose names may be used again
  Squares squares_{};
  std::vector<GLushort> indices_;
};

// Lets threads make their steps one after the other, in an order that can be repeated, or all at once.
class Turns {
 public:
  explicit Turns(std::vector<int> order) : order_(std::move(order)) {}
  template <class Step>
  void take(int thread, Step step) {
    // An empty order means no order: steps of several threads overlap.
    if (order_.empty()) return step();
    std::unique_lock lock(mutex_);
    // Needs one entry in the order for every call, or a thread would wait forever or read past the
    // end.
    next_.wait(lock, [&] { return order_[done_] == thread; });
    // Runs with the mutex held, so no other thread can make a step meanwhile.
    step();
    done_++;
    // Wakes all, because only one particular thread can go on and a single wake-up might reach
    // another.
    next_.notify_all();
  }

 private:
  std::vector<int> order_;
  std::size_t done_ = 0;
  std::mutex mutex_;
  std::condition_variable next_;
};

// One thread's part in the test: its drawable and context, its own random numbers, and the first
// failure that it sees.
class Player {
 public:
  // The seeds of a round are 3 * seed + 0, 1 and 2, so the remainder names the players A, B and C
  // in the history.
  Player(Display* display, GLXDrawable drawable, GLXContext context, bool window, unsigned seed)
      : name_("\n" + std::string(1, char('A' + seed % 3)) + ": "),
        display_(display),
        drawable_(drawable),
        context_(context),
        window_(window),
        random_(seed) {}

  void play(std::vector<std::unique_ptr<SharedObject>>& objects, int steps, Turns& turns, int thread) {
    turns.take(thread, [&] { begin(); });
    // Takes all its turns even after a failure, though they then do nothing. The order counts
    // steps + 2 turns per thread, and the others would wait for a missing one.
    for (int i = 0; i < steps; i++)
      turns.take(thread, [&] {
        if (failure.empty()) step(*objects[std::size_t(random_.below(int(objects.size())))], i);
      });
    turns.take(thread, [&] { glXMakeCurrent(display_, None, nullptr); });
  }

  std::string failure;

 private:
  void begin() {
    if (!glXMakeContextCurrent(display_, drawable_, drawable_, context_))
      failure = "the context cannot be made current";
    glOrtho(0, side, 0, side, -1, 1);
    glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_REPLACE);
  }

  void step(SharedObject& object, int index) {
    // One step in five glances, two change the object and two only draw it.
    const int what = random_.below(5);
    if (!what) {
      object.note(name_ + "glances");
      object.glance(random_);
    } else if (what < 3) {
      // Held until the end of the block and thus past publish(), so no other thread draws for
      // comparison before the change is handed over.
      const std::unique_lock changes(object.contents);
      // One to three changes in a row, with occasional draws by the thread itself, which must see
      // them even before they are published.
      for (int i = random_.below(3); i >= 0; i--) {
        object.note(name_);
        object.change(random_);
        if (!random_.below(3)) use(object, index);
      }
      publish(object);
      if (random_.below(2)) use(object, index);
    } else {
      // Several threads may draw and compare the same object at once, so draw() must leave the
      // object's copy unchanged.
      const std::shared_lock uses(object.contents);
      for (int i = random_.below(3); i >= 0; i--) use(object, index);
    }
  }

  void publish(SharedObject& object) {
    const int how = random_.below(4);
    object.note(name_ + "publishes", how);
    // A pbuffer is not swapped here: it goes on to glFlush, which it therefore uses twice as
    // often.
    if (how == 0 && window_) return glXSwapBuffers(display_, drawable_);
    if (how < 2) return glFlush();
    if (how == 2) return glFinish();
    glXMakeCurrent(display_, None, nullptr);  // also flushes
    // Matrices, enabled targets and array pointers belong to the context and survive this, so
    // begin() need not run again.
    glXMakeContextCurrent(display_, drawable_, drawable_, context_);
  }

  // Not every draw is followed by a read, which would submit what the driver has not yet submitted.
  void use(SharedObject& object, int index) {
    object.note(name_ + "draws");
    const Expected expected = object.draw(random_);
    if (random_.below(2)) return;
    object.note("and reads");
    Image seen(side, side);
    glReadPixels(0, 0, side, side, GL_RGBA, GL_UNSIGNED_BYTE, seen.colors.data());
    // Compares red, green and blue and keeps only the first difference, since one wrong draw
    // usually spoils many pixels.
    for (int y = 0; y < side; y++)
      for (int x = 0; x < side; x++)
        for (int shift = 0; shift < 24; shift += 8)
          if (std::abs(int(seen.at(x, y) >> shift & 255) - int(expected.picture.at(x, y) >> shift & 255)) >
                  expected.tolerance &&
              failure.empty()) {
            char text[100];
            std::snprintf(text, sizeof text,
                          "%06X instead of %06X at %d, %d in a %s; step %d, last calls:", seen.at(x, y) & 0xFFFFFF,
                          expected.picture.at(x, y) & 0xFFFFFF, x, y, object.kind(), index);
            // Includes the calls of other threads on this object, each player's on a line of its
            // own.
            failure = text + object.lastCalls();
          }
  }

  std::string name_;
  Display* display_;
  GLXDrawable drawable_;
  GLXContext context_;
  bool window_;
  Random random_;
};

void play(unsigned seed, bool inTurn) {
  constexpr int threadCount = 3, steps = 40;
  // Two connections to the display: players A and C share one, player B has the other.
  const Program program, another;
  const GLXContext common = program.createContext();
  const KindPbuffer pbuffer(program.display, {8, false, noTexture}, side, common);
  ASSERT_TRUE(pbuffer.context);
  // Seed 8 gives the players 24, 25 and 26, the next seed goes on with 27, so no two of them
  // repeat the same choices.
  Player players[threadCount] = {
      {program.display, program.createWindow(side, side), program.createContext(common), true, 3 * seed},
      {another.display, another.createWindow(side, side, 2 * side), another.createContext(common), true, 3 * seed + 1},
      {program.display, pbuffer.pbuffer, pbuffer.context, false, 3 * seed + 2}};
  std::vector<std::unique_ptr<SharedObject>> objects;
  for (const GLenum target : {GL_TEXTURE_2D, GL_TEXTURE_2D, GL_TEXTURE_CUBE_MAP})
    objects.push_back(std::make_unique<Texture>(target));
  objects.push_back(std::make_unique<List>());
  objects.push_back(std::make_unique<Buffers>());
  Random random(seed);
  const Window first = program.createWindow(side, side, 4 * side);
  glXMakeCurrent(program.display, first, common);
  // Done before any thread starts, so a step always finds an object with a name and contents.
  for (const auto& object : objects) object->create(random);
  // Also hands the new objects over to the threads.
  glXMakeCurrent(program.display, None, nullptr);

  std::vector<int> order;
  // Each thread gets steps + 2 entries, for beginning, its steps and letting go of the context: 3
  // * 42 = 126 in all. Without turns the order stays empty.
  for (int i = 0; inTurn && i < threadCount * (steps + 2); i++) order.push_back(i % threadCount);
  std::shuffle(order.begin(), order.end(), std::mt19937(seed));
  Turns turns(order);
  std::vector<std::thread> threads;
  // i is copied because the loop goes on while the thread starts. What is captured by reference
  // outlives the threads, which are joined below.
  for (int i = 0; i < threadCount; i++) threads.emplace_back([&, i] { players[i].play(objects, steps, turns, i); });
  for (std::thread& thread : threads) thread.join();
  for (int i = 0; i < threadCount; i++)
    EXPECT_EQ(players[i].failure, "") << "seed " << seed << (inTurn ? ", in turn" : ", at once") << ", thread " << i;
}

// In the environment, HANDOVER_SEED sets the first seed, HANDOVER_ROUNDS the number of seeds.
TEST(HandedOverObjects, ShowTheirNewContentsInAllThreads) {
  // Must precede any other call of Xlib, as two players use the same connection at once.
  XInitThreads();
  const char *first = std::getenv("HANDOVER_SEED"), *rounds = std::getenv("HANDOVER_ROUNDS");
  // Without the variables the seeds are 8 to 12. HANDOVER_SEED=20 with HANDOVER_ROUNDS=1 runs seed
  // 20 alone.
  const int seed = first ? std::atoi(first) : 8, end = seed + (rounds ? std::atoi(rounds) : 5);
  // Stops after the first seed that fails. Each seed runs in turn first, where a failure is easier
  // to repeat, then at once.
  for (int i = seed; i < end && !HasFailure(); i++)
    for (const bool inTurn : {true, false}) play(unsigned(i), inTurn);
}

}  // namespace
