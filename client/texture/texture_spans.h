// Textures of whole spans in software.
#pragma once

#include "client/context/texture/texture_procs.h"

// Does for a span's fragments what the unit's rho and fragment procedures do for each: the same colours, in a part of
// the time. `in` and `out` may be the same. False: the texture or its filters are of a kind that has to go the long
// way.
bool textureSpan(ContextRecord* ctx, int unit, RhoProc rho, const float (*in)[4], float (*out)[4], bool stippled);

// The smallest box around some rows of a triangle: its left side seen from their first fragment, and its size.
struct RowsBox {
  int left, width, rows;
};
// The same for several rows of one triangle, whose coordinates s, t, r and q stand in a list with room for three more.
void textureRows(ContextRecord* ctx, int unit, const RowsBox& box, const float (*coordinates)[4], int count,
                 const float (*in)[4], float (*out)[4]);
// Can that be done for the unit?
bool texturesRowsTogether(ContextRecord* ctx, int unit);
