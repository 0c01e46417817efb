// Software texturing of complete spans.
#pragma once

#include "client/context/texture/texture_procs.h"

// Textures all fragments of a span, with the same results as the unit's rho and fragment procedures, but faster. `in`
// and `out` may be the same. False: not supported for this texture or its filters; the caller must use the procedures.
bool textureSpan(ContextRecord* ctx, int unit, RhoProc rho, const float (*in)[4], float (*out)[4], bool stippled);

// Bounding box of some rows of a triangle. `left` is relative to the first fragment.
struct RowsBox {
  int left, width, rows;
};
// Same for several rows of a triangle. `coordinates`: s, t, r and q of each fragment, padded by three entries.
void textureRows(ContextRecord* ctx, int unit, const RowsBox& box, const float (*coordinates)[4], int count,
                 const float (*in)[4], float (*out)[4]);
// Does the unit support textureRows?
bool supportsTextureRows(ContextRecord* ctx, int unit);
