// Steps that combine textures: combiners on two units, rectangle textures, bump maps. Also polygon offset and draw
// buffers.
#include "client/on_machine/scenes/textures.h"

#include "client/on_machine/scenes/tables.h"
#include "client/on_machine/scenes/vertices.h"
#include "client/on_machine/scenes/windows.h"

namespace scenes {
namespace {

Step onUnit(Dice& dice, const Step& step) {
  return GL_STEP(glActiveTexture, GL_TEXTURE0 + static_cast<GLenum>(dice.below(2))) + step +
         GL_STEP(glActiveTexture, GLenum{GL_TEXTURE0});
}

void setBumps(const float* matrix) {
  static const auto set = reinterpret_cast<void (*)(GLenum, const GLfloat*)>(
      glXGetProcAddressARB(reinterpret_cast<const GLubyte*>("glTexBumpParameterfvZOX")));
  set(GL_BUMP_ROT_MATRIX_ZOX, matrix);
}

// An image or a bitmap: its fragments have the texture coordinates of the raster position.
Step pixels(Dice& dice) {
  const bool image = dice.below(2);
  const auto draw = [image](const std::uint32_t* data) {
    image ? glDrawPixels(8, 4, GL_RGBA, GL_UNSIGNED_BYTE, data)
          : glBitmap(32, 32, 0, 0, 0, 0, reinterpret_cast<const GLubyte*>(data));
  };
  std::array<std::uint32_t, 32> data;
  for (std::uint32_t& word : data) word = static_cast<std::uint32_t>(dice.below(256)) * 0x1030501 | 0xFF;
  return GL_STEP(glMultiTexCoord2fv, GLenum{GL_TEXTURE0}, dice.vector<2>(0, 1)) +
         GL_STEP(glMultiTexCoord2fv, GLenum{GL_TEXTURE1}, dice.vector<2>(0, 1)) +
         GL_STEP(glRasterPos3fv, dice.vector<3>(-0.9f, 0.3f)) + call(image ? "glDrawPixels" : "glBitmap", draw, data) +
         GL_STEP(glMultiTexCoord2fv, GLenum{GL_TEXTURE0}, std::array<float, 2>{}) +
         GL_STEP(glMultiTexCoord2fv, GLenum{GL_TEXTURE1}, std::array<float, 2>{});
}

constexpr Kind kinds[] = {
    {1, pixels},
    {1, [](Dice& dice) { return onUnit(dice, flip(dice, GL_TEXTURE_2D)); }},
    {1,
     [](Dice& dice) {
       Step step = environment(GL_TEXTURE_ENV_MODE, GL_COMBINE);
       for (const GLenum alpha : {0u, 1u}) {
         const GLenum operation =
             dice.of<GLenum>({GL_REPLACE, GL_MODULATE, GL_ADD, GL_ADD_SIGNED, GL_INTERPOLATE, GL_SUBTRACT});
         step = step + environment(GL_COMBINE_RGB + alpha, operation);
         for (GLenum argument = 0; argument < 3; ++argument)
           step = step +
                  environment(GL_SOURCE0_RGB + 8 * alpha + argument,
                              dice.of<GLenum>({GL_TEXTURE, GL_PREVIOUS, GL_PRIMARY_COLOR, GL_CONSTANT})) +
                  environment(GL_OPERAND0_RGB + 8 * alpha + argument,
                              alpha ? dice.of<GLenum>({GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA})
                                    : dice.of<GLenum>({GL_SRC_COLOR, GL_ONE_MINUS_SRC_COLOR, GL_SRC_ALPHA}));
       }
       return onUnit(
           dice, step + GL_STEP(glTexEnvfv, GLenum{GL_TEXTURE_ENV}, GLenum{GL_TEXTURE_ENV_COLOR}, dice.vector(0, 1)));
     }},
    // Rectangle textures, whose coordinates are in texels.
    {1,
     [](Dice& dice) {
       const auto across = [](GLenum name, GLenum generation, std::array<float, 4> plane) {
         return GL_STEP(glTexGeni, name, GLenum{GL_TEXTURE_GEN_MODE}, GLint{GL_OBJECT_LINEAR}) +
                GL_STEP(glTexGenfv, name, GLenum{GL_OBJECT_PLANE}, plane) + GL_STEP(glEnable, generation);
       };
       return onUnit(dice, flip(dice, GL_TEXTURE_RECTANGLE_ARB) + across(GL_S, GL_TEXTURE_GEN_S, {4, 0, 0, 4}) +
                               across(GL_T, GL_TEXTURE_GEN_T, {0, 3, 0, 3}));
     }},
    {1,
     [](Dice& dice) {
       return GL_STEP(glPolygonOffset, dice.from(-1.f, 1.f), dice.from(-4.f, 4.f)) +
              flip(dice, dice.of<GLenum>({GL_POLYGON_OFFSET_FILL, GL_POLYGON_OFFSET_LINE, GL_POLYGON_OFFSET_POINT}));
     }},
    {1,
     [](Dice& dice) {
       return GL_STEP(glDrawBuffer, dice.of<GLenum>({GL_BACK, GL_FRONT_AND_BACK}));
     }},
    // Bump mapping for a few draws: one unit displaces the coordinates of the other.
    {2,
     [](Dice& dice) {
       const GLenum mapping = GL_TEXTURE0 + static_cast<GLenum>(dice.below(2)),
                    moved = GL_TEXTURE1 + GL_TEXTURE0 - mapping;
       Step step = GL_STEP(glActiveTexture, moved) + GL_STEP(glDisable, GLenum{GL_TEXTURE_RECTANGLE_ARB}) +
                   GL_STEP(glEnable, GLenum{GL_TEXTURE_2D}) + GL_STEP(glActiveTexture, mapping) +
                   GL_STEP(glDisable, GLenum{GL_TEXTURE_RECTANGLE_ARB}) + GL_STEP(glEnable, GLenum{GL_TEXTURE_2D}) +
                   GL_STEP(glBindTexture, GLenum{GL_TEXTURE_2D}, bumps) + environment(GL_TEXTURE_ENV_MODE, GL_COMBINE) +
                   environment(GL_COMBINE_RGB, GL_BUMP_ENVMAP_ZOX) + environment(GL_BUMP_TARGET_ZOX, moved);
       for (int draws = dice.from(1, 3); draws; --draws)
         step = step + call("glTexBumpParameterfvZOX", setBumps, dice.vector(-1, 1)) +
                (dice.oneIn(4) ? pixels(dice) : drawing(dice));
       return step + GL_STEP(glBindTexture, GLenum{GL_TEXTURE_2D}, 0u) + environment(GL_TEXTURE_ENV_MODE, GL_MODULATE) +
              environment(GL_COMBINE_RGB, GL_MODULATE) + GL_STEP(glActiveTexture, GLenum{GL_TEXTURE0});
     }},
};

}  // namespace

Step environment(GLenum name, GLenum value) {
  return GL_STEP(glTexEnvi, GLenum{GL_TEXTURE_ENV}, name, static_cast<GLint>(value));
}

const std::span<const Kind> textureSteps = kinds;

}  // namespace scenes
