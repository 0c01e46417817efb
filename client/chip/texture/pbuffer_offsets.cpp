// Uses the buffer of a pbuffer as a texture: the texture's levels get the addresses of the buffer's.
#include <algorithm>

#include "client/chip/texture/level_memory.h"
#include "client/chip/texture_chip_state.h"
#include "client/context/chip/hook_routines.h"
#include "client/context/context.h"
#include "client/context/entry/draw_buf.h"
#include "client/context/texture/current_face.h"

extern "C" int __TavikInitPBufferMipMapOffsets(ContextRecord* ctx, TextureObject* texture, GLDrawable*,
                                               DrawBuf* buffer) {
  const bool cube = texture->faceCount > 1;
  const int face = cube ? currentFace(texture) - 1 : 0;
  const TextureLevel& first = texture->levels[0];
  const int count = std::min(texture->levelCount, ctx->limits.textureLevels);
  for (int i = 0; i < count; i++) {
    const MipMapLayoutRequest request{first.width, first.height, buffer->bytesPerPixel, i,
                                      cube,        face,         buffer->baseTileFlags};
    MipMapLayout layout;
    __TavikCalcMipMapParams(&request, &layout);
    TextureLevel& level = texture->levels[i];
    level.chipAddress = buffer->chipBase + layout.offset;
    level.cpuAddress = buffer->cpuBase ? buffer->cpuBase + layout.offset : nullptr;
    texture->chip->levelOffset[i] = (level.chipAddress & ~LEVEL_FLAG_BITS) | levelTiling(layout.tileFlags);
  }
  texture->chip->offset = texture->chip->levelOffset[0];
  return 1;
}
