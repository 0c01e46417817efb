// The tables of steps that random scenes are made of. Each is a file of its own.
#pragma once

#include <span>

#include "client/on_machine/scenes/steps.h"

namespace scenes {

extern const std::span<const Kind> vertexSteps, fragmentSteps, textureSteps, rasterSteps, programSteps, pixelSteps,
    arraySteps, imageSteps, sampleSteps, oldCallSteps, windowSteps, unitSteps, lastingSteps, callSteps;

void forgetLasting();   // no scene finds what an earlier one has left
void forgetPrograms();  // a new context can have the address of one that is gone, with its programs

}  // namespace scenes
