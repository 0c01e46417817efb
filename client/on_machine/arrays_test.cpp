// What is drawn from arrays must be what glBegin and glEnd draw: all modes, formats, kinds of indices and memories, in
// random company.
#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>
#include <GL/glext.h>

#include <cstring>
#include <random>

#include "client/on_machine/fragments.h"

namespace {

using Random = std::mt19937;
using Bytes = std::vector<std::uint8_t>;

// One value of an array and the floats that GL makes of it.
struct Component {
  GLenum type;
  int bytes;
  template <class Type>
  static void put(std::uint8_t* out, double value) {
    const Type typed = static_cast<Type>(value);
    std::memcpy(out, &typed, sizeof typed);
  }
  void write(std::uint8_t* out, double value) const {
    switch (type) {
      case GL_BYTE:
        return put<GLbyte>(out, value);
      case GL_UNSIGNED_BYTE:
        return put<GLubyte>(out, value);
      case GL_SHORT:
        return put<GLshort>(out, value);
      case GL_UNSIGNED_SHORT:
        return put<GLushort>(out, value);
      case GL_INT:
        return put<GLint>(out, value);
      case GL_UNSIGNED_INT:
        return put<GLuint>(out, value);
      case GL_FLOAT:
        return put<GLfloat>(out, value);
      default:
        return put<GLdouble>(out, value);
    }
  }
  // The largest value where 1 is meant, and whether there are negative ones.
  double most() const { return type == GL_FLOAT || type == GL_DOUBLE ? 1 : std::exp2(8 * bytes - isSigned()) - 1; }
  bool isSigned() const { return type == GL_BYTE || type == GL_SHORT || type == GL_INT; }
  float normalised(double value) const {
    if (type == GL_FLOAT || type == GL_DOUBLE) return static_cast<float>(value);
    return static_cast<float>(isSigned() ? (2 * value + 1) / (2 * most() + 1) : value / most());
  }
};
constexpr Component components[] = {{GL_FLOAT, 4}, {GL_DOUBLE, 8},        {GL_SHORT, 2},          {GL_INT, 4},
                                    {GL_BYTE, 1},  {GL_UNSIGNED_BYTE, 1}, {GL_UNSIGNED_SHORT, 2}, {GL_UNSIGNED_INT, 4}};

enum Kind { position, normal, color, secondary, coordinates, secondCoordinates, fog, kinds };

struct Array {
  Component component;
  int size, stride, offset;
  Bytes bytes;
  std::vector<std::array<float, 4>> values;  // as the immediate mode gets them
  GLuint buffer = 0;                         // 0: client memory

