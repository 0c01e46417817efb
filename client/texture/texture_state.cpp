// Creation, reset, sharing and release of a context's textures.
#include "client/context/chip/transform_path.h"
#include "client/context/context.h"
#include "client/context/entry/locks.h"
#include "client/context/texture/active_unit.h"
#include "client/context/texture/texture_targets.h"
#include "client/core/fork_safe_mutex.h"

namespace {

ForkSafeMutex pbufferNamesMutex;

// Objects that represent pbuffers belong to no context, as all contexts share the pbuffers.
NameArray* namesOfPbuffers(ContextRecord* ctx) {
  static NameArray* names;
  const std::lock_guard lock(pbufferNamesMutex);
  if (!names) names = __glNamesNewArray(ctx, NAMES_TEXTURES);
  return names;
}

template <class Work>
void forEachBinding(ContextRecord* ctx, Work work) {
  for (int unit = 0; unit < textureUnitSlots; unit++)
    for (int index = 0; index < textureTargetCount; index++)
      if (ctx->texture.unit[unit].bound[index]) work(unit, index);
}

void resetBinding(ContextRecord* ctx, int unit, int index) {
  const TexParameters parameters = initialParameters(ctx, index);
  ctx->attribs.texture.unit[unit].targets[index] = {parameters, 0, 1};
  TextureObject* texture = ctx->texture.unit[unit].bound[index];
  if (!texture) return;
  texture->parameters = parameters;
  texture->dimension = textureTargets[index].dimension;
  for (int level = 0; level < ctx->limits.textureLevels; level++) texture->levels[level].internalFormat = 1;
}

}  // namespace

TexParameters initialParameters(const ContextRecord* ctx, int index) {
  TexParameters parameters{};
  parameters.wrapS = parameters.wrapT = parameters.wrapR = isRectangle(index) ? GL_CLAMP_TO_EDGE : GL_REPEAT;
  parameters.minFilter = isRectangle(index) ? GL_LINEAR : GL_NEAREST_MIPMAP_LINEAR;
  parameters.magFilter = GL_LINEAR;
  parameters.anisotropy = 1;
  parameters.maxLevel = 1000;
  parameters.clampedMaxLevel = ctx->limits.textureLevels - 1;
  parameters.minLod = -1000;
  parameters.maxLod = 1000;
  parameters.compareMode = GL_NONE;
  parameters.compareFunc = GL_LEQUAL;
  parameters.depthMode = GL_LUMINANCE;
  return parameters;
}

extern "C" {

int __glEarlyInitTextureState(ContextRecord* ctx) {
  TextureState& state = ctx->texture;
  Limits& limits = ctx->limits;
  (ctx->imports.initTextureManager ? ctx->imports.initTextureManager : __glZOXInitTextureManager)(ctx);
  limits.textureTargets = textureTargetCount;
  limits.texture3DSize = limits.cubeMapSize = limits.textureSize = 1 << (limits.textureLevels - 1);
  ctx->attribs.texture.activeUnit = 0;
  if (!state.names) state.names = __glNamesNewArray(ctx, NAMES_TEXTURES);
  state.pbufferNames = namesOfPbuffers(ctx);
  for (int index = 0; index < textureTargetCount; index++) {
    TextureObject* texture = state.manager.create(ctx, 0, index);
    if (!texture) {
      __glSetError(GL_OUT_OF_MEMORY);
      return 0;
    }
    state.defaults[index] = texture;
    texture->refCount = textureUnitSlots;
    for (TextureUnitBinding& unit : state.unit) unit.bound[index] = texture;
  }
  return state.names && state.pbufferNames;
}

void __glInitTextureState(ContextRecord* ctx) {
  if (ctx->chip.initTexParams)
    for (TextureObject* texture : ctx->texture.defaults)
      if (texture) ctx->chip.initTexParams(ctx, texture);
  for (int unit = 0; unit < ctx->limits.textureImageUnits; unit++) {
    TextureUnitState& state = ctx->attribs.texture.unit[unit];
    if (ctx->chip.updateLodBias) ctx->chip.updateLodBias(ctx, &state.env);
    for (int index = 0; index < textureTargetCount; index++) resetBinding(ctx, unit, index);
  }
}

void __glFreeTextureState(ContextRecord* ctx) {
  TextureState& state = ctx->texture;
  ActiveUnit active(ctx);
  forEachBinding(ctx, [&](int unit, int index) {
    active.select(unit);
    TextureObject*& bound = state.unit[unit].bound[index];
    if (bound->writable) bound->writable(ctx, bound, unit);
    __glBindTexture(ctx, index, 0, 0);
    bound = nullptr;
    TextureObject* texture = state.defaults[index];
    if (--texture->refCount == 0) state.manager.free(ctx, texture);
  });
  for (TextureObject*& texture : state.defaults) texture = nullptr;
  ctx->imports.free(state.compareBuffer);
  state.compareBuffer = nullptr;
  const HardwareLockGuard lock(ctx);
  __glNamesReleaseArray(ctx, state.names);
  state.names = nullptr;
}

// Called for a new context, which then uses the other one's names. Its own names and their bindings are released.
void __glShareTextureObjects(ContextRecord* ctx, ContextRecord* other) {
  const HardwareLockGuard lock(ctx);
  ActiveUnit active(ctx);
  forEachBinding(ctx, [&](int unit, int index) {
    TextureObject*& bound = ctx->texture.unit[unit].bound[index];
    if (!bound->name) return;
    active.select(unit);
    if (bound->writable) bound->writable(ctx, bound, unit);
    __glBindTexture(ctx, index, 0, 0);
  });
  __glNamesReleaseArray(ctx, ctx->texture.names);
  ctx->texture.names = other->texture.names;
  __glNamesUseArray(ctx->texture.names);
}

// Discards recorded frames: other contexts may now change the textures that they use.
void __glShareTextureManager(ContextRecord* ctx, ContextRecord*) { __glZOXTCLCleanupTIMMO(ctx); }

}  // extern "C"
