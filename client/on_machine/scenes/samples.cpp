// Steps for multisampled windows. In others they have no effect.
#include "client/on_machine/scenes/tables.h"

namespace scenes {
namespace {

constexpr Kind kinds[] = {
    {2,
     [](Dice& dice) {
       return GL_STEP(glSampleCoverage, dice.from(0.f, 1.f), static_cast<GLboolean>(dice.below(2))) +
              flip(dice, GL_SAMPLE_COVERAGE);
     }},
    {1, [](Dice& dice) { return flip(dice, GL_MULTISAMPLE); }},
    {1,
     [](Dice& dice) {
       return flip(dice, dice.of<GLenum>({GL_SAMPLE_ALPHA_TO_COVERAGE, GL_SAMPLE_ALPHA_TO_ONE}));
     }},
};

}  // namespace

const std::span<const Kind> sampleSteps = kinds;

}  // namespace scenes
