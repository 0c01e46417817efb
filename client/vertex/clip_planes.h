// Which of the application's clip planes cut what is drawn now.
#pragma once

#include <cstdint>

struct ContextRecord;
struct SoftwareVertex;

// A bit for each plane. Planes lie in eye space, of which an ARB program that places its vertices by itself says
// nothing: none cuts these. When the answer changes, `dirtyClipPlanes` must be set.
std::uint32_t clipPlanesInEffect(const ContextRecord* ctx);

// The eye coordinates that fixed functions would have made the vertex from. Programs say only where it lies in the end.
void findEyeForClipPlanes(ContextRecord* ctx, SoftwareVertex* vertex);
