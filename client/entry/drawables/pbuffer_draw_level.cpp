// Selects the mipmap level and cube face that is drawn to, for pbuffers that are also textures.
#include <algorithm>
#include <bit>

#include "client/context/context.h"
#include "client/context/current_context.h"
#include "client/context/entry/locks.h"
#include "client/context/entry/pbuffer.h"
#include "client/entry/drawables/drawable_buffers.h"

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

// Makes the buffer refer to the selected level and face.
void showLevel(const Pbuffer& pbuffer, GLDrawable& gl, DrawBuf* buffer) {
  const MipMapLayoutRequest request{pbuffer.width,        pbuffer.height, buffer->bytesPerPixel,
                                    pbuffer.level,        gl.cubeMap,     pbuffer.face - PBUFFER_FACE_POSITIVE_X,
                                    buffer->baseTileFlags};
  MipMapLayout layout;
  gl.chip.hooks.calcMipMapParams(&request, &layout);
  buffer->chipAddress = buffer->chipBase + layout.offset;
  buffer->cpuAddress = buffer->cpuBase ? buffer->cpuBase + layout.offset : nullptr;
  buffer->tileFlags = layout.tileFlags;
  buffer->width = gl.width;
  buffer->height = gl.height;
  buffer->samplePitch = buffer->pitchPixels = static_cast<std::uint32_t>(layout.width);
  buffer->pitch = buffer->pitchPixels * buffer->bytesPerPixel;
  buffer->alignedHeight = layout.height;
}

bool hasLevel(const Pbuffer& pbuffer, int level) {
  if (pbuffer.textureTarget == PBUFFER_NO_TEXTURE) return false;
  const int last =
      pbuffer.mipmap ? std::bit_width(static_cast<unsigned>(std::max(pbuffer.width, pbuffer.height))) - 1 : 0;
  return level >= 0 && level <= last;
}

// Submits the calling context's packets first, which draw to the old level. Other contexts switch to the new one when
// they next take the hardware lock.
void changeTarget(DrawablePrivate& drawable) {
  DRIContextNode* const current = currentContext()->imports.node;
  const bool draws = current && current->draw == &drawable;
  if (draws) __glZOXSubmitBM(current->context);
  const ScreenLock lock(drawable.screen);
  tnxX11PBufferSetMipMapLevel(&drawable, drawable.pbuffer->level);
  for (DRIContextNode* node = drawable.contexts; node; node = node->nextOfDrawable) node->drawableChanged = true;
  if (draws) tnxX11TakeInDrawableChange(current);
}

}  // namespace

extern "C" {

// Called under the hardware lock, like every change of a drawable's size. The accumulation buffer has no levels: it has
// the size of the first one, and its contents are lost when the level changes.
int tnxX11PBufferSetMipMapLevel(DrawablePrivate* drawable, int level) {
  Pbuffer& pbuffer = *drawable->pbuffer;
  GLDrawable& gl = drawable->gl;
  if (!hasLevel(pbuffer, level) || !gl.chip.hooks.calcMipMapParams) return 0;
  pbuffer.level = level;
  gl.width = drawable->width = std::max(pbuffer.width >> level, 1);
  gl.height = drawable->height = std::max(pbuffer.height >> level, 1);
  showLevel(pbuffer, gl, gl.front);
  if (drawable->modes.doubleBuffer) showLevel(pbuffer, gl, gl.back);
  if (drawable->modes.depthSize) {
    showLevel(pbuffer, gl, gl.depth);
    shareWithStencil(gl.depth);
  }
  return 1;
}

// If no context has drawn to the pbuffer yet, it has no drawable; a later one starts with the selection made here.
void tnxX11PBufferDrawableAttrib(Pbuffer* pbuffer, const int* list) {
  for (; *list; list += 2) {
    const int value = list[1];
    if (*list == PBUFFER_MIPMAP_LEVEL) {
      if (!hasLevel(*pbuffer, value)) return;
      pbuffer->level = value;
    } else if (*list == PBUFFER_CUBE_FACE) {
      if (value < PBUFFER_FACE_POSITIVE_X || value >= PBUFFER_FACE_POSITIVE_X + cubeFaceCount) return;
      pbuffer->face = value;
    } else {
      continue;
    }
    if (pbuffer->drawable && pbuffer->drawable->gl.renderTexture) changeTarget(*pbuffer->drawable);
  }
}

}  // extern "C"
