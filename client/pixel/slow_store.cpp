// Applies texturing, fog or a fragment program to pixels of images, with the coordinates of the raster position, as GL
// requires.
#include <algorithm>

#include "client/context/context.h"
#include "client/context/pixel/pixel_procs.h"
#include "client/context/swrast/fragment_record.h"
#include "client/context/swrast/outputs.h"
#include "client/pixel/image_textures.h"

namespace {

void setOutputs(const ContextRecord* ctx, FragmentRecord& fragment) {
  for (int i = 0; i < 4; ++i)
    if (hasOutput(ctx, i)) std::copy_n(fragment.colour, 4, fragment.outputColour[i]);
}

void fillInputs(const ContextRecord* ctx, FragmentRecord& fragment) {
  const SoftwareVertex& position = ctx->attribs.current.rasterPosition;
  fragment.w = position.window[3];
  fragment.fog = position.fogCoord;
  const unsigned sets = std::min(unsigned(ctx->limits.textureCoords), fragmentSets);
  std::copy_n(position.texture[0], 4 * sets, fragment.texture[0]);
  std::copy_n(position.texture[softwareVertexSets], 4 * fragmentSets, fragment.generic[0]);
}

}  // namespace

extern "C" void __glSlowDrawPixelsStore(ContextRecord* ctx, FragmentRecord* incoming) {
  FragmentRecord fragment = *incoming;
  if (ctx->fragmentPrograms.softwareShader && ctx->soft.il.fragment) {
    fillInputs(ctx, fragment);
    __glRunILFragmentShaderProgram(ctx, &fragment, IL_RUN_PIXELS);
    if (ctx->soft.il.fragment->killed) return;
  } else {
    textureImagePixel(ctx, fragment);
    setOutputs(ctx, fragment);
  }
  ctx->procs.fogFragment(ctx, ctx->procs.drawBufferRecord[0], &fragment, ctx->attribs.current.rasterPosition.fogCoord);
  ctx->procs.store(ctx, &fragment);
}
