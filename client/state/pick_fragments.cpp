// Selects the software stages for the fragments of spans and lines.
#include "client/context/context.h"
#include "client/context/swrast/raster_procs.h"
#include "client/core/nop.h"
#include "client/state/counted_samples.h"
#include "client/state/coverage.h"
#include "client/state/fog_factor.h"
#include "client/state/polygon_offset.h"
#include "client/state/stages.h"

namespace {

// Fills a stage list from its start. A null stage is replaced by one that passes all fragments.
template <int size>
class StageWriter {
 public:
  StageWriter(StageProc (&stages)[size], StageProc (&stippled)[size]) : stages_(stages), stippled_(stippled) {}

  void add(StageProc stage, StageProc twin) {
    stages_[count_] = stage ? stage : nop;
    stippled_[count_] = twin ? twin : nop;
    ++count_;
  }
  // For stages that treat discarded fragments like all others.
  void add(StageProc stage) { add(stage, stage); }
  int count() const { return count_; }

 private:
  StageProc (&stages_)[size];
  StageProc (&stippled_)[size];
  int count_ = 0;
};

struct DepthStencilStages {
  StageProc stencil, stippledStencil;
  StageProc depthAfterStencil, stippledDepthAfterStencil;
  StageProc depthPass, stippledDepthPass;
  StageProc depth, stippledDepth;
};

// False: the depth function is GL_NEVER and nothing can be drawn.
template <int size>
bool addDepthAndStencil(StageWriter<size>& writer, const ContextRecord* ctx, const DepthStencilStages& stages) {
  const RasterFlags& raster = ctx->procs.raster;
  if (raster[RASTER_STENCIL_TEST]) {
    writer.add(stages.stencil, stages.stippledStencil);
    if (raster[RASTER_DEPTH_TEST])
      writer.add(stages.depthAfterStencil, stages.stippledDepthAfterStencil);
    else
      writer.add(stages.depthPass, stages.stippledDepthPass);
  } else if (raster[RASTER_DEPTH_TEST]) {
    const EnableFlags& enabled = ctx->attribs.enables.flags;
    const bool onlyCounts = !enabled[ENABLE_DEPTH_TEST] && countsFragments(enabled);
    if (ctx->attribs.depth.func == GL_NEVER && !onlyCounts) return false;
    writer.add(stages.depth, stages.stippledDepth);
  }
  return true;
}

template <int size>
void addShading(StageWriter<size>& writer, const RasterFlags& raster) {
  const bool smooth = raster[RASTER_SMOOTH];
  if (raster[RASTER_RGBA]) {
    writer.add(smooth ? __glShadeRGBASpan : __glFlatRGBASpan);
    if (raster[RASTER_COLOR_SUM]) writer.add(smooth ? __glShadeSpecularSpan : __glFlatSpecularSpan);
  } else {
    writer.add(smooth ? __glShadeCISpan : __glFlatCISpan);
  }
}

template <int size>
void addColorSumAndFog(StageWriter<size>& writer, const ContextRecord* ctx) {
  if (sumsColors(ctx) && !ctx->fragmentPrograms.softwareShader) writer.add(__glColorSumSpan);
  // Always added: the stage itself checks whether fog applies.
  if (hasFragmentFog(ctx))
    writer.add(__glFogSpanSlow, __glFogStippledSpanSlow);
  else
    writer.add(__glFogSpan, __glFogStippledSpan);
}

bool anyUnitTextured(const ContextRecord* ctx) {
  for (int unit = 0; unit < ctx->limits.textureImageUnits; unit++)
    if (ctx->procs.raster.unit[unit] & RASTER_TEXTURED) return true;
  return false;
}

// The fast stores write whole pixels and test nothing.
bool needsGeneralStore(const ContextRecord* ctx, const ColorBufferRecord* buffer) {
  return buffer->keepMask || ctx->procs.drawsCopies ||
         ctx->procs.raster.unit[0] & (RASTER_LOGIC_OP | RASTER_BLEND | RASTER_SHARED_BUFFERS);
}

void addLineStore(StageWriter<lineStageCount>& writer, const ContextRecord* ctx) {
  const RasterFlags& raster = ctx->procs.raster;
  const ColorBufferRecord* buffer = ctx->procs.drawBufferRecord[0];
  const std::uint32_t pixelSize = buffer && buffer->surface ? buffer->surface->bytesPerPixel : 0;
  const bool smooth = raster.unit[0] & (RASTER_SMOOTH | RASTER_TEXTURED | RASTER_FOG);
  const bool dither = raster[RASTER_DITHER];
  const bool indexes = ctx->misc.visual.colorIndexMode > 0;

  if (!buffer || needsGeneralStore(ctx, buffer) || pixelSize != (indexes ? 1u : 2u)) {
    writer.add(__glStoreLine, __glStoreStippledLine);
  } else if (indexes) {
    if (dither && smooth)
      writer.add(__glStoreLine_CI_8_Smooth_Dither, __glStoreStippledLine_CI_8_Smooth_Dither);
    else if (dither)
      writer.add(__glStoreLine_CI_8_Flat_Dither, __glStoreStippledLine_CI_8_Flat_Dither);
    else if (smooth)
      writer.add(__glStoreLine_CI_8_Smooth, __glStoreStippledLine_CI_8_Smooth);
    else
      writer.add(__glStoreLine_CI_8_Flat, __glStoreStippledLine_CI_8_Flat);
  } else if (dither) {
    writer.add(__glStoreLine_RGB_16_Dither, __glStoreStippledLine_RGB_16_Dither);
  } else if (smooth || anyUnitTextured(ctx) || ctx->fragmentPrograms.softwareShader) {
    writer.add(__glStoreLine_RGB_16_Smooth, __glStoreStippledLine_RGB_16_Smooth);
  } else {
    writer.add(__glStoreLine_RGB_16_Flat, __glStoreStippledLine_RGB_16_Flat);
  }
}

}  // namespace

