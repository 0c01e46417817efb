// Steps for the rasteriser: smoothing, stipples, sizes, texture sampling, and rarely used state.
#include "client/on_machine/scenes/tables.h"

namespace scenes {
namespace {

// Wrap modes and filters.
Step sampling(Dice& dice, GLenum target) {
  const auto wrap = [&dice] { return dice.of({GL_REPEAT, GL_CLAMP_TO_EDGE, GL_CLAMP_TO_BORDER, GL_MIRRORED_REPEAT}); };
  return GL_STEP(glTexParameteri, target, GLenum{GL_TEXTURE_WRAP_S}, wrap()) +
         GL_STEP(glTexParameteri, target, GLenum{GL_TEXTURE_WRAP_T}, wrap()) +
         GL_STEP(glTexParameteri, target, GLenum{GL_TEXTURE_MAG_FILTER}, dice.of({GL_NEAREST, GL_LINEAR})) +
         GL_STEP(glTexParameterfv, target, GLenum{GL_TEXTURE_BORDER_COLOR}, dice.vector(0, 1));
}

constexpr Kind kinds[] = {
    {2, [](Dice& dice) { return flip(dice, GL_POINT_SMOOTH); }},
    // Either smooth or stippled lines: at joints a stipple continues to the nearest pixel only.
    {1, [](Dice& dice) { return GL_STEP(glDisable, GLenum{GL_LINE_STIPPLE}) + flip(dice, GL_LINE_SMOOTH); }},
    {2,
     [](Dice& dice) {
       return GL_STEP(glLineStipple, dice.from(1, 4), dice.of<GLushort>({0x00FF, 0x0F0F, 0xFFFF, 0x7FFE})) +
              GL_STEP(glDisable, GLenum{GL_LINE_SMOOTH}) + flip(dice, GL_LINE_STIPPLE);
     }},
    {2,
     [](Dice& dice) {
       std::array<GLubyte, 128> pattern;
       const auto row = static_cast<GLubyte>(dice.below(256));
       for (std::size_t i = 0; i < pattern.size(); ++i) pattern[i] = i / 16 % 2 ? row : 0xF0;
       return GL_STEP(glPolygonStipple, pattern) + flip(dice, GL_POLYGON_STIPPLE);
     }},
    {1,
     [](Dice& dice) {
       return GL_STEP(glLogicOp, dice.of<GLenum>({GL_COPY, GL_CLEAR, GL_SET, GL_NOOP, GL_COPY_INVERTED})) +
              flip(dice, GL_COLOR_LOGIC_OP, 4);
     }},
    {1,
     [](Dice& dice) {
       return GL_STEP(glBlendEquation,
                      dice.of<GLenum>({GL_FUNC_ADD, GL_FUNC_SUBTRACT, GL_FUNC_REVERSE_SUBTRACT, GL_MIN, GL_MAX}));
     }},
    {1,
     [](Dice& dice) {
       const GLenum name = dice.of<GLenum>({GL_POINT_SMOOTH_HINT, GL_LINE_SMOOTH_HINT, GL_PERSPECTIVE_CORRECTION_HINT});
       const GLenum hint = dice.of<GLenum>({GL_NICEST, GL_FASTEST, GL_DONT_CARE});
       // With GL_NICEST, the chip's points fade over two pixels.
       return GL_STEP(glHint, name, name == GL_POINT_SMOOTH_HINT && hint == GL_NICEST ? GLenum{GL_DONT_CARE} : hint);
     }},
    {1,
     [](Dice& dice) {
       return GL_STEP(glPointParameterfARB, GLenum{GL_POINT_SIZE_MIN}, dice.of({0.f, 1.f, 6.f})) +
              GL_STEP(glPointParameterfARB, GLenum{GL_POINT_SIZE_MAX}, dice.of({64.f, 9.f}));
     }},
    {2, [](Dice& dice) { return sampling(dice, GL_TEXTURE_2D); }},
    {1,
     [](Dice& dice) {
       return GL_STEP(glMatrixMode, GLenum{GL_TEXTURE}) + GL_STEP(glRotatef, dice.from(0.f, 90.f), 0.f, 0.f, 1.f) +
              GL_STEP(glScalef, dice.from(0.5f, 1.5f), 0.8f, 1.f) + GL_STEP(glMatrixMode, GLenum{GL_MODELVIEW});
     }},
};

}  // namespace

const std::span<const Kind> rasterSteps = kinds;

}  // namespace scenes
