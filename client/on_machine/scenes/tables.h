// The tables of steps for random scenes, each in its own file.
#pragma once

#include <span>

#include "client/on_machine/scenes/steps.h"

namespace scenes {

extern const std::span<const Kind> vertexSteps, fragmentSteps, textureSteps, rasterSteps, programSteps, pixelSteps,
    arraySteps, imageSteps, sampleSteps, oldCallSteps, windowSteps, unitSteps, lastingSteps, callSteps;

void deleteLastingObjects();  // so that scenes start without them
void forgetPrograms();        // drops the programs of a destroyed context that had the same address

}  // namespace scenes
