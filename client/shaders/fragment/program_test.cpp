// Fragment program records: from IL tokens to the packets that load the program.
#include "client/shaders/fragment/program.h"

#include <gtest/gtest.h>

#include "client/context/chip/pixel_shader_state.h"
#include "client/context/shaders/pixel_shader.h"
#include "client/shaders/fragment/optimiser/optimiser_lockstep.h"
#include "client/shaders/il/text.h"
#include "client/testing/test_context.h"
#include "platform/chip/pixel_unit_state.h"

namespace {

// Assembles small IL programs, compiles them and activates them in a test context, then looks at
// the record, the context's pixel shader state and the packets that result. The helpers hold the
// common path: `record` turns text into a token stream inside a new record, `compile` translates
// that same stream, and the tests activate the record themselves. Records come from the context's
// allocator and belong to the test, so each test ends by passing its own to
// __TavikFPDestroyPrivateData. The fixture's constructor and destructor set up and take down the
// shader state around that.
class FragmentRecord : public ::testing::Test {
 protected:
  FragmentRecord() {
    context->chipContext.rsBlockRegister = REG_RASTER_BLOCK;
    __TavikPixelShaderInitialize(context.get());
  }
  // The body runs before the member `context` is destroyed, so the context is still whole while
  // its shaders are freed.
  ~FragmentRecord() override {
    __TavikDeleteAllUSProgs(context.get());
    __glZOXDestroyInternalShaders(context.get());
    __TavikPixelShaderDestroy(context.get());
  }

  // The tokens are appended one by one to the stream in the record itself, which is why `compile`
  // needs no other argument.
  ProgramPrivateData* record(const std::string& text) {
    auto* made =
        static_cast<ProgramPrivateData*>(context->imports.calloc(1, __TavikProgramPrivateDataSize(context.get())));
    for (const std::uint32_t token : ilAssemble(text)) ilAppend(made->stream, context.get(), token);
    return made;
  }
  int compile(ProgramPrivateData* record) {
    return __TavikCompileILProgram(context.get(), nullptr, record, &record->stream);
  }

  PixelShaderState& state() { return *context->chipContext.pixelShader; }

