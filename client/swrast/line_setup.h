// Setup that aliased and smooth lines share.
#pragma once

#include "client/context/context.h"

// Sets the span's start values, at `offset` from vertex a, and their steps per pixel. Both lengths are along the major
// axis.
void setUpLineValues(ContextRecord* ctx, const SoftwareVertex* a, const SoftwareVertex* b, float length, float offset);

// Sets the first pixel and the steps to the next ones: `along` on the major axis, and `slope` pixels on the minor axis.
void startWalk(LineRecord& line, int start, double minor, double slope, int along, int aside);

// Restarts the stipple pattern if a new line or strip begins.
void startPattern(LineRecord& line);

extern "C" {
void __glInitLineData(ContextRecord* ctx, const SoftwareVertex* a, const SoftwareVertex* b);
void __glInitAntiAliasLineData(ContextRecord* ctx, const SoftwareVertex* a, const SoftwareVertex* b);
float __glBuildAntiAliasIndex(float index, float cover);
}
