// Operands and source slots of instructions in the second optimiser's graph.
#include <gtest/gtest.h>

#include "client/shaders/fragment/optimiser/pso2_graph.h"

namespace {

// Reads x, y and z in order. Combined with a slot bit it forms a complete select.
constexpr std::uint32_t xyz = pso2Read(7, PSO2_XYZ);

TEST(Pso2Operands, ShareThePortsOfAPair) {
  // Three different registers fill all three RGB ports.
  PSO2Instruction rgb = {.opcode = PSO2_MAD, .select = {1 | xyz, 2 | xyz, 4 | xyz}, .constantRef = {3, 4, 5}};
  // The only register operand reads w, so it takes an alpha port and leaves the RGB ports alone.
  PSO2Instruction alpha = {.opcode = PSO2_MAD, .select = {1 | pso2Replicate(3), pso2One, pso2Zero}, .constantRef = {6}};
  std::uint16_t rgbPorts[3], alphaPorts[3];
  ASSERT_TRUE(PSO2IAllocateSources(&rgb, &alpha, rgbPorts, alphaPorts));
  EXPECT_EQ(rgbPorts[2], 5);
  EXPECT_EQ(alphaPorts[0], 6);
  EXPECT_EQ(alphaPorts[1], neutralUnusedSource);
  alpha.select[0] = 1 | pso2Replicate(0);  // a fourth register for the RGB ports
  EXPECT_FALSE(PSO2IAllocateSources(&rgb, &alpha, rgbPorts, alphaPorts));
}

TEST(Pso2Operands, KeepInputsOfThePresubtractUnit) {
  PSO2Instruction a = {}, b = {}, c = {};
  // (b - a) a + c
  PSO2Instruction i = {.opcode = PSO2_MAD, .select = {xyz | pso2Presub, 1 | xyz, 4 | xyz}};
  // This assignment replaces all flags, including the bits that mark occupied slots, so it must
  // come before the sources are set.
  i.flags = pso2RgbPresub | NEUTRAL_B_MINUS_A << 4;
  PSO2Instruction* sources[] = {&a, &b, &c};
  for (unsigned slot = 0; slot < 3; ++slot) pso2SetSource(i, slot, sources[slot]);
  // Operands and the presubtract unit together read slots 0, 1 and 2.
  EXPECT_EQ(PSO2IFindFreeSrcInput(&i), 3);
  // Operand 1 reads slot 0, which the presubtract unit also reads.
  PSO2IClearSelInput(&i, 1);
  EXPECT_EQ(i.source[0], &a);  // the presubtract unit still reads it
  PSO2IClearSelInput(&i, 2);
  EXPECT_FALSE(pso2Has(i, 2));
  EXPECT_EQ(PSO2IFindFreeSrcInput(&i), 2);

  const PSO2Instruction other = {
      .opcode = PSO2_MAD, .select = {2 | xyz}, .modifier = {NEUTRAL_NEGATE}, .constantRef = {0, neutralConstant + 9}};
  ASSERT_TRUE(PSO2ICopySelInput(&other, 0, &i, 1));
  // The constant came from slot 1 and lands in slot 2, so only the slot bit changes.
  EXPECT_EQ(i.select[1], 4 | xyz);
  EXPECT_EQ(i.modifier[1], NEUTRAL_NEGATE);
  // After the swap the operand must follow its constant to slot 3.
  PSO2ISrcSwap(&i, 2, 3);
  EXPECT_EQ(i.constantRef[PSO2ISrcInput(&i, 1)], neutralConstant + 9);
  EXPECT_EQ(PSO2ISrcInput(&i, 1), 3);
}

TEST(Pso2Operands, PowersOfTwo) {
  const KnownConstants constants = {
      .mask = 7, .value = {{0.25f, 0.25f, 0.25f, 0.25f}, {0.25f, -0.25f, 0.25f, 0.25f}, {-8, -8, -8, 3}}};
  PSO2Context context = {};
  context.constants = &constants;
  PSO2Instruction i = {.opcode = PSO2_MAD,
                       .select = {1 | pso2Read(15, PSO2_XYZ), 2 | pso2Read(15, PSO2_XYZ), 4 | xyz},
                       .constantRef = {neutralConstant, neutralConstant + 1, neutralConstant + 2}};
  int shift = 0;
  EXPECT_EQ(PSO2IConstantShifts(&context, &i, 0, &shift), 1);
  EXPECT_EQ(shift, -2);
  // The y channel has the opposite sign, so the four channels share no common value.
  EXPECT_EQ(PSO2IConstantShifts(&context, &i, 1, &shift), 0);
  EXPECT_EQ(PSO2IConstantShifts(&context, &i, 2, &shift), -1);  // the w that differs is not read
  EXPECT_EQ(shift, 3);
  // Each shift from -3 to 3 must survive the conversion to a code and back.
  for (int power = -3; power <= 3; ++power) {
    i.writeControl = static_cast<std::uint8_t>(PSO2IShiftsToOMOD(power));
    EXPECT_EQ(PSO2IOutputShifts(&i), power);
  }
}

}  // namespace