  const void* pointer() const { return buffer ? reinterpret_cast<const void*>(std::intptr_t{offset}) : &bytes[offset]; }
};

int upTo(Random& random, int most) { return static_cast<int>(random() % static_cast<unsigned>(most + 1)); }

Array makeArray(Random& random, Kind kind, int count, bool usual, bool inBuffer) {
  constexpr int types[kinds] = {4, 5, 8, 8, 4, 4, 2}, least[kinds] = {2, 3, 3, 3, 1, 1, 1},
                most[kinds] = {4, 3, 4, 3, 4, 4, 1};
  Array array;
  array.component = components[upTo(random, types[kind] - 1)];
  array.size = least[kind] + upTo(random, most[kind] - least[kind]);
  if (usual) {  // what has emitters of its own
    array.component = components[kind == color && random() % 2 ? 5 : kind == position && random() % 4 == 0];
    array.size = kind == coordinates ? 2 : kind == color ? array.component.bytes == 1 ? 4 : array.size : 3;
  }
  const int packed = array.size * array.component.bytes;
  array.stride = random() % 2 ? packed : packed + upTo(random, 9);
  if (random() % 2) array.stride = (array.stride + 7) / 8 * 8;
  array.offset = random() % 2 ? 0 : 4 * upTo(random, 5) + (random() % 4 == 0);
  array.bytes.resize(static_cast<std::size_t>(array.offset + array.stride * (count - 1) + packed));
  for (int i = 0; i < count; ++i) {
    std::array<float, 4> value = {0, 0, 0, 1};
    for (int c = 0; c < array.size; ++c) {
      double given;
      const Component& component = array.component;
      if (kind == position)
        given = c < 2 ? upTo(random, size) : c == 2 ? 0 : 1;
      else if (kind == coordinates || kind == secondCoordinates)
        given = c < 2 ? upTo(random, 3) : c == 2 ? 0 : 1;
      else if (kind == fog)
        given = upTo(random, 4);
      else
        given = std::floor(component.most() * upTo(random, 255) / 255 * (component.most() > 1 ? 1 : 64)) /
                (component.most() > 1 ? 1 : 64);
      component.write(&array.bytes[static_cast<std::size_t>(array.offset + i * array.stride + c * component.bytes)],
                      given);
      value[static_cast<std::size_t>(c)] = kind == normal || kind == color || kind == secondary
                                               ? component.normalised(given)
                                               : static_cast<float>(given);
    }
    array.values.push_back(value);
  }
  if (inBuffer) {
    glGenBuffersARB(1, &array.buffer);
    glBindBufferARB(GL_ARRAY_BUFFER, array.buffer);
    glBufferDataARB(GL_ARRAY_BUFFER, static_cast<GLsizeiptr>(array.bytes.size()), array.bytes.data(), GL_STATIC_DRAW);
  }
  return array;
}

void point(Kind kind, const Array& array) {
  glBindBufferARB(GL_ARRAY_BUFFER, array.buffer);
  const GLenum type = array.component.type;
  const auto enable = [](GLenum name) { glEnableClientState(name); };
  switch (kind) {
    case position:
      return glVertexPointer(array.size, type, array.stride, array.pointer()), enable(GL_VERTEX_ARRAY);
    case normal:
      return glNormalPointer(type, array.stride, array.pointer()), enable(GL_NORMAL_ARRAY);
    case color:
      return glColorPointer(array.size, type, array.stride, array.pointer()), enable(GL_COLOR_ARRAY);
    case secondary:
      return glSecondaryColorPointer(array.size, type, array.stride, array.pointer()), enable(GL_SECONDARY_COLOR_ARRAY);
    case fog:
      return glFogCoordPointer(type, array.stride, array.pointer()), enable(GL_FOG_COORDINATE_ARRAY);
    default:
      glClientActiveTexture(kind == coordinates ? GL_TEXTURE0 : GL_TEXTURE1);
      glTexCoordPointer(array.size, type, array.stride, array.pointer());
      enable(GL_TEXTURE_COORD_ARRAY);
  }
}

void call(Kind kind, const std::array<float, 4>& value) {
  switch (kind) {
    case position:
      return glVertex4fv(value.data());
    case normal:
      return glNormal3fv(value.data());
    case color:
      return glColor4fv(value.data());
    case secondary:
      return glSecondaryColor3fv(value.data());
    case fog:
      return glFogCoordf(value[0]);
    default:
      glMultiTexCoord4fv(kind == coordinates ? GL_TEXTURE0 : GL_TEXTURE1, value.data());
  }
}

using Picture = std::vector<std::uint8_t>;

Picture pictureOf(const auto& draw) {
  glClear(GL_COLOR_BUFFER_BIT);
  draw();
  Picture picture(4 * size * size);
  glReadPixels(0, 0, size, size, GL_RGBA, GL_UNSIGNED_BYTE, picture.data());
  return picture;
}

int difference(const Picture& a, const Picture& b) {
  int most = 0;
  for (std::size_t i = 0; i < a.size(); ++i) most = std::max(most, std::abs(a[i] - b[i]));
  return most;
}

class Arrays : public Fragments {
 protected:
  Arrays() {
    glClearColor(0, 0, 0.25f, 1);
    const std::uint32_t texels[] = {0xFFFFFFFF, 0xFF4080C0, 0xFFC08040, 0xFF808080};
    for (const GLenum unit : {GL_TEXTURE1, GL_TEXTURE0}) {
      glActiveTexture(unit);
      glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 2, 2, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
      glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
      glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    }
    glFogi(GL_FOG_MODE, GL_LINEAR);
    glFogf(GL_FOG_START, 0);
    glFogf(GL_FOG_END, 5);
    glFogi(GL_FOG_COORDINATE_SOURCE, GL_FOG_COORDINATE);
    glEnable(GL_LIGHT0);
    glLightfv(GL_LIGHT0, GL_POSITION, std::array<float, 4>{0.3f, 0.5f, 1, 0}.data());
  }

