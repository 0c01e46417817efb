// Steps with calls of older programs: rectangles, vertices of every type, vertices with different attributes,
// interleaved arrays, glCallLists, parts of images, two-sided stencil.
#include <cstring>
#include <span>

#include "client/on_machine/scenes/images.h"
#include "client/on_machine/scenes/tables.h"
#include "client/on_machine/scenes/vertices.h"
#include "client/on_machine/scenes/windows.h"

namespace scenes {
namespace {

// glRect takes the current colour, so one is set first. A fixed colour follows, so that later
// steps do not inherit the random one.
Step rectangle(Dice& dice) {
  const float x = dice.from(-1.2f, 0.5f), y = dice.from(-1.2f, 0.5f), w = dice.from(0.1f, 1.5f),
              h = dice.from(0.1f, 1.5f);
  const Step color = GL_STEP(glColor4fv, dice.vector(0, 1));
  // The first corner is at most 0 and the second at least 1 in both directions, so the integer
  // rectangle is never empty.
  if (dice.oneIn(3))
    return color + GL_STEP(glRecti, dice.from(-2, 0), dice.from(-1, 0), dice.from(1, 2), dice.from(1, 2)) +
           GL_STEP(glColor4fv, std::array{1.f, 0.5f, 0.25f, 1.f});
  return color + GL_STEP(glRectf, x, y, x + w, y + h) + GL_STEP(glColor4fv, std::array{1.f, 0.5f, 0.25f, 1.f});
}

// Integer positions are divided by their fourth component.
Step typedVertices(Dice& dice) {
  // Only these three attributes are allowed, because the code below sends no others.
  const Shape shape = randomShape(dice, COLOR | NORMAL | TEXTURE);
  // The types of positions, colours and texture coordinates are chosen independently, once for the
  // whole primitive.
  const int place = dice.below(5), color = dice.below(6), texture = dice.below(4);
  const auto draw = [=] {
    // Scales to the integer that stands for one and cuts the fraction off: 0.5 with 255 gives 127.
    const auto whole = [](float value, float one) { return static_cast<int>(value * one); };
    glBegin(shape.mode);
    for (const Vertex& v : shape.vertices) {
      const auto& c = v.color;
      if (shape.attributes & COLOR) switch (color) {
          case 0:
            // GL divides unsigned colours by the largest value of their type, so 255 here and
            // 65535 below both mean 1.
            glColor3ub(GLubyte(whole(c[0], 255)), GLubyte(whole(c[1], 255)), GLubyte(whole(c[2], 255)));
            break;
          case 1:
            glColor4ub(GLubyte(whole(c[0], 255)), GLubyte(whole(c[1], 255)), GLubyte(whole(c[2], 255)),
                       GLubyte(whole(c[3], 255)));
            break;
          case 2:
            glColor3us(GLushort(whole(c[0], 65535)), GLushort(whole(c[1], 65535)), GLushort(whole(c[2], 65535)));
            break;
          case 3:
            glColor3d(c[0], c[1], c[2]);
            break;
          case 4:
            // Signed bytes reach 1 at 127, which also makes the constant alpha opaque.
            glColor4b(GLbyte(whole(c[0], 127)), GLbyte(whole(c[1], 127)), GLbyte(whole(c[2], 127)), 127);
            break;
          default:
            glColor3f(c[0], c[1], c[2]);
        }
      // The colour type also picks the normal's type, whether or not colours are sent: odd values
      // give shorts, even ones doubles.
      if (shape.attributes & NORMAL)
        color % 2 ? glNormal3s(GLshort(whole(v.normal[0], 32767)), GLshort(whole(v.normal[1], 32767)),
                               GLshort(whole(v.normal[2], 32767)))
                  : glNormal3d(v.normal[0], v.normal[1], v.normal[2]);
      const auto& t = v.texture[0];
      if (shape.attributes & TEXTURE) switch (texture) {
          case 0:
            // GL fills in 0 for the second coordinate, so all vertices sample along one line of
            // the texture.
            glTexCoord1f(t[0]);
            break;
          case 1:
            glTexCoord2d(t[0], t[1]);
            break;
          case 2:
            glTexCoord3f(t[0], t[1], t[2]);
            break;
          default:
            // Division by the fourth coordinate gives (t[0], t[1]) again.
            glTexCoord4f(2 * t[0], 2 * t[1], 0, 2);
        }
      const float x = v.place[0], y = v.place[1], z = v.place[2];
      switch (place) {
        case 0:
          // Positions fall on a grid of 1/16: 0.53 becomes 8, and 8 / 16 is 0.5. The shorts below
          // use a grid of 1/20.
          glVertex4i(whole(x, 16), whole(y, 16), whole(z, 16), 16);
          break;
        case 1:
          glVertex4s(GLshort(whole(x, 20)), GLshort(whole(y, 20)), GLshort(whole(z, 20)), 20);
          break;
        case 2:
          glVertex4f(2 * x, 2 * y, 2 * z, 2);
          break;
        case 3:
          glVertex3d(x, y, z);
          break;
        default:
          // A fourth component below one enlarges: x / 4 divided by 0.25 is x again.
          glVertex4d(x / 4, y / 4, z / 4, 0.25);
      }
    }
    glEnd();
    // Colour, normal and texture coordinates outlive glEnd and would leak into later steps.
    resetCurrentValues(shape.attributes);
  };
  std::ostringstream text;
  text << "vertices of types " << place << ", " << color << ", " << texture << ", mode " << shape.mode
       << ", attributes " << shape.attributes << ":";
  for (const Vertex& vertex : shape.vertices) print(text, vertex.place);
  return {text.str(), draw};
}

// Vertices of one primitive may set different attributes, and materials may change between them. Some of the vertices
// can come from a list.
Step looseVertices(Dice& dice) {
  struct Given {
    Vertex vertex;
    int attributes;
    GLenum side, material;
  };
  const GLenum mode =
      dice.of<GLenum>({GL_TRIANGLES, GL_TRIANGLES, GL_TRIANGLE_STRIP, GL_TRIANGLE_FAN, GL_LINE_STRIP, GL_POINTS});
  // `kinds` limits what the whole primitive may set, and each vertex takes a random subset: with
  // kinds = 5, a vertex has 0, 1, 4 or 5. Fewer than `count` vertices are listed, so at least one
  // is always sent directly.
  const int kinds = dice.below(128), count = dice.from(3, 12), listed = dice.below(2) ? 0 : dice.from(1, count - 1);
  std::ostringstream text;
  text << "loose vertices, mode " << mode << ", " << listed << " in a list:";
  std::vector<Given> all;
  for (int i = 0; i < count; ++i) {
    // Material 0 means no change before this vertex. It appears twice among the five choices to
    // make changes less frequent.
    all.push_back({randomVertex(dice), dice.below(128) & kinds, face(dice),
                   dice.of<GLenum>({0, 0, GL_DIFFUSE, GL_EMISSION, GL_AMBIENT_AND_DIFFUSE})});
    print(text, all.back().vertex.place);
    text << " " << all.back().attributes << " 0x" << std::hex << all.back().material << std::dec;
  }
  return {text.str(), [=] {
            // Sends the vertices from `first` up to, but not including, `end`; an empty range
            // sends nothing. What a vertex does not set keeps the value of the one before it, even
            // across the border between list and direct calls.
            const auto take = [&](int first, int end) {
              for (const Given& given : std::span(all).subspan(std::size_t(first), std::size_t(end - first))) {
                // Attributes and material must come before glVertex, which takes the values
                // current at that moment.
                give(given.vertex, given.attributes);
                if (given.material) glMaterialfv(given.side, given.material, given.vertex.color.data());
                glVertex3fv(given.vertex.place.data());
              }
            };
            // 0 means that the vertices are sent directly: when none are listed, when another list
            // is being compiled, or when GL has no name left.
            const GLuint list = listed && !withinList() ? glGenLists(1) : 0;
            // The list holds vertices without glBegin. It is compiled beforehand because glNewList
            // is not allowed between glBegin and glEnd, whereas glCallList is.
            if (list) glNewList(list, GL_COMPILE), take(0, listed), glEndList();
            // Saves the current attributes and the materials, both of which the vertices may
            // change.
            glPushAttrib(GL_CURRENT_BIT | GL_LIGHTING_BIT);
            glBegin(mode);
            list ? glCallList(list) : take(0, listed);
            take(listed, count);
            glEnd();
            glPopAttrib();
            // Deletion has to wait for glEnd too, as GL refuses it inside a primitive.
            if (list) glDeleteLists(list, 1);
          }};
}

Step interleaved(Dice& dice) {
  struct Layout {
    GLenum format;
    // The order of the fields is the order within a vertex, and the counts must match the GL
    // format: GL_T2F_C4UB_V3F takes 2 + 1 + 3 = 6 floats, since four colour bytes fill one.
    int texture, color, normal, place;  // numbers of components; -1: four bytes
  };
  const Layout layout = dice.of<Layout>({{GL_V3F, 0, 0, 0, 3},
                                         {GL_C4UB_V3F, 0, -1, 0, 3},
                                         {GL_C3F_V3F, 0, 3, 0, 3},
                                         {GL_N3F_V3F, 0, 0, 3, 3},
                                         {GL_C4F_N3F_V3F, 0, 4, 3, 3},
                                         {GL_T2F_V3F, 2, 0, 0, 3},
                                         {GL_T2F_C4UB_V3F, 2, -1, 0, 3},
                                         {GL_T2F_C4F_N3F_V3F, 2, 4, 3, 3},
                                         {GL_T4F_C4F_N3F_V4F, 4, 4, 3, 4}});
  const Shape shape = randomShape(dice, 0);
  std::vector<float> data;
  for (const Vertex& v : shape.vertices) {
    // A count of 0 appends nothing, so absent parts need no case of their own.
    data.insert(data.end(), v.texture[0].begin(), v.texture[0].begin() + layout.texture);
    if (layout.color < 0) {
      GLubyte bytes[4];
      for (std::size_t c = 0; c < 4; ++c) bytes[c] = GLubyte(v.color[c] * 255);
      float word;
      // Copies the bits unchanged; a conversion to float would destroy the four bytes.
      std::memcpy(&word, bytes, 4);
      data.push_back(word);
    } else {
      data.insert(data.end(), v.color.begin(), v.color.begin() + layout.color);
    }
    data.insert(data.end(), v.normal.begin(), v.normal.begin() + layout.normal);
    data.insert(data.end(), v.place.begin(), v.place.end());
    // The fourth component is 1, so the position is not scaled.
    if (layout.place == 4) data.push_back(1);
  }
  // Only modes numbered below GL_QUADS are split into two draws.
  const bool several = shape.mode < GL_QUADS && dice.below(2);
  std::ostringstream text;
  text << "glInterleavedArrays(0x" << std::hex << layout.format << std::dec << "), mode " << shape.mode
       << (several ? ", glMultiDrawArrays" : "") << ":";
  for (const Vertex& vertex : shape.vertices) print(text, vertex.place);
  return {text.str(), [=] {
            const auto count = GLsizei(shape.vertices.size());
            // The halves cover each vertex once: 7 vertices give 3 from 0 and 4 from 3.
            const GLint firsts[] = {0, count / 2};
            const GLsizei counts[] = {count / 2, count - count / 2};
            glPushClientAttrib(GL_CLIENT_VERTEX_ARRAY_BIT);
            // Stride 0 means tightly packed, as `data` is. The call also enables and disables
            // arrays, which the pop undoes. The step owns its copy of `data`, so the pointer stays
            // valid during the draw.
            glInterleavedArrays(layout.format, 0, data.data());
            several ? glMultiDrawArrays(shape.mode, firsts, counts, 2) : glDrawArrays(shape.mode, 0, count);
            glPopClientAttrib();
            // The layout decides which arrays were used, so all three values are reset.
            resetCurrentValues(COLOR | NORMAL | TEXTURE);
          }};
}

// Text, with a list for each character.
Step namedLists(Dice& dice) {
  std::array<GLubyte, 6> names;
  // Only 'a' to 'c', because just three lists are made.
  for (GLubyte& name : names) name = GLubyte('a' + dice.below(3));
  const std::array<GLubyte, 8> bits{0x3C, 0x42, GLubyte(dice.below(256)), 0x81, GLubyte(dice.below(256)), 0x81,
                                    0x42, 0x3C};
  const auto place = dice.vector<3>(-0.8f, 0.4f);
  return {"glCallLists of glBitmap;", [=] {
            // Lists cannot be defined while another one is compiled.
            if (withinList()) return;
            const GLuint first = glGenLists(3);
            // Restores the list base, which would otherwise shift the names in later glCallLists.
            glPushAttrib(GL_LIST_BIT);
            glPushClientAttrib(GL_CLIENT_PIXEL_STORE_BIT);
            // Each row is one byte. With the default alignment of 4, GL would skip three bytes
            // after every row and read beyond the array.
            glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
            for (GLuint i = 0; i < 3; ++i) {
              glNewList(first + i, GL_COMPILE);
              // The three characters differ in height, 8, 7 and 6 rows, and in origin. Each moves
              // the raster position 9 pixels to the right, which places the next one.
              glBitmap(8, GLsizei(8 - i), 0, float(i), 9, 0.f, bits.data());
              glEndList();
            }
            glRasterPos3fv(place.data());
            // GL adds the base to each character, so 'a' calls `first`. The unsigned difference
            // may wrap, and the addition wraps back: with first = 1, 'c' gives 1 - 97 + 99 = 3.
            glListBase(first - 'a');
            glCallLists(GLsizei(names.size()), GL_UNSIGNED_BYTE, names.data());
            glPopClientAttrib();
            glPopAttrib();
            glDeleteLists(first, 3);
          }};
}

// Part of a larger image replaces part of a texture, whose mipmaps GL may generate.
Step partOfTexture(Dice& dice) {
  const auto texels = slopes(32, 32, 1, dice.below(3));
  const bool levels = dice.below(2);
  // Offset plus size is at most 16, the side of the texture.
  const int x = dice.below(9), y = dice.below(9), w = dice.from(1, 16 - x), h = dice.from(1, 16 - y),
            skip = dice.below(17);
  const Step change = {"glTexSubImage2D(" + std::to_string(x) + ", " + std::to_string(y) + ", " + std::to_string(w) +
                           ", " + std::to_string(h) + ") of a larger image" + (levels ? ", with levels" : "") + ";",
                       [=] {
                         glPushClientAttrib(GL_CLIENT_PIXEL_STORE_BIT);
                         // Rows of the source are 32 texels apart; otherwise GL would assume the
                         // width of the part.
                         glPixelStorei(GL_UNPACK_ROW_LENGTH, 32);
                         glPixelStorei(GL_UNPACK_SKIP_PIXELS, skip);
                         // Up to 16 texels are read after each skip, so they end within 32. With
                         // skip = 16 these are columns from 16 and rows from 0.
                         glPixelStorei(GL_UNPACK_SKIP_ROWS, 16 - skip);
                         glTexSubImage2D(GL_TEXTURE_2D, 0, x, y, w, h, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
                         glPopClientAttrib();
                       }};
  const OtherImage image{GL_TEXTURE_2D, GL_RGBA, 16, dice.below(3)};
  // The texture is drawn before and after the change: the first draw must keep the old texels, the
  // second must show the new ones. Generation of mipmaps is switched on before the image, so that
  // both the image and the change update the levels.
  return GL_STEP(glPushAttrib, GLbitfield{GL_TEXTURE_BIT | GL_ENABLE_BIT}) +
         GL_STEP(glBindTexture, GLenum{GL_TEXTURE_2D}, GLuint{others + 20}) +
         GL_STEP(glTexParameteri, GLenum{GL_TEXTURE_2D}, GLenum{GL_GENERATE_MIPMAP}, GLint{levels}) +
         Step{"an image of 16;", [image] { image.make(); }} +
         GL_STEP(glTexParameteri, GLenum{GL_TEXTURE_2D}, GLenum{GL_TEXTURE_MIN_FILTER},
                 levels ? GLint{GL_LINEAR_MIPMAP_LINEAR} : GLint{GL_LINEAR}) +
         GL_STEP(glEnable, GLenum{GL_TEXTURE_2D}) + drawing(dice) + change + drawing(dice) + GL_STEP(glPopAttrib);
}

Step rasterPlace(Dice& dice) {
  // Some positions lie outside the view. GL then marks the raster position invalid and draws no
  // pixel of the image, not even those that would be inside.
  const float x = dice.from(-1.1f, 0.8f), y = dice.from(-1.1f, 0.8f);
  const Step image = {"glDrawPixels(5, 3, ...);", [] {
                        // 5 * 3 pixels of 4 bytes make 60. Only the first three pixels are listed;
                        // the others are zero. Rows of 20 bytes also satisfy the default alignment
                        // of 4.
                        constexpr std::array<GLubyte, 60> bytes = {200, 100, 50, 255, 10,  200,
                                                                   90,  255, 30, 30,  230, 255};
                        glDrawPixels(5, 3, GL_RGBA, GL_UNSIGNED_BYTE, bytes.data());
                      }};
  switch (dice.below(5)) {
    case 0:
      return GL_STEP(glRasterPos2f, x, y) + image;
    case 1:
      // Division by 2 gives x, y and a depth of 0.2.
      return GL_STEP(glRasterPos4f, 2 * x, 2 * y, 0.4f, 2.f) + image;
    case 2:
      return GL_STEP(glRasterPos3d, double{x}, double{y}, 0.3) + image;
    case 3:
      // Shorts in thousandths: 0.5 becomes 500, and 500 / 1000 is 0.5 again.
      return GL_STEP(glRasterPos4s, GLshort(x * 1000), GLshort(y * 1000), GLshort{100}, GLshort{1000}) + image;
    default:
      // Window coordinates bypass matrices and clipping, so this position is always valid.
      return GL_STEP(glWindowPos2i, dice.below(60), dice.below(60)) + image;
  }
}

// Two-sided stencil, as for shadow volumes.
Step stencilOfFaces(Dice& dice) {
  const auto function = [](const char* name) { return glXGetProcAddressARB(reinterpret_cast<const GLubyte*>(name)); };
  // Looked up once, at first use, and kept for all later steps.
  static const auto setFunctions =
      reinterpret_cast<void (*)(GLenum, GLenum, GLint, GLuint)>(function("glStencilFuncSeparateZOX"));
  static const auto setOperations =
      reinterpret_cast<void (*)(GLenum, GLenum, GLenum, GLenum)>(function("glStencilOpSeparateZOX"));
  const auto operation = [&dice] { return dice.of<GLenum>({GL_KEEP, GL_INCR_WRAP, GL_DECR_WRAP, GL_REPLACE}); };
  Step step = flip(dice, GL_STENCIL_TEST, 4) + call("glStencilFuncSeparateZOX", setFunctions,
                                                    dice.of<GLenum>({GL_ALWAYS, GL_EQUAL}),
                                                    dice.of<GLenum>({GL_ALWAYS, GL_LEQUAL}), dice.below(3), 255u);
  // Each face draws its own three operations, so front and back may count in opposite directions.
  for (const GLenum side : {GL_FRONT, GL_BACK})
    step = step + call("glStencilOpSeparateZOX", setOperations, side, operation(), operation(), operation());
  return step;
}

constexpr Kind kinds[] = {
    {1, rectangle},     {2, typedVertices}, {2, interleaved},    {1, namedLists},
    {1, partOfTexture}, {1, rasterPlace},   {1, stencilOfFaces}, {1, [](Dice&) { return GL_STEP(glFlush); }},
    {3, looseVertices},
};

}  // namespace

const std::span<const Kind> oldCallSteps = kinds;

}  // namespace scenes
