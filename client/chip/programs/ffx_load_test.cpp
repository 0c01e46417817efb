// Loading of fixed-function programs: what the context writes, and which vertices the engine then computes.
#include "client/chip/programs/ffx_load.h"

#include "client/chip/buffers/drawing_context.h"
#include "client/context/chip/hook_routines.h"
#include "client/context/chip/transform_path.h"
#include "client/shaders/vertex/engine_registers.h"
#include "client/shaders/vertex/ffx.h"
#include "client/shaders/vertex/ffx_cache.h"
#include "platform/chip/vertex_unit_state.h"

namespace {

struct FixedFunctionLoading : testing::Test {
  FixedFunctionLoading() {
    __glInitTransformState(context.get());
    context->chip.adjustPixelShaderInput = nullptr;
    context.run();
  }
  ~FixedFunctionLoading() override { freeTransformState(context.get()); }

  // Makes a program with this many instructions and constants; the last instruction writes the position.
  FfxCacheEntry* make(std::uint32_t instructions, std::uint32_t constants) {
    FfxVertexState state = {};
    state.parts = ++made_;
    FfxProgram* program = FFX_StartProgram(context.get(), FFX_HARDWARE, state);
    const FfxSource a = {PVS_SRC_INPUT, 0, {0, 1, 2, 3}, {}};
    for (std::uint32_t i = 0; i < instructions; ++i)
      __TavikTCLFFXOpcodeMove(program, {PVS_DST_OUTPUT, 0, {true, true, true, true}}, a, a, a);
    FfxCacheEntry* entry = __ZOXTCLFFXAddCachedProgram(context.get(), &state, program, 1, 1, constants, nullptr, 0);
    entry->positionInstruction = entry->lastInputInstruction = instructions - 1;
    return entry;
  }
  std::size_t load(FfxCacheEntry* entry) {
    __TavikLoadProgram(context.get(), entry);
    return context.run().size();
  }

  DrawingContext context;
  ProgramMemory& memory = context->chipContext.programMemory;

 private:
  std::uint8_t made_ = 0;
};

// Next to shaders as long as both fit, then alone, then over the null program too.
TEST_F(FixedFunctionLoading, SharesTheMemory) {
  const struct {
    std::uint32_t instructions, constants, mode, start;
    bool shadersLost, nullProgramLost;
  } cases[] = {{100, 10, 0, 128, false, false}, {126, 128, 0, 128, false, false}, {100, 129, 1, 0, true, false},
               {127, 10, 1, 0, true, false},    {254, 10, 1, 0, true, false},     {255, 10, 2, 0, true, true}};
  for (const auto& [instructions, constants, mode, start, shadersLost, nullProgramLost] : cases) {
    SCOPED_TRACE(instructions);
    memory = {.mode = 0, .fixedFunctionLost = true};
    FfxCacheEntry* entry = make(instructions, constants);
    load(entry);
    EXPECT_EQ(memory.mode, mode);
    EXPECT_EQ(memory.shadersLost, shadersLost);
    EXPECT_EQ(memory.nullProgramLost, nullProgramLost);
    const std::uint32_t last = start + instructions - 1;
    EXPECT_EQ(context.chip.readRegister(REG_CODE_CONTROL_0), codeControl0(start, last, last));
    EXPECT_EQ(context.chip.vertex->instructions[last][0], entry->program->instructions[0].word[0]);
    // A program that has its own part of the memory stays loaded.
    EXPECT_EQ(memory.fixedFunctionLost, mode != 0);
    EXPECT_EQ(load(entry) < 20, mode == 0);
  }
}

TEST_F(FixedFunctionLoading, NullProgram) {
  for (const bool lost : {true, false}) {
    for (const std::uint32_t mode : {0u, 2u}) {
      memory = {.mode = mode, .nullProgramLost = lost};
      std::uint32_t words[19];
      EXPECT_EQ(__TavikTCLFFXProgramNullShader(context.get(), words) - words, lost ? 19 : 6);
      EXPECT_EQ(memory.nullProgramLost, lost && mode == 2);
      EXPECT_EQ(memory.fixedFunctionLost, lost && mode == 2);
      EXPECT_TRUE(context.chip.execute({words, lost ? 19u : 6u}));
    }
  }
  const std::uint32_t range = context.chip.readRegister(REG_CODE_CONTROL_0);
  const auto run = chip::runVertexProgram(
      std::span(context.chip.vertex->instructions).subspan(firstInstruction(range), 2), context.chip.vertex->constants,
      std::vector<chip::Vector>{{1, 2, 3, 4}, {5, 6, 7, 8}}, context.chip.generation);
  EXPECT_EQ(run.outputs[0], (chip::Vector{1, 2, 3, 4}));
  EXPECT_EQ(run.outputs[1], (chip::Vector{5, 6, 7, 8}));
  // After the driver's own drawing, the context's program is loaded again.
  FfxCacheEntry* entry = make(3, 0);
  context->vertexPrograms.ffx.cache.current = entry;
  __ZOXTCLWriteFFXData(context.get());
  EXPECT_TRUE(context.run().empty());
  __ZOXTCLFFXRestoreShader(context.get());
  EXPECT_FALSE(context.run().empty());
}

}  // namespace