  void set(GLenum capability, bool on) const { (on ? glEnable : glDisable)(capability); }

  // Returns what it has chosen, for the message.
  std::string chooseState(Random& random) const {
    const auto choose = [&](GLenum capability, unsigned oneIn) {
      const bool on = random() % oneIn == 0;
      set(capability, on);
      return on;
    };
    std::string text;
    if (choose(GL_LIGHTING, 3)) text += " lit";
    if (choose(GL_COLOR_MATERIAL, 2)) text += " material";
    if (choose(GL_FOG, 4)) text += " fog";
    if (choose(GL_COLOR_SUM, 4)) text += " sum";
    glActiveTexture(GL_TEXTURE1);
    if (choose(GL_TEXTURE_2D, 4)) text += " texture1";
    glActiveTexture(GL_TEXTURE0);
    if (choose(GL_TEXTURE_2D, 2)) text += " texture0";
    return text;
  }
};

struct Draw {
  GLenum mode;
  GLenum indexType;  // 0: none
  int first, count;
  std::vector<std::uint32_t> indices;
  Bytes packed;

  int element(int i) const { return indexType ? static_cast<int>(indices[static_cast<std::size_t>(i)]) : first + i; }
};

Draw makeDraw(Random& random, int vertices) {
  Draw draw{.mode = GLenum(upTo(random, 9))};
  constexpr GLenum types[] = {0, GL_UNSIGNED_BYTE, GL_UNSIGNED_SHORT, GL_UNSIGNED_INT};
  draw.indexType = types[upTo(random, 3)];
  if (vertices > 255 && draw.indexType == GL_UNSIGNED_BYTE) draw.indexType = GL_UNSIGNED_SHORT;
  draw.first = upTo(random, vertices / 3);
  draw.count = std::min(vertices - draw.first, 1 + upTo(random, 40));
  const Component index = {draw.indexType, draw.indexType == GL_UNSIGNED_BYTE    ? 1
                                           : draw.indexType == GL_UNSIGNED_SHORT ? 2
                                                                                 : 4};
  draw.packed.resize(static_cast<std::size_t>(draw.count * index.bytes));
  for (int i = 0; i < draw.count && draw.indexType; ++i) {
    draw.indices.push_back(static_cast<std::uint32_t>(upTo(random, vertices - 1)));
    index.write(&draw.packed[static_cast<std::size_t>(i * index.bytes)], draw.indices.back());
  }
  return draw;
}

TEST_F(Arrays, drawWhatTheImmediateModeDraws) {
  Random random(11);
  for (int round = 0; round < 400; ++round) {
    const std::string state = chooseState(random);
    const int vertices = random() % 4 ? 3 + upTo(random, 60) : 300 + upTo(random, 3000);
    const bool usual = random() % 2;
    const unsigned buffers = random() % (usual ? 5 : 3);  // 1 some, 2 all
    std::string text = "round " + std::to_string(round) + state + (usual ? " usual" : "");
    std::vector<std::pair<Kind, Array>> arrays;
    for (int kind = kinds - 1; kind >= 0; --kind) {  // the position last
      if (kind != position && (random() % 2 || (usual && kind != normal && kind != color && kind != coordinates)))
        continue;
      const bool inBuffer = buffers == 2 || (buffers == 1 && random() % 2);
      arrays.emplace_back(Kind(kind), makeArray(random, Kind(kind), vertices, usual, inBuffer));
      const Array& array = arrays.back().second;
      text += "\n  array " + std::to_string(kind) + ": type " + std::to_string(array.component.type - GL_BYTE) +
              " size " + std::to_string(array.size) + " stride " + std::to_string(array.stride) +
              (inBuffer ? " buffer" : "");
    }
    const Draw draw = makeDraw(random, vertices);
    text += "\n  mode " + std::to_string(draw.mode) + " indices " + std::to_string(draw.indexType) + " count " +
            std::to_string(draw.count);

    const auto resetCurrent = [] {
      glColor4f(0.5f, 1, 0.75f, 1);
      glNormal3f(0, 0.6f, 0.8f);
      glSecondaryColor3f(0, 0.25f, 0.25f);
      glFogCoordf(1);
      for (const GLenum unit : {GL_TEXTURE0, GL_TEXTURE1}) glMultiTexCoord2f(unit, 0.25f, 0.75f);
    };
    const Picture expected = pictureOf([&] {
      resetCurrent();
      glBegin(draw.mode);
      for (int i = 0; i < draw.count; ++i)
        for (const auto& [kind, array] : arrays) call(kind, array.values[static_cast<std::size_t>(draw.element(i))]);
      glEnd();
    });

    for (const auto& [kind, array] : arrays) point(kind, array);
    glBindBufferARB(GL_ARRAY_BUFFER, 0);
    GLuint elementBuffer = 0;
    const void* indices = draw.packed.data();
    if (draw.indexType && random() % 3 == 0) {
      // Filled as an array, it lies in memory of the chip.
      const GLenum target = random() % 2 ? GL_ELEMENT_ARRAY_BUFFER : GL_ARRAY_BUFFER;
      glGenBuffersARB(1, &elementBuffer);
      glBindBufferARB(target, elementBuffer);
      glBufferDataARB(target, static_cast<GLsizeiptr>(draw.packed.size()), draw.packed.data(), GL_STATIC_DRAW);
      glBindBufferARB(GL_ARRAY_BUFFER, 0);
      glBindBufferARB(GL_ELEMENT_ARRAY_BUFFER, elementBuffer);
      indices = nullptr;
      text += target == GL_ARRAY_BUFFER ? " in a buffer of the chip" : " in a buffer";
    }
    const unsigned road = random() % 4;
    text += " road " + std::to_string(road);
    const Picture drawn = pictureOf([&] {
      resetCurrent();
      if (road == 0 && !elementBuffer) {
        glBegin(draw.mode);
        for (int i = 0; i < draw.count; ++i) glArrayElement(draw.element(i));
        glEnd();
      } else if (draw.indexType) {
        if (road == 1)
          glMultiDrawElements(draw.mode, &draw.count, draw.indexType, &indices, 1);
        else if (road == 2)
          glDrawRangeElements(draw.mode, 0, static_cast<GLuint>(vertices), draw.count, draw.indexType, indices);
        else
          glDrawElements(draw.mode, draw.count, draw.indexType, indices);
      } else if (road == 1) {
        glMultiDrawArrays(draw.mode, &draw.first, &draw.count, 1);
      } else {
        glDrawArrays(draw.mode, draw.first, draw.count);
      }
    });
    ASSERT_LE(difference(expected, drawn), 2) << text;
    ASSERT_EQ(glGetError(), GLenum{GL_NO_ERROR}) << text;

    glBindBufferARB(GL_ELEMENT_ARRAY_BUFFER, 0);
    if (elementBuffer) glDeleteBuffersARB(1, &elementBuffer);
    for (const auto& [kind, array] : arrays)
      if (array.buffer) glDeleteBuffersARB(1, &array.buffer);
    for (const GLenum array :
         {GL_VERTEX_ARRAY, GL_NORMAL_ARRAY, GL_COLOR_ARRAY, GL_SECONDARY_COLOR_ARRAY, GL_FOG_COORDINATE_ARRAY})
      glDisableClientState(array);
    for (const GLenum unit : {GL_TEXTURE0, GL_TEXTURE1}) {
      glClientActiveTexture(unit);
      glDisableClientState(GL_TEXTURE_COORD_ARRAY);
    }
  }
}

}  // namespace
