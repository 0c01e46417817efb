// Texture completeness: a texture can only be sampled if it has all levels that its filter needs.
#include "client/context/texture/current_face.h"
#include "client/context/texture/texture_levels.h"

namespace {

bool hasSize(const TextureLevel& level) { return level.width && level.height && level.depth; }

// Do all levels after the base level exist, with its format and each with half the size of the previous one?
bool isChain(const ContextRecord* ctx, TextureObject* texture, int base, int last) {
  const TextureLevel& first = texture->levels[base];
  int width = first.innerWidth, height = first.innerHeight, depth = first.innerDepth;
  const int border = first.border;
  for (int i = base + 1; i <= last && (width > 1 || height > 1 || depth > 1); i++) {
    if (i >= ctx->limits.textureLevels) return false;
    const TextureLevel& level = texture->levels[i];
    width = halved(width);
    height = halved(height);
    depth = halved(depth);
    if (!hasSize(level) || level.border != border || level.internalFormat != first.internalFormat ||
        level.innerWidth != width || level.innerHeight != height || level.innerDepth != depth)
      return false;
  }
  return true;
}

}  // namespace

extern "C" {

int __glIsTextureConsistent(ContextRecord* ctx, TextureObject* texture) {
  const TexParameters& p = texture->parameters;
  resetCompleteness(texture);
  if (p.baseLevel >= ctx->limits.textureLevels || p.maxLevel < p.baseLevel) return 0;
  const TextureLevel& base = texture->levels[p.baseLevel];
  if (!hasSize(base)) return 0;
  texture->baseComplete = true;
  if (!p.usesMipmaps()) return 1;
  return texture->mipmapComplete = isChain(ctx, texture, p.baseLevel, p.maxLevel);
}

int __glIsCubeMapTextureConsistent(ContextRecord* ctx, TextureObject* texture) {
  const int level = texture->parameters.baseLevel;
  resetCompleteness(texture);
  if (level >= ctx->limits.textureLevels) return 0;
  const TextureLevel& first = texture->faces[1][level];
  if (!hasSize(first) || first.width != first.height || first.innerDepth != 1) return 0;
  bool mipmaps = true, complete = true;
  for (int face = 1; face < texture->faceCount && complete; face++) {
    const TextureLevel& other = texture->faces[face][level];
    const CurrentFace current(texture, face);
    complete = other.border == first.border && other.width == first.width && other.height == first.height &&
               other.depth == first.depth && other.internalFormat == first.internalFormat &&
               __glIsTextureConsistent(ctx, texture);
    mipmaps = mipmaps && texture->mipmapComplete;
  }
  if (!complete) resetCompleteness(texture);
  texture->mipmapComplete = complete && mipmaps;
  return complete;
}

}  // extern "C"
