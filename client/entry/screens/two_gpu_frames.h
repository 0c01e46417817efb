// The window system's side of rendering with two GPUs (TwoGpuState in client/context/chip/chip_drawable.h).
#pragma once

#include "client/core/forward.h"

void chooseGpus(GLDrawable* drawable, int setting);
void startNextFrame(GLDrawable* drawable);  // after a swap
void freeGpuMarkers(GLDrawable* drawable);