extern "C" {

void __glGenericPickSpanProcs(ContextRecord* ctx) {
  const RasterFlags& raster = ctx->procs.raster;
  SpanStageList& span = ctx->procs.span;
  const bool softwareShader = ctx->fragmentPrograms.softwareShader;
  const bool lateTests = raster[RASTER_ALPHA_TEST] || softwareShader;
  const DepthStencilStages tests = {
      __glStencilTestSpan, __glStencilTestStippledSpan, __glDepthTestStencilSpan, __glDepthTestStencilStippledSpan,
      __glDepthPassSpan,   __glDepthPassStippledSpan,   __glDepthTestSpan,        __glDepthTestStippledSpan};

  StageWriter writer(span.stages, span.stippledStages);
  // Always first, so no fragment can have been discarded before.
  if (!ctx->vertex.transform.viewportInClipBox) writer.add(__glClipSpan, nullptr);
  if (raster[RASTER_POLYGON_STIPPLE]) writer.add(__glStippleSpan, __glStippleStippledSpan);
  span.runSpan = nop;
  if (!lateTests && !addDepthAndStencil(writer, ctx, tests)) return;
  addShading(writer, raster);
  if (softwareShader)
    writer.add(__glILSpan, __glILStippledSpan);
  else if (anyUnitTextured(ctx))
    writer.add(__glMultiTextureSpan, __glMultiTextureStippledSpan);
  else
    writer.add(__glMRTCopyColorSpan);
  addColorSumAndFog(writer, ctx);
  if (raster[RASTER_ALPHA_TEST]) writer.add(__glAlphaTestSpan, __glAlphaTestStippledSpan);
  if (lateTests && !addDepthAndStencil(writer, ctx, tests)) return;

  const ColorBufferRecord* buffer = ctx->procs.drawBufferRecord[0];
  writer.add(buffer ? buffer->storeSpan : nullptr, buffer ? buffer->storeStippledSpan : nullptr);
  span.stageCount = writer.count();
  span.runSpan = __glProcessSpan;
}

void __glGenericPickLineProcs(ContextRecord* ctx) {
  const RasterFlags& raster = ctx->procs.raster;
  ContextProcTable& procs = ctx->procs;
  LineStageList& line = procs.line;

  procs.needs.vertex |= VERTEX_WINDOW;
  procs.needs.raster |= VERTEX_WINDOW;
  procs.renderLineTriangle =
      hasPolygonOffset(ctx, ENABLE_POLYGON_OFFSET_LINE) ? __glRenderOffsetLineTriangle : __glRenderLineTriangle;
  if (ctx->misc.renderMode != GL_RENDER) {
    procs.renderLine = ctx->misc.renderMode == GL_FEEDBACK ? __glFeedbackLine : __glSelectLine;
    procs.lineAfterSync = procs.lineProc = procs.renderLine;
    return;
  }

  const bool smoothed = lineShape(ctx) != LineShape::aliased;
  const bool wide = !smoothed && ctx->attribs.line.aliasedWidth > 1;
  const bool softwareShader = ctx->fragmentPrograms.softwareShader;
  const bool lateTests = smoothed || raster[RASTER_ALPHA_TEST] || softwareShader;
  const DepthStencilStages tests = {
      __glStencilTestLine, __glStencilTestStippledLine, __glDepthTestStencilLine, __glDepthTestStencilStippledLine,
      __glDepthPassLine,   __glDepthPassStippledLine,   __glDepthTestLine,        __glDepthTestStippledLine};
  procs.lineProc = smoothed ? __glRenderAntiAliasLine : __glRenderAliasLine;
  procs.renderLine = procs.lineAfterSync = __glRenderLineSyncTrap;

  line.run = nop;
  StageWriter writer(line.stages, line.stippledStages);
  if (!smoothed && raster[RASTER_LINE_STIPPLE]) writer.add(__glStippleLine, nullptr);
  const int repeat = writer.count();
  writer.add(__glScissorLine, __glScissorStippledLine);
  if (!lateTests && !addDepthAndStencil(writer, ctx, tests)) return;
  addShading(writer, raster);
  if (softwareShader)
    writer.add(__glILLine, __glILStippledLine);
  else if (anyUnitTextured(ctx))
    writer.add(__glMultiTextureLine, __glMultiTextureStippledLine);
  else
    writer.add(__glMRTCopyColorLine);
  addColorSumAndFog(writer, ctx);
  if (smoothed) writer.add(__glAntiAliasLine, __glAntiAliasStippledLine);
  if (raster[RASTER_ALPHA_TEST]) writer.add(__glAlphaTestLine, __glAlphaTestStippledLine);
  if (lateTests && !addDepthAndStencil(writer, ctx, tests)) return;
  addLineStore(writer, ctx);

  // A wide line runs the stages from repeatStart again for each of its copies.
  line.stageCount = writer.count();
  line.repeatStart = wide ? repeat : line.stageCount;
  line.next = line.stippledNext = nop;
  if (wide) line.next = __glWideLineRep, line.stippledNext = __glWideStippleLineRep;
  line.run = __glProcessLine;
}

}  // extern "C"
