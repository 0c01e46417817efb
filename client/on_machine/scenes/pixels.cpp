// Steps that transfer pixels: images and copies with pixel transfer, clears, accumulation, draw and read buffers.
#include <cmath>
#include <cstring>

#include "client/on_machine/scenes/tables.h"
#include "client/on_machine/scenes/vertices.h"

namespace scenes {
namespace {

// An image in a program's memory: random bytes, or floats from 0 to 1.
struct Image {
  GLenum format, type;
  int width, height;
  std::vector<GLubyte> bytes;
};

Image randomImage(Dice& dice, GLenum format) {
  struct Type {
    GLenum type;
    std::size_t bytes;
  };
  const bool four = format == GL_RGBA || format == GL_BGRA;
  const auto [type, bytes] =
      dice.of<Type>({{GL_UNSIGNED_BYTE, 4},
                     {GL_UNSIGNED_BYTE, 4},
                     {GL_BYTE, 4},
                     {GL_UNSIGNED_SHORT, 8},
                     {GL_SHORT, 8},
                     {GL_UNSIGNED_INT, 16},
                     {GL_FLOAT, 16},
                     {four ? GLenum{GL_UNSIGNED_INT_8_8_8_8} : GLenum{GL_UNSIGNED_BYTE}, 4},
                     {four ? GLenum{GL_UNSIGNED_SHORT_4_4_4_4_REV} : GLenum{GL_UNSIGNED_BYTE}, 4},
                     {format == GL_RGB ? GLenum{GL_UNSIGNED_SHORT_5_6_5} : GLenum{GL_FLOAT}, 16}});
  Image image{.format = format, .type = type, .width = dice.from(1, 16), .height = dice.from(1, 12), .bytes = {}};
  image.bytes.resize(static_cast<std::size_t>(image.width * image.height) * bytes + 16);
  for (std::size_t i = 0; i < image.bytes.size(); i += 4) {
    const float part = dice.from(0.f, 1.f);
    const auto word = static_cast<std::uint32_t>(dice.below(1 << 24)) * 0x101;
    type == GL_FLOAT ? std::memcpy(&image.bytes[i], &part, 4) : std::memcpy(&image.bytes[i], &word, 4);
  }
  return image;
}

// Sets the raster position off the borders between pixels, where rounding would matter. glWindowPos sets no varyings
// that a GLSL program could read.
Step corner(Dice& dice) {
  return GL_STEP(glUseProgramObjectARB, GLhandleARB{0}) + GL_STEP(glWindowPos3fARB, float(dice.from(-4, 56)) + 0.3f,
                                                                  float(dice.from(-4, 56)) + 0.3f, dice.from(0.f, 1.f));
}

Step zoom(Dice& dice) {
  return GL_STEP(glPixelZoom, dice.of({1.f, 1.f, 2.f, -1.f, 1.5f, 0.5f}), dice.of({1.f, 1.f, 2.f, -1.f, 2.25f, 0.5f}));
}

Step drawnImage(Dice& dice) {
  const Image image = randomImage(
      dice, dice.of<GLenum>({GL_RGBA, GL_RGBA, GL_BGRA, GL_RGB, GL_BGR, GL_LUMINANCE, GL_LUMINANCE_ALPHA, GL_RED,
                             GL_ALPHA, GL_ABGR_EXT, GL_DEPTH_COMPONENT, GL_STENCIL_INDEX, GL_COLOR_INDEX}));
  std::ostringstream text;
  text << "glDrawPixels(" << image.width << ", " << image.height << ", 0x" << std::hex << image.format << ", 0x"
       << image.type << ", ...);";
  return corner(dice) + Step{text.str(), [image] {
                               glDrawPixels(image.width, image.height, image.format, image.type, image.bytes.data());
                             }};
}

Step copiedPixels(Dice& dice) {
  const int x = dice.from(0, 40), y = dice.from(0, 40);
  return corner(dice) + GL_STEP(glCopyPixels, x, y, dice.from(1, 63 - x), dice.from(1, 63 - y),
                                dice.of<GLenum>({GL_COLOR, GL_COLOR, GL_DEPTH, GL_STENCIL}));
}

Step clearing(Dice& dice) {
  return GL_STEP(glClearColor, dice.from(0.f, 1.f), dice.from(0.f, 1.f), 0.3f, dice.from(0.f, 1.f)) +
         GL_STEP(glClearDepth, double{dice.from(0.5f, 1.f)}) + GL_STEP(glClearStencil, dice.below(4)) +
         GL_STEP(glStencilMask, dice.of({~0u, ~0u, 5u})) +
         GL_STEP(glClear, dice.of<GLbitfield>({GL_COLOR_BUFFER_BIT, GL_DEPTH_BUFFER_BIT, GL_STENCIL_BUFFER_BIT,
                                               GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT,
                                               GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT}));
}

// 256 entries, so that small differences are not amplified.
Step setMaps(float exponent) {
  return {"glPixelMapfv of powers of " + std::to_string(exponent) + ";", [exponent] {
            std::array<float, 256> values;
            for (std::size_t i = 0; i < values.size(); ++i) values[i] = std::pow(float(i) / 255, exponent);
            for (GLenum map = GL_PIXEL_MAP_I_TO_R; map <= GL_PIXEL_MAP_A_TO_A; ++map) {
              glPixelMapfv(map, 256, values.data());
              std::ranges::reverse(values);
            }
          }};
}

constexpr GLuint taken = 6;  // texture that is copied from the window

Step pixelsIntoTexture(Dice& dice) {
  const int side = dice.of({16, 32, 64});
  const GLenum format =
      dice.of<GLenum>({GL_RGBA, GL_RGB, GL_LUMINANCE, GL_LUMINANCE_ALPHA, GL_ALPHA, GL_INTENSITY, GL_RGB5});
  const GLenum target{GL_TEXTURE_2D};
  Step step =
      GL_STEP(glBindTexture, target, taken) +
      GL_STEP(glTexParameteri, target, GLenum{GL_TEXTURE_MIN_FILTER}, GL_LINEAR) +
      GL_STEP(glCopyTexImage2D, target, 0, format, dice.from(0, 64 - side), dice.from(0, 64 - side), side, side, 0) +
      GL_STEP(glEnable, target) + drawing(dice);
  for (int more = dice.below(3); more; --more) {
    const int part = dice.from(1, side / 2);
    step = step +
           GL_STEP(glCopyTexSubImage2D, target, 0, dice.from(0, side - part), dice.from(0, side - part),
                   dice.from(0, 64 - part), dice.from(0, 64 - part), part, part) +
           drawing(dice);
  }
  return step + GL_STEP(glBindTexture, target, 0u) + GL_STEP(glDisable, target);
}

constexpr Kind kinds[] = {
    {2, drawnImage},
    {2, copiedPixels},
    {2, clearing},
    {2, pixelsIntoTexture},
    {1, zoom},
    // Pixel transfer
    {2,
     [](Dice& dice) {
       const GLenum name =
           dice.of<GLenum>({GL_RED_SCALE, GL_GREEN_SCALE, GL_BLUE_SCALE, GL_ALPHA_SCALE, GL_DEPTH_SCALE});
       const GLenum bias = dice.of<GLenum>({GL_RED_BIAS, GL_GREEN_BIAS, GL_BLUE_BIAS, GL_ALPHA_BIAS, GL_DEPTH_BIAS});
       return GL_STEP(glPixelTransferf, name, dice.from(0.3f, 1.5f)) +
              GL_STEP(glPixelTransferf, bias, dice.from(-0.3f, 0.3f));
     }},
    {1,
     [](Dice& dice) {
       return setMaps(dice.from(0.5f, 2.f)) + GL_STEP(glPixelTransferi, GLenum{GL_MAP_COLOR}, dice.below(2));
     }},
    {1,
     [](Dice& dice) {
       return GL_STEP(glPixelTransferi, GLenum{GL_INDEX_SHIFT}, dice.from(-2, 1)) +
              GL_STEP(glPixelTransferi, GLenum{GL_INDEX_OFFSET}, dice.below(3));
     }},
    {1,
     [](Dice& dice) {
       std::array<float, 16> matrix{};
       for (std::size_t i = 0; i < 16; ++i) matrix[i] = i % 5 ? dice.from(0.f, 0.3f) : 0.7f;
       return GL_STEP(glMatrixMode, GLenum{GL_COLOR}) +
              (dice.below(2) ? GL_STEP(glLoadMatrixf, matrix) : GL_STEP(glLoadIdentity)) +
              GL_STEP(glMatrixMode, GLenum{GL_MODELVIEW}) +
              GL_STEP(glPixelTransferf, GLenum{GL_POST_COLOR_MATRIX_GREEN_BIAS}, dice.of({0.f, 0.2f}));
     }},
    // Other buffers
    {1,
     [](Dice& dice) {
       // A sum beyond 1 would be undefined.
       Step step = GL_STEP(glAccum, GLenum{GL_LOAD}, dice.from(0.3f, 0.6f));
       for (int more = dice.below(3); more; --more)
         step = step + drawing(dice) +
                GL_STEP(glAccum, dice.of<GLenum>({GL_ACCUM, GL_ACCUM, GL_ADD, GL_MULT}), dice.from(0.05f, 0.2f));
       return step + GL_STEP(glAccum, GLenum{GL_RETURN}, dice.from(0.7f, 1.5f));
     }},
    {1,
     [](Dice& dice) {
       return GL_STEP(glDrawBuffer, GLenum{GL_FRONT}) + GL_STEP(glClear, GLbitfield{GL_COLOR_BUFFER_BIT}) +
              drawing(dice) + GL_STEP(glDrawBuffer, GLenum{GL_BACK}) + drawing(dice) +
              GL_STEP(glReadBuffer, GLenum{GL_FRONT}) + copiedPixels(dice) + GL_STEP(glReadBuffer, GLenum{GL_BACK});
     }},
};

}  // namespace

const std::span<const Kind> pixelSteps = kinds;

}  // namespace scenes
