// Selects the procedures that read and write the framebuffer.
#include "client/context/context.h"
#include "client/pixel/buffer_scale.h"
#include "client/pixel/span_framebuffer.h"
#include "client/pixel/span_modify.h"
#include "client/pixel/span_pick.h"
#include "client/pixel/span_procs.h"

namespace {

bool allOnes(std::uint32_t value) { return value && !(value & (value + 1)); }

// Do stored depths use all codes of their bits, so that they need no more than a shift?
bool depthIsPlain(const ContextRecord* ctx) {
  const DepthBufferRecord& depth = ctx->entry.buffers.depth;
  return depth.surface && allOnes(depth.ones);
}

// Renderers for images that are enlarged, and for those that keep their width or shrink.
struct RenderPair {
  SpanRenderProc zoomed, plain;
};
#define PAIR(name) \
  RenderPair { name, name##2 }

RenderPair byFormat(GLenum format) {
  switch (format) {
    case GL_STENCIL_INDEX:
      return PAIR(__glSpanRenderStencil);
    case GL_COLOR_INDEX:
      return PAIR(__glSpanRenderCI);
    case GL_DEPTH_COMPONENT:
      return PAIR(__glSpanRenderDepth);
    case PIXEL_FORMAT_RED_ALPHA:
    case PIXEL_FORMAT_RED_GREEN:
      return {};
    default:
      return PAIR(__glSpanRenderRGBA);
  }
}

// glDrawPixels of bytes: the renderer reads them through lookup tables, and replaces all other procedures.
RenderPair pickByteRenderer(SpanPick& pick) {
  PixelSpanInfo* info = pick.info;
  PixelModifyState& modify = pick.ctx->pixel.modify;
  const float* plain = pick.ctx->misc.unsignedByteToFloat;
  const auto lookUp = [&](float* const* tables) {
    for (int c = 0; c < 4; ++c) modify.rgbaLookup[c] = tables ? tables[c] : plain;
  };
  RenderPair renderer{};
  SpanProc thin = nullptr;
  switch (info->src.format) {
    case GL_STENCIL_INDEX:
      if (pick.modify) return {};
      renderer = PAIR(__glSpanRenderStencilUbyte);
      thin = __glSpanUnpackIndexUbyte;
      break;
    case GL_COLOR_INDEX:
      thin = __glSpanUnpackIndexUbyte;
      if (!modify.modifyIndex) {
        modify.indexLookup = plain;
        renderer = PAIR(__glSpanRenderCIubyte);
      } else if (pick.ctx->misc.visual.colorIndexMode > 0) {
        if (!modify.indexToIndexValid) __glBuildItoIModifyTables(pick.ctx, &modify);
        if (!modify.indexToIndexValid) return {};
        modify.indexLookup = modify.indexToIndexTable;
        renderer = PAIR(__glSpanRenderCIubyte);
      } else {
        if (!modify.indexToRGBAValid) __glBuildItoRGBAModifyTables(pick.ctx, &modify);
        if (!modify.indexToRGBAValid) return {};
        lookUp(modify.indexToRGBATables);
        renderer = {__glSpanRenderCIubyte3, __glSpanRenderCIubyte4};
      }
      break;
    case GL_RGB:
    case GL_RGBA: {
      const bool alpha = info->src.format == GL_RGBA;
      if (pick.modify && scalesToFloats(pick.ctx)) return {};  // the tables hold colours from 0 to 1
      if (pick.modify && !modify.rgbaTablesValid) __glBuildRGBAModifyTables(pick.ctx, &modify);
      if (pick.modify && !modify.rgbaTablesValid) return {};
      lookUp(pick.modify ? modify.rgbaTables : nullptr);
      renderer = alpha ? PAIR(__glSpanRenderRGBAubyte) : PAIR(__glSpanRenderRGBubyte);
      thin = alpha ? __glSpanUnpackRGBAubyte : __glSpanUnpackRGBubyte;
      break;
    }
    default:
      return {};
  }
  if (!renderer.plain) return {};
  info->spanProcCount = 0;
  if (!pick.magnify) pick.add(thin);
  return renderer;
}

// glDrawPixels of integers that need no conversion: the renderer reads them directly.
RenderPair pickNumberRenderer(SpanPick& pick) {
  PixelSpanInfo* info = pick.info;
  const bool shorts = info->src.type == GL_UNSIGNED_SHORT, ints = info->src.type == GL_UNSIGNED_INT;
  RenderPair renderer{};
  if (pick.modify || info->src.components != 1) return {};
  if (info->src.format == GL_COLOR_INDEX && !pick.ctx->pixel.modify.modifyIndex)
    renderer = shorts ? PAIR(__glSpanRenderCIushort) : ints ? PAIR(__glSpanRenderCIuint) : RenderPair{};
  if (info->src.format == GL_STENCIL_INDEX && shorts) renderer = PAIR(__glSpanRenderStencilUshort);
  if (info->src.format == GL_DEPTH_COMPONENT && ints && depthIsPlain(pick.ctx))
    renderer = PAIR(__glSpanRenderDepthUint);
  if (renderer.plain && info->spanProcCount) --info->spanProcCount;  // the conversion to floats
  return renderer;
}

}  // namespace

void pickReadProc(SpanPick& pick, bool& packed) {
  ContextRecord* ctx = pick.ctx;
  const PixelModifyState& modify = ctx->pixel.modify;
  const auto read = [&pick](SpanReadProc thinned, SpanReadProc plain) {
    pick.request->readProc = pick.magnify ? plain : thinned;
  };
  switch (pick.info->dst.format) {
    case GL_STENCIL_INDEX:
      read(__glSpanReadStencil, __glSpanReadStencil2);
      if (modify.modifyStencil) pick.add(__glSpanModifyStencil);
      break;
    case GL_DEPTH_COMPONENT:
      read(__glSpanReadDepth, __glSpanReadDepth2);
      if (modify.modifyDepth) {
        pick.add(__glSpanModifyDepth);
      } else if (pick.request->operation == SPAN_READ_PIXELS && pick.info->dst.type == GL_UNSIGNED_INT &&
                 depthIsPlain(ctx)) {
        pick.request->readProc = __glSpanReadDepthUint2;
        packed = true;
      }
      break;
    case GL_COLOR_INDEX:
      read(__glSpanReadCI, __glSpanReadCI2);
      if (modify.modifyIndex) pick.add(__glSpanModifyCI);
      break;
    default:
      if (ctx->misc.visual.colorIndexMode > 0) {
        read(__glSpanReadCI, __glSpanReadCI2);
        pick.add(__glSpanModifyCI);
        break;
      }
      read(__glSpanReadRGBA, __glSpanReadRGBA2);
      if (pick.modify) {
        pick.add(__glSpanPreUnscaleRGBA);
        pick.add(__glSpanModifyRGBA);
      }
  }
}

void pickRenderProc(SpanPick& pick) {
  const GLenum type = pick.info->src.type;
  RenderPair renderer{};
  if (pick.request->operation == SPAN_DRAW_PIXELS && !pick.imaging)
    renderer = type == GL_UNSIGNED_BYTE ? pickByteRenderer(pick) : pickNumberRenderer(pick);
  if (!renderer.plain) renderer = byFormat(pick.info->dst.format);
  pick.request->renderProc = pick.unit ? renderer.plain : renderer.zoomed;
}
