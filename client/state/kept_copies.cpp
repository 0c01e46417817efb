#include "client/state/kept_copies.h"

#include <algorithm>
#include <cmath>
#include <string>

#include "client/context/context.h"
#include "client/context/entry/named_buffers.h"
#include "client/core/self_check.h"
#include "client/state/fog_factor.h"
#include "client/state/stages.h"

namespace {

void checkCopy(const std::string& what, std::uint32_t kept, std::uint32_t now) {
  if (kept != now) failSelfCheck("%s is %X, but follows from state that makes it %X", what.c_str(), kept, now);
}

void checkFlags(const ContextRecord* ctx) {
  const EnableFlags& flags = ctx->attribs.enables.flags;
  const auto check = [&](const char* name, EnableFlag copy, bool now) { checkCopy(name, flags[copy], now); };
  check("ENABLE_FOG_IN_EFFECT", ENABLE_FOG_IN_EFFECT, flags[ENABLE_FOG] && !fragmentStageReplaced(ctx));
  check("ENABLE_VERTEX_PROGRAMMABLE", ENABLE_VERTEX_PROGRAMMABLE,
        flags[ENABLE_VERTEX_PROGRAM] || flags[ENABLE_VERTEX_SHADER]);
  check("ENABLE_FRAGMENT_PROGRAMMABLE", ENABLE_FRAGMENT_PROGRAMMABLE,
        flags[ENABLE_FRAGMENT_PROGRAM] || flags[ENABLE_FRAGMENT_SHADER]);
  check("ENABLE_FRAGMENT_READS_SECONDARY", ENABLE_FRAGMENT_READS_SECONDARY,
        flags[fragmentStageReplaced(ctx) ? ENABLE_FRAGMENT_PROGRAM_READS_SECONDARY
                                         : ENABLE_FRAGMENT_SHADER_READS_SECONDARY]);
  check("ENABLE_COMBINER_READS_SECONDARY", ENABLE_COMBINER_READS_SECONDARY,
        std::ranges::any_of(ctx->attribs.texture.unit, [](const TextureUnitState& unit) {
          return std::ranges::count(unit.env.sourceRGB, GL_SECONDARY_COLOR_ZOX) > 0;
        }));
}

// A program selects the texture targets itself; coordinates are generated as the application has enabled it.
void checkTextureUnits(const ContextRecord* ctx) {
  const EnableAttribs& enables = ctx->attribs.enables;
  const std::uint32_t asked = fragmentStageReplaced(ctx) ? TEXTURE_GEN_ALL : TEXTURE_ENABLE_SAVED;
  for (int unit = 0; unit < textureUnitSlots; ++unit) {
    const std::string name = "effectiveTextureEnables[" + std::to_string(unit) + "]";
    checkCopy(name, enables.effectiveTextureEnables[unit] & asked, enables.textureEnables[unit] & asked);
    if (enables.effectiveTextureEnables[unit] & TEXTURE_ENABLE_TARGETS)
      checkCopy("textureUnitsInUse", static_cast<std::uint32_t>(ctx->misc.enables.textureUnitsInUse),
                static_cast<std::uint32_t>(std::max(ctx->misc.enables.textureUnitsInUse, unit + 1)));
    // Other contexts may be changing a texture that they share.
    const TextureObject* texture = ctx->texture.unit[unit].current;
    if (texture && ctx->path.softwareRaster && !ctx->misc.sharing)
      checkCopy("samplingFormat", texture->samplingFormat, sampledFormat(*texture));
  }
}

void checkDrawBuffers(const ContextRecord* ctx) {
  const ColorBufferAttribs& color = ctx->attribs.colorBuffer;
  for (int i = 0; i < drawBufferSlots; ++i)
    checkCopy("drawBuffers[" + std::to_string(i) + "]", buffersDrawnAs(ctx, color.drawBuffers[i]),
              buffersDrawnAs(ctx, color.requestedDrawBuffers[i]));
}

// Validation stores the coordinate set that passes the fog distance to fixed-function fragments.
void checkFogSet(const ContextRecord* ctx) {
  const int now = ctx->attribs.enables.flags[ENABLE_FOG_IN_EFFECT] ? fixedFogSet(ctx) : -1;
  checkCopy("fixedFogSet", static_cast<std::uint32_t>(ctx->vertexPrograms.fixedFogSet),
            static_cast<std::uint32_t>(now));
}

// Checks the elements that products with a matrix of this type ignore. They are NaN if others have overflowed.
void checkMatrix(const char* name, const Matrix& matrix) {
  const auto are = [&](float value, std::initializer_list<int> places) {
    return std::ranges::all_of(places, [&](int i) { return matrix.m[i] == value || std::isnan(matrix.m[i]); });
  };
  const bool fits = (matrix.type < MATRIX_W || (are(0, {3, 7, 11}) && are(1, {15}))) &&
                    (matrix.type < MATRIX_2DW || are(0, {2, 6, 8, 9})) &&
                    (matrix.type < MATRIX_2DNRW || are(0, {1, 4})) &&
                    (matrix.type < MATRIX_IDENTITY || (are(0, {12, 13, 14}) && are(1, {0, 5, 10})));
  if (!fits) {
    std::string numbers;
    for (const float number : matrix.m) numbers += " " + std::to_string(number);
    failSelfCheck("the numbers of the %s matrix do not fit its type %d:%s", name, matrix.type, numbers.c_str());
  }
}

}  // namespace

void checkKeptCopies(const ContextRecord* ctx) {
  checkFlags(ctx);
  checkTextureUnits(ctx);
  checkDrawBuffers(ctx);
  checkFogSet(ctx);
  const TransformState& transform = ctx->vertex.transform;
  checkMatrix("modelview", transform.modelview[0]->matrix);
  checkMatrix("modelview and projection", transform.modelview[0]->mvp);
  checkMatrix("projection", transform.projection->matrix);
  for (int unit = 0; unit < ctx->limits.textureCoords; ++unit) checkMatrix("texture", transform.texture[unit]->matrix);
}
