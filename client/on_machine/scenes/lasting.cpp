// Steps with objects that persist between steps: textures, buffers and lists that are used, changed and replaced while
// the chip may still execute earlier draws or frames.
#include <cstring>

#include "client/on_machine/scenes/calls.h"
#include "client/on_machine/scenes/images.h"
#include "client/on_machine/scenes/tables.h"
#include "client/on_machine/scenes/vertices.h"
#include "client/on_machine/scenes/windows.h"

namespace scenes {
namespace {

// Names of textures, of buffers and of lists.
constexpr GLuint lasting[] = {60, 61, 62};
// Textures, buffers and lists have separate name spaces in GL, so the same three names serve all
// of them. With so few names, steps often meet an object that an earlier step made, changed or
// deleted.
GLuint lastingName(Dice& dice) { return lasting[dice.below(std::size(lasting))]; }

// The push comes before the bind, so glPopAttrib restores the earlier binding and its parameters,
// while parameters that `take` sets on a newly bound texture stay with it.
void withTexture(GLuint name, const std::function<void()>& take) {
  glPushAttrib(GL_TEXTURE_BIT | GL_ENABLE_BIT);
  glBindTexture(GL_TEXTURE_2D, name);
  take();
  glPopAttrib();
}

// Everything random is drawn here and captured by value, so running the step again repeats the
// same calls.
Step lastingImage(Dice& dice) {
  const GLuint name = lastingName(dice);
  const OtherImage image{
      GL_TEXTURE_2D,
      dice.of<GLenum>({GL_RGBA, GL_RGBA, GL_RGB, GL_LUMINANCE_ALPHA, GL_RGB5_A1, GL_COMPRESSED_RGBA_S3TC_DXT5_EXT}),
      dice.of({8, 16, 64}), dice.below(3)};
  const bool levels = dice.below(2), byPartner = dice.oneIn(4);
  std::ostringstream text;
  text << "lasting texture " << name << " of " << image.side << ", 0x" << std::hex << image.format
       << (levels ? ", with levels" : "") << (byPartner ? ", by another context" : "") << ";";
  const auto make = [=] {
    withTexture(name, [=] {
      // Must precede the image: GL builds the smaller levels when the base level is specified.
      glTexParameteri(GL_TEXTURE_2D, GL_GENERATE_MIPMAP, levels);
      image.make();
      // GL's default filter reads mipmaps. Without levels the texture would be incomplete and the
      // draw would act as if texturing were off.
      glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, levels ? GL_LINEAR_MIPMAP_LINEAR : GL_LINEAR);
    });
  };
  return {text.str(), [=] {
            // A list under construction belongs to the current context, so the image is then made
            // here, as it is without a partner.
            if (!byPartner || !partner || withinList()) return make();
            const GLXContext context = glXGetCurrentContext();
            // Earlier draws must be complete before another context replaces the image they read.
            // The second glFinish completes the replacement before this context goes on.
            glFinish();
            glXMakeCurrent(glXGetCurrentDisplay(), glXGetCurrentDrawable(), partner);
            make();
            glFinish();
            glXMakeCurrent(glXGetCurrentDisplay(), glXGetCurrentDrawable(), context);
          }};
}

Step partOfLastingImage(Dice& dice) {
  const GLuint name = lastingName(dice);
  const bool copied = dice.oneIn(3);
  // Offsets 0 and 4 keep a part of 4 by 4 inside the smallest image, 8 by 8, and on the block
  // borders that a DXT5 image demands.
  const int x = 4 * dice.below(2), y = 4 * dice.below(2), turn = dice.below(3);
  return {"lasting texture " + std::to_string(name) + (copied ? ", glCopyTexSubImage2D(" : ", glTexSubImage2D(") +
              std::to_string(x) + ", " + std::to_string(y) + ");",
          [=] {
            withTexture(name, [=] {
              // The source is the window at (20, 20), so the texels depend on what was drawn
              // before.
              if (copied) return glCopyTexSubImage2D(GL_TEXTURE_2D, 0, x, y, 20, 20, 4, 4);
              const auto texels = slopes(4, 4, 1, turn);
              // A local vector is enough, because GL reads the texels before the call returns,
              // also when it compiles a list.
              glTexSubImage2D(GL_TEXTURE_2D, 0, x, y, 4, 4, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
            });
          }};
}

Step withLastingImage(Dice& dice) {
  const GLuint name = lastingName(dice);
  const GLenum unit = GL_TEXTURE0 + GLenum(dice.below(2));
  // The final glPopAttrib also restores the active unit. Rectangle textures are disabled because
  // they take precedence over 2D ones on the same unit.
  Step step = GL_STEP(glPushAttrib, GLbitfield{GL_TEXTURE_BIT | GL_ENABLE_BIT}) + GL_STEP(glActiveTexture, unit) +
              GL_STEP(glBindTexture, GLenum{GL_TEXTURE_2D}, name) +
              GL_STEP(glDisable, GLenum{GL_TEXTURE_RECTANGLE_ARB}) + GL_STEP(glEnable, GLenum{GL_TEXTURE_2D});
  for (int draws = dice.from(1, 2); draws; --draws) {
    Shape shape = randomShape(dice, 127);
    // Without coordinates of their own, all vertices would sample the same point of the texture.
    shape.attributes |= TEXTURE;
    step = step + Step{"draw, mode " + std::to_string(shape.mode), [shape] { shape.draw(); }};
  }
  return step + GL_STEP(glPopAttrib);
}

// GL executes this at once even while a list is compiled. The name is free afterwards, and a later
// bind starts a new, empty texture.
Step deletedTexture(Dice& dice) {
  const GLuint name = lastingName(dice);
  return {"glDeleteTextures(" + std::to_string(name) + ");", [=] { glDeleteTextures(1, &name); }};
}

// Common size of all lasting buffers: fromLastingBuffer relies on it for its counts and indices.
constexpr int bufferVertices = 8;

Step lastingBuffer(Dice& dice) {
  enum Way { data, part, mapped, emptied };
  const GLuint name = lastingName(dice);
  const auto way = Way(dice.below(4));
  const GLenum usage = dice.of<GLenum>({GL_STATIC_DRAW, GL_STREAM_DRAW, GL_DYNAMIC_DRAW});
  // Changes of a part replace the tail of the buffer; the other two ways supply all vertices from
  // 0.
  const int first = way == part || way == mapped ? dice.below(4) : 0;
  std::vector<Vertex> vertices;
  for (int i = first; i < bufferVertices; ++i) vertices.push_back(randomVertex(dice));
  std::ostringstream text;
  text << "lasting buffer " << name << ", way " << way << ", 0x" << std::hex << usage << std::dec << ", from " << first
       << ":";
  for (const Vertex& vertex : vertices) print(text, vertex.place);
  return {text.str(), [=] {
            constexpr GLsizeiptr whole = bufferVertices * sizeof(Vertex);
            // With first = 3 there are 5 vertices, so the write starts at 8 - 5 = 3 vertices and
            // ends exactly at the end of the buffer.
            const auto bytes = GLsizeiptr(vertices.size() * sizeof(Vertex)), start = whole - bytes;
            glBindBuffer(GL_ARRAY_BUFFER, name);
            // Stays 0 for a buffer without storage; a part can then be neither written nor mapped.
            GLint held = 0;
            glGetBufferParameteriv(GL_ARRAY_BUFFER, GL_BUFFER_SIZE, &held);
            if (way == data) glBufferData(GL_ARRAY_BUFFER, whole, vertices.data(), usage);
            // Null gives fresh storage with undefined contents, so GL need not wait for draws that
            // still read the old one. The next call fills all of it.
            if (way == emptied) glBufferData(GL_ARRAY_BUFFER, whole, nullptr, usage);
            if (way == emptied || (way == part && held))
              glBufferSubData(GL_ARRAY_BUFFER, start, bytes, vertices.data());
            if (way == mapped && held)
              if (void* const memory = glMapBuffer(GL_ARRAY_BUFFER, GL_READ_WRITE)) {
                std::memcpy(static_cast<char*>(memory) + start, vertices.data(), std::size_t(bytes));
                // GL refuses to draw from a buffer that is still mapped.
                glUnmapBuffer(GL_ARRAY_BUFFER);
              }
            // While a buffer is bound, GL takes array pointers for offsets into it, which would
            // break steps that draw from client memory.
            glBindBuffer(GL_ARRAY_BUFFER, 0);
          }};
}

// Each draw is moved: the result of a depth test between equal depths would depend on rounding.
Step fromLastingBuffer(Dice& dice) {
  const GLuint name = lastingName(dice);
  const GLenum mode =
      dice.of<GLenum>({GL_TRIANGLES, GL_TRIANGLE_STRIP, GL_TRIANGLE_FAN, GL_LINES, GL_LINE_STRIP, GL_POINTS});
  const int attributes = dice.below(128), count = dice.from(3, bufferVertices);
  const bool indexed = dice.below(2);
  const auto moved = dice.vector<3>(-0.3f, 0.3f);
  std::ostringstream text;
  text << "draw " << count << (indexed ? " indexed" : "") << " vertices of lasting buffer " << name << ", mode " << mode
       << ", attributes " << attributes << ", at ";
  print(text, moved);
  return {text.str(), [=] {
            GLint held = 0;
            // Saves the pointers, the enabled arrays and the buffer binding, so the matching pop
            // also unbinds the buffer.
            glPushClientAttrib(GL_CLIENT_VERTEX_ARRAY_BIT);
            glBindBuffer(GL_ARRAY_BUFFER, name);
            glGetBufferParameteriv(GL_ARRAY_BUFFER, GL_BUFFER_SIZE, &held);
            if (held) {
              glPushMatrix();
              glTranslatef(moved[0], moved[1], moved[2]);
              setVertexArrays(0, attributes);
              // A permutation of 0 to 7, so no index leaves the buffer; a count of 3 draws
              // vertices 7, 2 and 5.
              constexpr GLushort indices[] = {7, 2, 5, 0, 3, 6, 1, 4};
              // Within a list, GL copies the vertices as it compiles the draw, so later changes of
              // the buffer do not reach the list.
              indexed ? glDrawElements(mode, count, GL_UNSIGNED_SHORT, indices) : glDrawArrays(mode, 0, count);
              glPopMatrix();
            }
            glPopClientAttrib();
            // Current values are undefined after a draw from enabled arrays.
            resetCurrentValues(attributes);
          }};
}

// As a template argument, the name needs no capture: each instance is a plain function that the
// step can carry along with its inner steps.
template <GLuint name>
Step lastingList(const std::vector<Step>& steps) {
  return {"lasting list " + std::to_string(name) + ":" + textOf(steps),
          [steps] {
            // GL does not allow one list to be defined inside another.
            if (withinList()) return;
            // An existing list of this name is replaced only at glEndList.
            glNewList(name, GL_COMPILE);
            runSteps(steps);
            glEndList();
          },
          steps, lastingList<name>};
}
// A list calls only lists with smaller names, so that none can call itself.
Step calledLastingList(Dice& dice) {
  const GLuint name = lastingName(dice);
  const auto moved = dice.vector<3>(-0.3f, 0.3f);
  return {"glCallList(" + std::to_string(name) + ");", [=] {
            GLint within;
            glGetIntegerv(GL_LIST_INDEX, &within);
            // GL_LIST_INDEX is 0 outside a definition. While 61 is compiled, a call of 60 is
            // stored, but 61 and 62 are skipped. Calling a list that does not exist does nothing.
            if (within && GLuint(within) <= name) return;
            glPushMatrix();
            glTranslatef(moved[0], moved[1], moved[2]);
            glCallList(name);
            glPopMatrix();
          }};
}

// The back buffer is undefined after a swap.
Step nextFrame(Dice&) {
  return {"glXSwapBuffers, glClear;", [] {
            // Within a list the swap would happen at once, while the clear would only be stored.
            if (withinList()) return;
            glXSwapBuffers(glXGetCurrentDisplay(), glXGetCurrentDrawable());
            clearWindow();
          }};
}

constexpr Kind kinds[] = {
    {2, lastingImage},
    {2, partOfLastingImage},
    {3, withLastingImage},
    {1, deletedTexture},
    {2, lastingBuffer},
    {3, fromLastingBuffer},
    {2,
     [](Dice& dice) {
       // The instances use the names in `lasting`, so calledLastingList can reach them and
       // deleteLastingObjects removes them.
       constexpr decltype(Step::hold) lists[] = {lastingList<lasting[0]>, lastingList<lasting[1]>,
                                                 lastingList<lasting[2]>};
       return lists[dice.below(std::size(lists))](someSteps(dice));
     }},
    {3, calledLastingList},
    {2, nextFrame},
};

}  // namespace

// Lists are deleted as a range from the first name, so the names in `lasting` must stay
// consecutive. GL ignores names that are not in use.
void deleteLastingObjects() {
  glDeleteTextures(std::size(lasting), lasting);
  glDeleteBuffers(std::size(lasting), lasting);
  glDeleteLists(lasting[0], std::size(lasting));
}

const std::span<const Kind> lastingSteps = kinds;

}  // namespace scenes
