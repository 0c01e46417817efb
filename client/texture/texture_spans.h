// Textures of whole spans in software.
#pragma once

#include "client/context/texture/texture_procs.h"

// Does for a span's fragments what the unit's rho and fragment procedures do for each: the same colours, in a part of
// the time. `in` and `out` may be the same. False: the texture or its filters are of a kind that has to go the long
// way.
bool textureSpan(ContextRecord* ctx, int unit, RhoProc rho, const float (*in)[4], float (*out)[4], bool stippled);
