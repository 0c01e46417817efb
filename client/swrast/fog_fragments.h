// Fog in software.
#pragma once

#include "client/context/context.h"

// 0: fragments have no fog.
GLenum fogMode(ContextRecord* ctx);

extern "C" {
// What a fragment's fog is worked out from: the vertex's factor, or a distance when that is wanted or each fragment is
// fogged by itself.
float __glGetFogValue(ContextRecord* ctx, const SoftwareVertex* vertex, int distanceWanted);
int __glFogNeedsAbs(ContextRecord* ctx);
// Fogs the fragment of a point by its vertex. Where a clipped polygon has got new corners, their factors are
// interpolated ones.
void __glFogPoint(ContextRecord* ctx, const SoftwareVertex* vertex, FragmentRecord* fragment, float distance);
}
