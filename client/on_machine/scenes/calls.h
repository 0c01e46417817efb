// Steps that contain others.
#pragma once

#include "client/on_machine/scenes/steps.h"

namespace scenes {

Step anyStep(Dice& dice);  // from all tables

std::vector<Step> someSteps(Dice& dice);
std::string textOf(const std::vector<Step>& steps);
void runSteps(const std::vector<Step>& steps);

}  // namespace scenes
