// Pbuffers that are textures as well are drawn level by level and face by face.
#include <algorithm>
#include <bit>

#include "client/context/context.h"
#include "client/context/current_context.h"
#include "client/context/entry/locks.h"
#include "client/context/entry/pbuffer.h"
#include "client/entry/drawable_buffers.h"

namespace {

class ScreenLock {
 public:
  explicit ScreenLock(ScreenPrivate* screen) : screen_(screen) { tnxX11DRMLockScreen(screen_, nullptr); }
  ~ScreenLock() { tnxX11DRMUnlockScreen(screen_); }
  ScreenLock(const ScreenLock&) = delete;
  ScreenLock& operator=(const ScreenLock&) = delete;

 private:
  ScreenPrivate* screen_;
};

struct LevelPlace {
  std::uint32_t offset, pitch;
  std::int32_t height;
};

void showLevel(DrawBuf* buffer, const MipMapLayout& layout, const LevelPlace& place) {
  buffer->levelOffset = place.offset;
  buffer->width = layout.width;
  buffer->height = layout.height;
  buffer->samplePitch = buffer->pitchPixels = place.pitch;
  buffer->alignedHeight = place.height;
  buffer->pitch = place.pitch * buffer->bitsPerPixel / 8;
}

void showLevel(DrawablePrivate& drawable, const MipMapLayout& layout, int faceIndex) {
  GLDrawable& gl = drawable.gl;
  setFace(drawable, faceIndex);
  const GLModes& modes = drawable.modes;
  const bool cube = gl.cubeMap;
  const LevelPlace color{cube ? layout.colorFaceOffsets[faceIndex] : layout.colorOffset, layout.colorPitch,
                         layout.colorHeight};
  const LevelPlace depth{cube ? layout.depthFaceOffsets[faceIndex] : layout.depthOffset, layout.depthPitch,
                         layout.depthHeight};
  // Its pixels may be smaller than the colours', and their macro tiles wider.
  constexpr int depthTileWidth = 32, depthTileHeight = 16;
  const bool fills = layout.width % depthTileWidth == 0 && layout.height % depthTileHeight == 0;
  const auto showDepth = [&](DrawBuf* buffer) {
    showLevel(buffer, layout, depth);
    buffer->tileFlags = layout.tileFlags & ~(fills ? 0u : std::uint32_t{TILE_MACRO});
  };
  const auto showColor = [&](DrawBuf* buffer) {
    showLevel(buffer, layout, color);
    buffer->tileFlags = layout.tileFlags;
  };
  showColor(gl.front);
  if (modes.doubleBuffer) showColor(gl.back);
  if (modes.accumBits()) showColor(gl.accum);
  for (int i = 0; i < std::min(modes.auxBuffers, maxAuxBuffers); i++) showColor(&gl.aux[i]);
  if (modes.depthSize) showDepth(gl.depth);
  if (modes.stencilSize && !gl.stencil->partner) showDepth(gl.stencil);
}

bool hasLevel(const Pbuffer& pbuffer, int level) {
  if (pbuffer.textureTarget == PBUFFER_NO_TEXTURE) return false;
  const int last =
      pbuffer.mipmap ? std::bit_width(static_cast<unsigned>(std::max(pbuffer.width, pbuffer.height))) - 1 : 0;
  return level >= 0 && level <= last;
}

// The contexts take the buffers in with their next hardware lock. What the calling one has written was for the old
// ones.
template <class Change>
void changeTarget(DrawablePrivate& drawable, Change change) {
  ContextRecord* ctx = currentContext();
  for (DRIContextNode* node = drawable.contexts; node; node = node->nextOfDrawable)
    if (node->context == ctx) __glZOXSubmitBM(ctx);
  const ScreenLock lock(drawable.screen);
  change();
  for (DRIContextNode* node = drawable.contexts; node; node = node->nextOfDrawable) {
    node->drawableChanged = true;
    if (node->context == ctx) {
      __glMakeCurrentBuffers(ctx);
      markGroup(ctx, DIRTY_BUFFERS);
    }
  }
}

}  // namespace

extern "C" {

// Under the hardware lock, like every change of a drawable's size.
int tnxX11PBufferSetMipMapLevel(DrawablePrivate* drawable, int level) {
  Pbuffer& pbuffer = *drawable->pbuffer;
  GLDrawable& gl = drawable->gl;
  if (!hasLevel(pbuffer, level) || !gl.chip.hooks.calcMipMapParams) return 0;
  const int face = gl.face;
  const MipMapLayoutRequest request{pbuffer.width, pbuffer.height, gl.front->bytesPerPixel,
                                    level,         gl.cubeMap,     gl.front->tileFlags};
  MipMapLayout layout;
  gl.chip.hooks.calcMipMapParams(&request, &layout);
  pbuffer.level = level;
  gl.width = drawable->width = layout.width;
  gl.height = drawable->height = layout.height;
  gl.x = layout.x;
  gl.y = layout.y;
  for (int i = gl.cubeMap ? cubeFaceCount - 1 : 0; i >= 0; i--) showLevel(*drawable, layout, i);
  setFace(*drawable, face);
  return 1;
}

// A pbuffer that no context has drawn to yet has no drawable, which begins with what was chosen here.
void tnxX11PBufferDrawableAttrib(Pbuffer* pbuffer, const int* list) {
  DrawablePrivate* drawable = pbuffer->drawable;
  for (; *list; list += 2) {
    const int value = list[1];
    if (*list == PBUFFER_MIPMAP_LEVEL) {
      if (!hasLevel(*pbuffer, value)) return;
      pbuffer->level = value;
      if (drawable) changeTarget(*drawable, [&] { tnxX11PBufferSetMipMapLevel(drawable, value); });
    }
    if (*list != PBUFFER_CUBE_FACE) continue;
    const int face = value - PBUFFER_FACE_POSITIVE_X;
    if (face < 0 || face >= cubeFaceCount) return;
    pbuffer->face = value;
    if (drawable && drawable->gl.cubeMap) changeTarget(*drawable, [&] { setFace(*drawable, face); });
  }
}

}  // extern "C"
