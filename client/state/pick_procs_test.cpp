#include <gtest/gtest.h>

#include "client/testing/test_context.h"

namespace {

class Picking : public ::testing::Test {
 protected:
  Picking() {
    ctx->procs.syncGPU = [](ContextRecord*) { ++waits; };
    ctx->procs.raster.unit[0] = RASTER_RGBA;
    ctx->entry.buffers.front.surface = &front_;
    waits = 0;
  }
  void makeDoubleBuffered() {
    ctx->entry.buffers.back.surface = &back_;
    ctx->misc.visual.doubleBuffered = true;
  }

  TestContext ctx;
  DrawBuf front_ = {}, back_ = {}, aux_ = {};
  inline static int waits;
};

TEST_F(Picking, PrimitivesWaitForTheChipOnceAfterEachOtherType) {
  __glGenericPickPointProcs(ctx.get());
  __glGenericPickLineProcs(ctx.get());
  __glGenericPickTriangleProcs(ctx.get());
  SoftwareVertex v = {};
  v.color = v.frontColor;
  const auto triangle = [&] { ctx->procs.renderTriangle(ctx.get(), &v, &v, &v, 0); };
  triangle();
  EXPECT_EQ(waits, 1);
  triangle();
  EXPECT_EQ(waits, 1);
  ctx->procs.renderPoint(ctx.get(), &v);
  EXPECT_EQ(waits, 2);
  triangle();
  EXPECT_EQ(waits, 3);
  ctx->procs.renderLine(ctx.get(), &v, &v);
  EXPECT_EQ(waits, 4);
}

TEST_F(Picking, NothingIsDrawnWhenNoDepthCanPass) {
  ctx->attribs.depth.func = GL_NEVER;
  for (const std::uint32_t tests : {+RASTER_DEPTH_TEST, RASTER_DEPTH_TEST | RASTER_ALPHA_TEST}) {
    ctx->procs.raster.unit[0] = RASTER_RGBA | tests;
    ctx->procs.span.runSpan = ctx->procs.line.run = [](ContextRecord*) -> std::uint8_t { return 7; };
    __glGenericPickSpanProcs(ctx.get());
    __glGenericPickLineProcs(ctx.get());
    EXPECT_EQ(ctx->procs.span.runSpan(ctx.get()), 0);
    EXPECT_EQ(ctx->procs.line.run(ctx.get()), 0);
  }
}

TEST_F(Picking, CullingBothFacesLeavesNoTriangle) {
  ctx->attribs.enables.flags.set(ENABLE_CULL_FACE, true);
  ctx->attribs.polygon.cullFace = GL_FRONT_AND_BACK;
  __glGenericPickTriangleProcs(ctx.get());
  SoftwareVertex v = {};
  ctx->procs.renderTriangle(ctx.get(), &v, &v, &v, 0);
  EXPECT_EQ(waits, 0);
  EXPECT_EQ(ctx->procs.fillTriangle, nullptr);
}

TEST_F(Picking, FacingDependsOnWindingAndInvertedY) {
  const auto positiveFace = [this](GLenum winding, bool inverted) {
    ctx->attribs.polygon.frontFace = winding;
    ctx->entry.yInverted = inverted;
    EXPECT_EQ(__glCullFaceSetup(ctx.get()), 1);
    EXPECT_NE(ctx->misc.raster.positiveAreaFace, ctx->misc.raster.negativeAreaFace);
    return ctx->misc.raster.positiveAreaFace;
  };
  EXPECT_EQ(positiveFace(GL_CCW, false), 0);
  EXPECT_EQ(positiveFace(GL_CW, false), 1);
  EXPECT_EQ(positiveFace(GL_CCW, true), 1);
  EXPECT_EQ(positiveFace(GL_CW, true), 0);
}

// Wide lines run the end of the stage list several times.
TEST_F(Picking, WideLinesRepeatTheStagesAfterTheStipple) {
  ctx->procs.raster.unit[0] = RASTER_RGBA | RASTER_LINE_STIPPLE;
  __glGenericPickLineProcs(ctx.get());
  const LineStageList& line = ctx->procs.line;
  EXPECT_EQ(line.repeatStart, line.stageCount);

  ctx->attribs.line.aliasedWidth = 3;
  __glGenericPickLineProcs(ctx.get());
  EXPECT_EQ(line.repeatStart, 1);  // the stipple is the same for every copy
}

TEST_F(Picking, DrawBuffersSelectRecordsOfTheVisual) {
  const auto record = [this](GLenum buffer) {
    ctx->attribs.colorBuffer.drawBuffers[0] = buffer;
    __glZOXPickBufferProcs(ctx.get());
    EXPECT_EQ(ctx->procs.drawBufferRecord[1], nullptr);
    return ctx->procs.drawBufferRecord[0];
  };
  BufferRecords& buffers = ctx->entry.buffers;
  buffers.aux[2].surface = &aux_;
  ctx->misc.visual = {.auxBuffers = 3};
  EXPECT_EQ(record(GL_FRONT_AND_BACK), &buffers.front);
  EXPECT_FALSE(ctx->procs.drawsCopies);
  EXPECT_EQ(record(GL_BACK), &buffers.front);

  makeDoubleBuffered();
  EXPECT_EQ(record(GL_BACK), &buffers.back);
  EXPECT_EQ(ctx->procs.drawSurfaceCount, 1);
  EXPECT_EQ(record(GL_AUX0 + 2), &buffers.aux[2]);
  EXPECT_EQ(ctx->procs.drawSurface[0], &aux_);
  EXPECT_EQ(record(GL_FRONT_AND_BACK), &buffers.back);
  EXPECT_TRUE(ctx->procs.drawsCopies);
  EXPECT_EQ(ctx->procs.drawSurfaceCount, 2);
  EXPECT_EQ(ctx->procs.drawSurface[0], &front_);
  EXPECT_EQ(ctx->procs.drawSurface[1], &back_);
}

TEST_F(Picking, MissingRightReadBufferFallsBackToTheLeftOne) {
  makeDoubleBuffered();
  ctx->attribs.pixel.readBuffer = GL_BACK_RIGHT;
  __glZOXPickBufferProcs(ctx.get());
  EXPECT_EQ(ctx->procs.readBufferRecord, &ctx->entry.current.back);
  ctx->entry.current.backRight.surface = &aux_;
  __glZOXPickBufferProcs(ctx.get());
  EXPECT_EQ(ctx->procs.readBufferRecord, &ctx->entry.current.backRight);
}

TEST_F(Picking, UnitsSampleTheTargetOfHighestPrecedence) {
  TextureObject flat = {}, cube = {};
  TextureLevel levels[maxTextureLevels] = {{.width = 1}};
  for (TextureObject* texture : {&flat, &cube}) {
    texture->levels = levels;
    std::fill_n(texture->faces, maxTextureFaces, &levels[0]);
    texture->complete = true;
    texture->parameters.minFilter = GL_LINEAR;
  }
  cube.targetIndex = TEXTURE_CUBE_MAP;
  cube.parameters.minFilter = GL_LINEAR_MIPMAP_LINEAR;
  TextureUnitBinding& unit = ctx->texture.unit[3];
  unit.bound[TEXTURE_2D] = &flat;
  unit.bound[TEXTURE_CUBE_MAP] = &cube;

  std::uint32_t& enables = ctx->attribs.enables.effectiveTextureEnables[3];
  enables = TEXTURE_ENABLE_2D;
  __glGenericPickTextureUnitEnables(ctx.get(), 3);
  EXPECT_EQ(unit.current, &flat);
  EXPECT_EQ(ctx->procs.raster.unit[3], RASTER_TEXTURED);
  enables |= TEXTURE_ENABLE_CUBE;
  __glGenericPickTextureUnitEnables(ctx.get(), 3);
  EXPECT_EQ(unit.current, &cube);
  EXPECT_EQ(ctx->procs.raster.unit[3], RASTER_TEXTURED | RASTER_MIPMAPPED);

  cube.complete = false;  // then the unit is off, whatever else is enabled
  __glGenericPickTextureUnitEnables(ctx.get(), 3);
  EXPECT_EQ(unit.current, nullptr);
  EXPECT_EQ(ctx->procs.raster.unit[3], 0u);
}

TEST_F(Picking, PixelTransferSelectsItsOperations) {
  TransformRecord identity = {};
  identity.matrix.type = MATRIX_IDENTITY;
  ctx->vertex.transform.color = &identity;
  PixelModeAttribs& modes = ctx->attribs.pixel;
  const PixelState& pixel = ctx->pixel;
  __glGenericPickPixelProcs(ctx.get());
  EXPECT_EQ(pixel.imagingOperations, IMAGING_INDEX | IMAGING_SHIFT_OFFSET);
  EXPECT_EQ(pixel.modify.defaultColor[3], 1);

  modes.transferAtDefaults = false;
  modes.scale[3] = 0.5f;
  modes.bias[0] = 2;
  modes.bias[4] = 1;
  __glGenericPickPixelProcs(ctx.get());
  EXPECT_EQ(pixel.imagingOperations,
            IMAGING_INDEX | IMAGING_SHIFT_OFFSET | IMAGING_SCALE_BIAS | IMAGING_DEPTH_SCALE_BIAS);
  EXPECT_EQ(pixel.modify.defaultColor[0], 2);
  EXPECT_EQ(pixel.modify.defaultColor[3], 0.5f);

  // The imaging subset counts even if no transfer mode was ever set.
  modes = {};
  ctx->pixel.imagingShaders = true;
  ctx->attribs.enables.flags.set(ENABLE_SEPARABLE_2D, true);
  ctx->pixel.convolution[2].width = 5;
  ctx->pixel.convolution[2].height = 1;
  ctx->pixel.convolution[2].borderMode = GL_REDUCE;
  __glGenericPickPixelProcs(ctx.get());
  EXPECT_TRUE(pixel.imagingOperations & IMAGING_CONVOLUTION);
  EXPECT_EQ(pixel.convolution2DWidthChange, -4);
}

}  // namespace
