// Fog in software.
#pragma once

#include "client/context/context.h"

// 0: fragments have no fog.
GLenum fogMode(ContextRecord* ctx);

extern "C" {
// The value from which a fragment's fog is computed: the vertex's fog factor; its distance if `distanceWanted` is set
// or fog is computed per fragment.
float __glGetFogValue(ContextRecord* ctx, const SoftwareVertex* vertex, int distanceWanted);
int __glFogNeedsAbs(ContextRecord* ctx);
// Applies fog to a fragment of a point. The vertex's own fog factor is used if it has one: in corners that clipping has
// added it is interpolated.
void __glFogPoint(ContextRecord* ctx, const SoftwareVertex* vertex, FragmentRecord* fragment, float distance);
}
