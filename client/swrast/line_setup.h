// What aliased and smooth lines have in common.
#pragma once

#include "client/context/context.h"

// The span's values at `offset` from the first end, and their change from pixel to pixel, on a line of that length
// along its longer axis.
void setUpLineValues(ContextRecord* ctx, const SoftwareVertex* a, const SoftwareVertex* b, float length, float offset);

// The way from pixel to pixel: along the longer axis, and aside by `slope` pixels each.
void startWalk(LineRecord& line, int start, double minor, double slope, int along, int aside);

// Where a line or strip begins, its pattern does.
void startPattern(LineRecord& line);

extern "C" {
void __glInitLineData(ContextRecord* ctx, const SoftwareVertex* a, const SoftwareVertex* b);
void __glInitAntiAliasLineData(ContextRecord* ctx, const SoftwareVertex* a, const SoftwareVertex* b);
float __glBuildAntiAliasIndex(float index, float cover);
}
