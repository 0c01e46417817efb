#include <cstring>

#include "client/chip/buffers/drawing_context.h"

namespace {

TEST(ChipSettings, DependOnTheDevice) {
  struct {
    std::uint32_t id, flags, units, otherUnits, constants, clipPlanes, pointSprites, instructions;
    std::uint32_t rasterBlock, engine, limits;
  } cases[] = {
      {0x4E44, 0, 4, 0, 512, 1024, 1030, 256, 0x4310, 0x30045A, 0x750000},
      {0x4E54, CHIP_SELVO, 4, 0, 512, 1024, 1030, 256, 0x4310, 0x300458, 0x750000},
      {0x5A41, CHIP_INTEGRATED_1, 4, 0, 512, 1024, 1030, 256, 0x4310, 0x14045A, 0x750000},
      {0x4A48, CHIP_FERRON, 6, 0, 512, 1024, 1030, 256, 0x4310, 0x30065A, 0x750000},
      {0x7100, CHIP_FERRON | CHIP_QUISK, 8, 7, 1024, 1536, 1542, 1024, 0x4074, 0xB0076A, 0xFFFF},
  };
  for (const auto& expected : cases) {
    SCOPED_TRACE(testing::Message() << std::hex << expected.id);
    DrawingContext context(expected.id);
    const ChipContext& chip = context->chipContext;
    EXPECT_EQ(chip.flags, expected.flags);
    EXPECT_EQ(chip.vertexUnitCount, expected.units);
    EXPECT_EQ(chip.vertexUnitCountAlt, expected.otherUnits);
    EXPECT_EQ(chip.vertexConstBase, expected.constants);
    EXPECT_EQ(chip.clipPlaneBase, expected.clipPlanes);
    EXPECT_EQ(chip.pointSpriteBase, expected.pointSprites);
    EXPECT_EQ(chip.programInstructions, expected.instructions);
    EXPECT_EQ(chip.rsBlockRegister, expected.rasterBlock);
    EXPECT_EQ(chip.shadow[REG_VAP_CONTROL], expected.engine);
    EXPECT_EQ(chip.shadow[REG_VAP_LIMITS], expected.limits);
  }
}

// Without a vertex engine, the CPU transforms, and the renderer string says so.
TEST(ChipSettings, UseSoftwareTransformWithoutAnEngine) {
  for (const bool engine : {true, false}) {
    DrawingContext context;
    context->options.hardwareTransform = true;
    __glDevice->asic.support[SUPPORT_TRANSFORM] = engine;
    __TavikChipSpecificSettings(context.get());
    EXPECT_EQ(context->options.hardwareTransform, engine);
    __TavikBuildRendererString(context.get());
    EXPECT_EQ(std::strstr(context->misc.renderer, " SW TCL") != nullptr, !engine);
  }
}

TEST(ChipSettings, SoftwareRenderingEmitsNoPackets) {
  DrawingContext context;
  __TavikFlushCaches(context.get());
  __TavikInvalidateCaches(context.get());
  EXPECT_EQ(registerWrites(context.run()), (std::vector<RegisterWrite>{{REG_COLOR_CACHE, COLOR_CACHE_FLUSH},
                                                                       {REG_DEPTH_CACHE, DEPTH_CACHE_FLUSH},
                                                                       {REG_COLOR_CACHE, COLOR_CACHE_INVALIDATE},
                                                                       {REG_DEPTH_CACHE, DEPTH_CACHE_INVALIDATE}}));
  context->options.softwareRendering = true;
  __TavikFlushCaches(context.get());
  __TavikInvalidateCaches(context.get());
  EXPECT_TRUE(context.run().empty());
}

}  // namespace
