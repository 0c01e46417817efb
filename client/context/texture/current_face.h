// The face of a texture that routines without a face argument use: `levels`. Outside of a CurrentFace it is that of the
// first image, or the one that the software rasteriser has sampled last.
#pragma once

#include <algorithm>
#include <utility>

#include "client/context/texture/texture_object.h"

inline int currentFace(const TextureObject* texture) {
  return static_cast<int>(std::find(texture->faces, texture->faces + texture->faceCount, texture->levels) -
                          texture->faces);
}

// While it lives, the texture's `levels` are those of this face.
class CurrentFace {
 public:
  CurrentFace(TextureObject* texture, int face)
      : texture_(texture), before_(std::exchange(texture->levels, texture->faces[face])) {}
  ~CurrentFace() { texture_->levels = before_; }
  CurrentFace(const CurrentFace&) = delete;
  CurrentFace& operator=(const CurrentFace&) = delete;

 private:
  TextureObject* texture_;
  TextureLevel* const before_;
};