  TestContext context;
};

// Each of the three phases has 13 texture reads and 13 + 30 multiply-adds, which makes 39 reads
// and 129 multiply-adds in the whole text, just above the limits of 32 and 128 checked below. Each
// phase reads its textures into r1 to r13 again, after the arithmetic of the phase before.
TEST_F(FragmentRecord, LongProgramsUseSeveralBanks) {
  std::string text = "fragment|dcl#1ff t0|dclsampler#a00|mov r0, t0|";
  for (int phase = 0; phase < 3; ++phase) {
    for (int i = 1; i < 14; ++i) text += "tex r" + std::to_string(i) + ", t0|";
    for (int i = 1; i < 14; ++i) text += "mad r0, r0, c" + std::to_string(i) + ", r" + std::to_string(i) + "|";
    for (int i = 0; i < 30; ++i) text += "mad r0, r0, c0, c" + std::to_string(i % 9) + "|";
  }
  FragmentInputs inputs = {};
  inputs.texCoords[0] = {0.5f, 0.25f, 2, 1};
  for (unsigned i = 0; i < 16; ++i) inputs.constants[i] = {0.5f, -0.25f, 0.125f * static_cast<float>(i), 0.75f};

  ProgramPrivateData* program = record(text + "mov out0, r0|end");
  RecordRunner runner(context.get(), program->stream.program(), chip::Generation::ferron, program);
  context->fragmentPrograms.optimiserFlags = 1;
  ASSERT_EQ(compile(program), 0);
  EXPECT_GT(program->native.aluInstructions, 128u);
  EXPECT_GT(program->native.texInstructions, 32u);

  // The emitter returns the new end of the packets, so the distance from the start is the number
  // of words written. The buffer is cut to that length because the chip model executes the whole
  // vector.
  std::vector<std::uint32_t> packets(8192);
  packets.resize(static_cast<std::size_t>(
      __TavikEmitPixelShaderRegisters(packets.data(), &program->shader.layout[LAYOUT_PLAIN], 1) - packets.data()));
  std::vector<std::byte> memory(1 << 20);
  chip::Chip ferron({.deviceId = 0x4A49, .videoMemory = memory, .threads = 1});
  ASSERT_TRUE(ferron.execute(packets));
  const auto decoded = chip::decodeFragmentProgram(ferron.registers, ferron.pixel->programs, ferron.generation);
  // Compares two independent routes with the same inputs: the IL interpreted directly, and the
  // program decoded from the registers after the packets were executed. The tolerance leaves room
  // for rounding.
  EXPECT_EQ(difference(interpret(context.get(), program->stream.program(), inputs), runner.run(decoded, inputs), 1e-3),
            "");
  __TavikFPDestroyPrivateData(context.get(), program);
}

// `broken` writes only a temporary and never out0, so its tokens are refused with -2. `branching`
// is refused with -1 because of its `if`. Activating the refused program must leave the good one
// current, and emitting its layout must write nothing, so the returned end equals the start.
TEST_F(FragmentRecord, RejectedProgramsChangeNothing) {
  ProgramPrivateData* good = record("fragment|mov out0, c0|end");
  EXPECT_EQ(compile(good), 0);
  __TavikActivateILProgram(context.get(), good);
  ASSERT_EQ(state().current, &good->shader);

  ProgramPrivateData* broken = record("fragment|mov r0, c0|end");
  ProgramPrivateData* branching = record("fragment|if c0|endif|mov out0, c0|end");
  EXPECT_EQ(compile(broken), -2);
  EXPECT_EQ(compile(branching), -1);
  EXPECT_FALSE(branching->native.underLimits);
  __TavikActivateILProgram(context.get(), branching);
  EXPECT_EQ(state().current, &good->shader);
  std::uint32_t packet;
  EXPECT_EQ(__TavikEmitPixelShaderRegisters(&packet, &branching->shader.layout[LAYOUT_PLAIN], 0), &packet);

  // `good` is still current when it is freed, so freeing it must also take it out of the state,
  // which would otherwise point to freed memory.
  for (ProgramPrivateData* program : {good, broken, branching}) __TavikFPDestroyPrivateData(context.get(), program);
  EXPECT_EQ(state().current, state().cache.shaders[0].get());  // fixed function again
  EXPECT_EQ(state().currentProgram, nullptr);
}

// The program reads the window position, whose constants depend on the viewport. Packet growth
// shows whether an activation loaded anything: the first does, a repeated one does not, and a new
// viewport width causes exactly one more load.
TEST_F(FragmentRecord, ConstantsAreReloadedOnlyWhenStateChanges) {
  ProgramPrivateData* program = record("fragment|dcl#3ff wpos0|mov out0, wpos0|end");
  ASSERT_EQ(compile(program), 0);
  const auto activate = [&] {
    const std::size_t before = context.packets().size();
    __TavikActivateILProgram(context.get(), program);
    return context.packets().size() > before;
  };
  EXPECT_TRUE(activate());
  EXPECT_FALSE(activate());
  context->attribs.viewport.width = 300;
  EXPECT_TRUE(activate());
  EXPECT_FALSE(activate());
  __TavikFPDestroyPrivateData(context.get(), program);
}

// While no shader is current, changes of the vertex format do not update its input routing.
TEST_F(FragmentRecord, UpdatesInputRoutingIfNoShaderWasCurrent) {
  // The hook's lambda captures nothing, so its counter has to be static. It is reset here because
  // a static keeps its value when the test is repeated in one process.
  static int looked;
  looked = 0;
  context->chip.adjustPixelShaderInput = [](ContextRecord*, int) -> std::uint32_t { return ++looked, 0; };
  ProgramPrivateData* program = record("fragment|dcl#1ff t1|mov out0, t1|end");
  ASSERT_EQ(compile(program), 0);
  // The second activation finds its shader current and does not look at the routing again. Before
  // the third one the current shader is cleared, so the count goes up to 2.
  for (int expected : {1, 1, 2}) {
    if (expected == 2) state().current = nullptr;
    __TavikActivateILProgram(context.get(), program);
    EXPECT_EQ(looked, expected);
  }
  __TavikFPDestroyPrivateData(context.get(), program);
}

// Both layouts share the one `scan` of the record, so translating the stippled layout later must
// give c3 and c20 the registers they already had. Otherwise constants loaded for one layout would
// be wrong for the other.
TEST_F(FragmentRecord, StippledLayoutKeepsConstantNumbersAndFog) {
  ProgramPrivateData* program = record("fragment|dcl#1ff fog0|mov r0, c20|mul out0, r0, c3|end");
  ASSERT_EQ(compile(program), 0);
  const std::uint16_t third = program->scan.constantRegister[3], twentieth = program->scan.constantRegister[20];
  EXPECT_EQ(third, neutralConstant + 3);
  // Set after compilation, so that the fog mode found in `work` at the end shows that the later
  // translation took its options from the record.
  program->options |= FS_FOG_EXP;  // as for a program with OPTION ARB_fog_exp
  state().stippled = true;
  context->chipContext.stippleUnit = 2;
  __TavikActivateILProgram(context.get(), program);
  EXPECT_GT(program->shader.layout[LAYOUT_STIPPLED].aluCount, 0u);
  EXPECT_GT(program->shader.layout[LAYOUT_PLAIN].aluCount, 0u);
  EXPECT_EQ(program->work.fogMode, FS_FOG_EXP);
  EXPECT_EQ(program->scan.constantRegister[3], third);
  EXPECT_EQ(program->scan.constantRegister[20], twentieth);
  __TavikFPDestroyPrivateData(context.get(), program);
}

}  // namespace
