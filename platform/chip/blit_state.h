// The 2D engine's own state. Its registers lie in the aperture.
#pragma once

namespace chip {

struct BlitState {};

}  // namespace chip
