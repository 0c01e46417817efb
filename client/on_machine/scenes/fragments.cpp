// Steps that change fragment processing: textures, fog, tests, blending.
#include "client/on_machine/scenes/tables.h"

namespace scenes {
namespace {

GLenum comparison(Dice& dice) { return GL_NEVER + static_cast<GLenum>(dice.from(1, 7)); }

constexpr Kind kinds[] = {
    {3, [](Dice& dice) { return flip(dice, GL_TEXTURE_2D); }},
    {1,
     [](Dice& dice) {
       const int mode = dice.of({GL_MODULATE, GL_DECAL, GL_BLEND, GL_REPLACE, GL_ADD});
       return GL_STEP(glTexEnvi, GLenum{GL_TEXTURE_ENV}, GLenum{GL_TEXTURE_ENV_MODE}, mode);
     }},
    {2, [](Dice& dice) { return flip(dice, GL_FOG); }},
    {1,
     [](Dice& dice) {
       const int mode = dice.of({GL_LINEAR, GL_EXP, GL_EXP2});
       const int source = dice.of({GL_FRAGMENT_DEPTH, GL_FOG_COORD});
       return GL_STEP(glFogi, GLenum{GL_FOG_MODE}, mode) +
              GL_STEP(glFogf, GLenum{GL_FOG_DENSITY}, dice.from(0.f, 1.f)) +
              GL_STEP(glFogf, GLenum{GL_FOG_START}, dice.from(0.f, 1.f)) +
              GL_STEP(glFogf, GLenum{GL_FOG_END}, dice.from(1.2f, 4.f)) +
              GL_STEP(glFogi, GLenum{GL_FOG_COORD_SRC}, source) +
              GL_STEP(glFogfv, GLenum{GL_FOG_COLOR}, dice.vector(0, 1));
     }},
    {2, [](Dice& dice) { return flip(dice, GL_DEPTH_TEST, 4) + GL_STEP(glDepthFunc, comparison(dice)); }},
    {1, [](Dice& dice) { return GL_STEP(glDepthMask, static_cast<GLboolean>(dice.below(2))); }},
    {1, [](Dice& dice) { return GL_STEP(glDepthRange, double{dice.from(0.f, 1.f)}, double{dice.from(0.f, 1.f)}); }},
    {2,
     [](Dice& dice) {
       // No factor may amplify small differences.
       const auto factor = [&dice](GLenum other) {
         return dice.of<GLenum>({GL_ZERO, GL_ONE, GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_CONSTANT_COLOR,
                                 GL_ONE_MINUS_CONSTANT_ALPHA, other});
       };
       const GLenum source = factor(GL_DST_ALPHA), destination = factor(GL_SRC_COLOR);
       return flip(dice, GL_BLEND) +
              GL_STEP(glBlendFuncSeparateEXT, source, destination, factor(GL_ONE), factor(GL_ONE)) +
              GL_STEP(glBlendColor, dice.from(0.f, 1.f), 0.3f, 0.8f, 0.7f);
     }},
    {1,
     [](Dice& dice) {
       return GL_STEP(glAlphaFunc, comparison(dice), dice.from(0.f, 1.f)) + flip(dice, GL_ALPHA_TEST);
     }},
    {1,
     [](Dice& dice) {
       const auto operation = [&dice] {
         return dice.of<GLenum>({GL_KEEP, GL_ZERO, GL_REPLACE, GL_INCR, GL_DECR, GL_INVERT, GL_INCR_WRAP});
       };
       return flip(dice, GL_STENCIL_TEST) + GL_STEP(glStencilFunc, comparison(dice), dice.below(4), 255u) +
              GL_STEP(glStencilOp, operation(), operation(), operation());
     }},
    {1,
     [](Dice& dice) {
       return flip(dice, GL_CULL_FACE) + GL_STEP(glFrontFace, dice.of<GLenum>({GL_CW, GL_CCW}));
     }},
    {1,
     [](Dice& dice) {
       return GL_STEP(glScissor, dice.below(30), dice.below(30), dice.from(10, 50), dice.from(10, 50)) +
              flip(dice, GL_SCISSOR_TEST);
     }},
    {1,
     [](Dice& dice) {
       return GL_STEP(glViewport, dice.from(-10, 20), dice.from(-10, 20), dice.from(20, 80), dice.from(20, 80));
     }},
    {1,
     [](Dice& dice) {
       const auto on = [&dice] { return static_cast<GLboolean>(dice.below(3) != 0); };
       return GL_STEP(glColorMask, on(), on(), on(), on());
     }},
};

}  // namespace

const std::span<const Kind> fragmentSteps = kinds;

}  // namespace scenes
