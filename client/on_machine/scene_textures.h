// Steps that let several textures meet: combiners on two units, rectangles; and where fragments go.
#pragma once

#include "client/on_machine/scenes.h"

namespace scenes {

inline Step onUnit(Dice& dice, const Step& step) {
  return GL_STEP(glActiveTexture, GL_TEXTURE0 + static_cast<GLenum>(dice.below(2))) + step +
         GL_STEP(glActiveTexture, GLenum{GL_TEXTURE0});
}

inline Step environment(GLenum name, GLenum value) {
  return GL_STEP(glTexEnvi, GLenum{GL_TEXTURE_ENV}, name, static_cast<GLint>(value));
}

inline const Kind textureSteps[] = {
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
    // Their coordinates count texels.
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
};

}  // namespace scenes
