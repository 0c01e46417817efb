// Smaller levels that GL makes follow a change of a part of the base level in that part alone.
#pragma once

#include <algorithm>

#include "client/context/context.h"

// They may differ elsewhere, too: the next change of the base level makes all of them anew.
inline void forgetMadeLevels(TextureObject* texture) {
  std::fill(std::begin(texture->levelsMade), std::end(texture->levelsMade), false);
}

// Makes what follows from a changed part of the next larger level, and returns where it lies. Empty: such levels can
// only be made as wholes.
TexelBox remakeTexels(const TextureObject* texture, const TextureLevel& larger, const TextureLevel& level,
                      const TexelBox& changed);
