// Optimised programs must compute the same results.
#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <random>
#include <sstream>
#include <vector>

#include "client/shaders/fragment/microcode/image_format.h"
#include "client/shaders/fragment/optimiser/optimiser_lockstep.h"
#include "client/shaders/fragment/optimiser/pso2.h"
#include "client/shaders/il/text.h"
#include "client/testing/test_context.h"

namespace {

using Code = std::vector<NeutralInstruction>;

constexpr unsigned registers = 6;

KnownConstants makeConstants() {
  // Slots 0 to 3 are known to the optimiser; the tester makes up the others.
  KnownConstants known = {.mask = 15};
  constexpr float values[4][4] = {{2, 2, 2, 2}, {0, 1, 0.5f, -1}, {0.25f, 3, 2, 2}, {-0.5f, -0.5f, 1, 0}};
  std::copy_n(&values[0][0], 16, &known.value[0][0]);
  return known;
}
const KnownConstants constants = makeConstants();

// Random programs, in which the patterns that the passes look for are frequent.
class RandomPairs {
 public:
  explicit RandomPairs(std::uint32_t seed) : random_(seed) {}

  Code make() {
    Code code(1);
    for (unsigned i = 0; i < 4; ++i) {
      NeutralInstruction& slot = code.emplace_back();
      slot.input = {.kind = NEUTRAL_INPUT,
                    .routeTexDest = static_cast<std::uint16_t>(i),
                    .routeColorDest = static_cast<std::uint16_t>(4 + i),
                    .routeTexSet = static_cast<std::uint8_t>(i),
                    .routeTexEnable = 1,
                    .routeColor = static_cast<std::uint8_t>(i),
                    .routeColorMode = i < 2};
    }
    for (unsigned count = 2 + below(12); count--;) {
      const unsigned kind = below(20);
      NeutralInstruction& slot = code.emplace_back();
      if (kind > 2)
        slot.alu = pair();
      else
        slot.tex = {.kind = NEUTRAL_TEXTURE,
                    .texDst = kind ? reg() : std::uint16_t{0},
                    .texCoord = reg(),
                    .texUnit = static_cast<std::uint8_t>(kind ? below(4) : 0),
                    .texOp = static_cast<std::uint8_t>(kind ? 1 + 2 * below(2) : 2u)};
    }
    for (unsigned i = 0; i < 4; ++i) {
      NeutralInstruction& slot = code.emplace_back();
      slot.alu = move(static_cast<std::uint16_t>(i));
      slot.alu.rgbOutMask = below(4) ? 7 : 1 + 2 * below(3);
      slot.alu.alphaOut = below(4) != 0;
      slot.alu.rgbTarget = slot.alu.alphaTarget = static_cast<std::uint8_t>(i);
    }
    return code;
  }

 private:
  unsigned below(unsigned n) { return static_cast<unsigned>(random_() % n); }
  std::uint8_t small(unsigned n) { return static_cast<std::uint8_t>(below(n)); }
  std::uint16_t reg() { return static_cast<std::uint16_t>(below(registers)); }
  std::uint16_t source() { return below(3) ? reg() : static_cast<std::uint16_t>(neutralConstant + below(6)); }

  static NeutralAlu move(std::uint16_t from) {
    NeutralAlu p = {.kind = NEUTRAL_ALU,
                    .rgbSrc = {from, neutralConstant, neutralConstant},
                    .alphaSrc = {from, neutralConstant, neutralConstant}};
    constexpr std::uint8_t rgb[] = {NEUTRAL_RGB_XYZ, NEUTRAL_RGB_ONE, NEUTRAL_RGB_ZERO},
                           alpha[] = {NEUTRAL_ALPHA_W, NEUTRAL_ALPHA_ONE, NEUTRAL_ALPHA_ZERO};
    std::copy_n(rgb, 3, p.rgbArg);
    std::copy_n(alpha, 3, p.alphaArg);
    return p;
  }

  NeutralAlu pair() {
    NeutralAlu p = move(source());
    const bool rgb = below(4), alpha = !rgb || below(3);
    p.rgbDst = reg();
    p.alphaDst = below(2) ? p.rgbDst : reg();
    if (rgb) p.rgbWriteMask = below(2) ? 7 : 1 + small(7);
    if (alpha) p.alphaWrite = 1;
    if (!below(10)) p.rgbOutMask = small(8), p.rgbTarget = small(4);
    if (!below(10)) p.alphaOut = 1, p.alphaTarget = small(4);
    if (!below(20)) p.depthOut = 1;
    p.rgbScale = below(4) ? 0 : 1 + small(6);
    p.alphaScale = below(4) ? 0 : 1 + small(6);
    p.rgbClamp = !below(4);
    p.alphaClamp = !below(4);
    switch (below(8)) {
      case 0:
        return p;
      case 1:  // 2a - 1, and 1 - 2a and 1 - a of any channel
        p.rgbSrc[1] = p.alphaSrc[1] = neutralConstant + (below(4) ? 0 : 2);
        p.rgbArg[1] = 4;
        p.alphaArg[1] = NEUTRAL_ALPHA_W + 1;
        p.rgbArg[2] = NEUTRAL_RGB_ONE;
        p.alphaArg[2] = NEUTRAL_ALPHA_ONE;
        p.rgbMod[2] = p.alphaMod[2] = NEUTRAL_NEGATE;
        p.rgbScale = p.alphaScale = p.rgbClamp = p.alphaClamp = 0;
        if (below(2)) return p;
        p.rgbMod[0] = p.alphaMod[0] = NEUTRAL_NEGATE;
        p.rgbMod[2] = p.alphaMod[2] = 0;
        if (below(2)) p.rgbArg[1] = NEUTRAL_RGB_ONE, p.alphaArg[1] = NEUTRAL_ALPHA_ONE;
        if (below(2)) p.rgbArg[0] = small(4), p.alphaArg[0] = small(3);
        return p;
      case 2:  // sums and products
        p.rgbSrc[1] = p.alphaSrc[1] = source();
        p.rgbArg[1 + below(2)] = 4;
        p.alphaArg[1 + below(2)] = NEUTRAL_ALPHA_W + 1;
        if (!below(3)) p.rgbArg[1] = 5 + small(3), p.alphaArg[1] = 3 + small(3);
        return p;
      case 3:  // a scalar for all channels
        p.alphaOp = NEUTRAL_ALPHA_EX2 + small(4);
        p.alphaArg[0] = small(12);
        p.rgbOp = NEUTRAL_RGB_REP;
        p.alphaClamp = p.rgbClamp = 1;
        fillSources(p);
        return p;
      default:
        break;
    }
    fillSources(p);
    for (unsigned i = 0; i < 3; ++i) {
      p.rgbArg[i] = small(below(2) ? 32 : 12);
      p.alphaArg[i] = small(below(2) ? 19 : 12);
      p.rgbMod[i] = below(2) ? 0 : small(4);
      p.alphaMod[i] = below(2) ? 0 : small(4);
    }
    p.rgbPresub = small(4);
    p.alphaPresub = small(4);
    constexpr std::uint8_t ops[] = {0, 0, 0, 0, 1, 1, 2, 2, 3, 4, 5, 7, 8, 9}, alphas[] = {0, 0, 0, 2, 3, 5, 6, 7};
    p.rgbOp = ops[below(std::size(ops))];
    p.alphaOp = alphas[below(std::size(alphas))];
    if (p.rgbOp >= 1 && p.rgbOp <= 3 && below(2)) p.alphaOp = NEUTRAL_ALPHA_DP;
    return p;
  }
  void fillSources(NeutralAlu& p) {
    for (unsigned i = 0; i < 3; ++i) {
      p.rgbSrc[i] = source();
      p.alphaSrc[i] = below(2) ? p.rgbSrc[i] : source();
    }
  }

  std::mt19937 random_;
};

std::string text(const Code& code) {
  std::ostringstream out;
  const auto reg = [](std::uint16_t r) { return (r & neutralConstant ? "c" : "r") + std::to_string(r & 0x7FFF); };
  for (std::size_t n = 1; n < code.size(); ++n) {
    const NeutralInstruction& slot = code[n];
    if (slot.kind == NEUTRAL_INPUT) {
      out << "in tex" << +slot.input.routeTexSet << (slot.input.routeTexEnable ? ">" : "-") << slot.input.routeTexDest
          << " col" << +slot.input.routeColor << (slot.input.routeColorMode ? ">" : "-") << slot.input.routeColorDest;
    } else if (slot.kind == NEUTRAL_TEXTURE) {
      out << "tex op" << +slot.tex.texOp << " " << reg(slot.tex.texDst) << ", " << reg(slot.tex.texCoord) << " mask "
          << +slot.tex.texNoWrite;
    } else {
      const NeutralAlu& p = slot.alu;
      const auto half = [&](bool a, const char* name, unsigned op, const std::uint16_t(&s)[3],
                            const std::uint8_t(&arg)[3], const std::uint8_t(&mod)[3], unsigned presub, unsigned scale,
                            unsigned clamp) {
        out << name << op << " (";
        for (unsigned i = 0; i < 3; ++i) {
          const NeutralArgument& g = a ? neutralAlphaArguments[arg[i]] : neutralRgbArguments[arg[i]];
          out << (mod[i] & 1 ? "-" : "") << (mod[i] & 2 ? "|" : "") << "s" << +g.slot << ".";
          for (unsigned c = 0; c < (a ? 1 : 3); ++c) out << "xyzw0h1"[g.channel[c]];
          out << (i < 2 ? ", " : ")");
        }
        out << " x" << neutralScales[scale] << (clamp ? " sat" : "") << " presub" << presub << " [" << reg(s[0]) << " "
            << reg(s[1]) << " " << reg(s[2]) << "] ";
      };
      out << reg(p.rgbDst) << "/" << +p.rgbWriteMask << " o" << +p.rgbTarget << "/" << +p.rgbOutMask;
      half(false, " = rgb", p.rgbOp, p.rgbSrc, p.rgbArg, p.rgbMod, p.rgbPresub, p.rgbScale, p.rgbClamp);
      out << reg(p.alphaDst) << "/" << +p.alphaWrite << " o" << +p.alphaTarget << "/" << +p.alphaOut << +p.depthOut;
      half(true, " = alpha", p.alphaOp, p.alphaSrc, p.alphaArg, p.alphaMod, p.alphaPresub, p.alphaScale, p.alphaClamp);
    }
    out << "\n";
  }
  return out.str();
}

class Optimiser : public ::testing::Test {
 protected:
  Optimiser() { tavikPSOptCreate_EXP(std::malloc, std::free, &context); }
  ~Optimiser() override { EXPECT_EQ(tavikPSOptDestroy(context), 0u); }

  std::uint32_t optimise(std::uint32_t flags, Code& code) {
    code[0].header.count = static_cast<std::uint32_t>(code.size() - 1);
    NeutralInstruction* result = nullptr;
    const std::uint32_t error = tavikPSOptOptimizer(flags, code.data(), &result, &constants, &ferronLimits, context);
    if (!error) code.assign(result, result + result->header.count + 1);
    std::free(result);
    return error;
  }
  TesterResult run(Code code) {
    TesterResult result = {};
    code[0].header.count = static_cast<std::uint32_t>(code.size() - 1);
    EXPECT_TRUE(PSO2TesterRunShader(code.data(), &constants, 0.5f, &result, state.get(), sizeof *state));
    return result;
  }
  // Describes what is wrong with the optimised program; empty: nothing.
  std::string check(std::uint32_t flags, const Code& code) {
    const TesterResult before = run(code);
    for (const auto& target : before.output)
      for (const double v : target)
        if (!(std::fabs(v) < 1e6)) return {};
    ++compared;
    Code after = code;
    if (const std::uint32_t error = optimise(flags, after)) return error == PSOPT_NOTHING_LEFT ? "" : "refused";
    const std::string found = difference(before, run(after));
    return found.empty() ? found : found + "in\n" + text(after);
  }
  static std::string difference(const TesterResult& before, const TesterResult& after) {
    for (unsigned i = 0; i < 4; ++i)
      for (unsigned c = 0; c < 4; ++c) {
        const double a = before.output[i][c], b = after.output[i][c];
        if (!(std::fabs(a - b) <= 1e-6 * std::fmax(1, std::fabs(a))))
          return "output " + std::to_string(i) + "." + "xyzw"[c] + " " + std::to_string(a) + " became " +
                 std::to_string(b) + " ";
      }
    return {};
  }

  int compared = 0;
  PSOptContext* context = nullptr;
  std::unique_ptr<TesterState> state = std::make_unique<TesterState>();
};

TEST_F(Optimiser, RandomPairsWithEveryFlag) {
  std::vector<std::uint32_t> flags = {0x3FF, 0x7FF, 0x107FF};
  for (std::uint32_t bit = 1; bit <= 0x400; bit <<= 1) flags.push_back(bit | (bit == 4 ? 0x10 : 0));
  std::mt19937 seeds(5);
  int failures = 0;
  for (int i = 0; i < 2000 && failures < 3; ++i) {
    const std::uint32_t seed = static_cast<std::uint32_t>(seeds());
    Code code = RandomPairs(seed).make();
    for (const std::uint32_t f : flags) {
      if (check(f, code).empty()) continue;
      for (std::size_t at = code.size(); --at > 4;) {
        Code fewer = code;
        fewer.erase(fewer.begin() + static_cast<std::ptrdiff_t>(at));
        if (!check(f, fewer).empty()) code = fewer;
      }
      ADD_FAILURE() << "seed " << seed << ", flags " << std::hex << f << ": " << check(f, code) << "from\n"
                    << text(code);
      ++failures;
      break;
    }
  }
  EXPECT_GT(compared, 15000);
}

TEST_F(Optimiser, SecondOptimiserComputesTheSame) {
  constexpr std::uint32_t capacity = 256;
  std::vector<std::byte> area(PSO2QueryContextSize(capacity), std::byte{0xA5});
  std::mt19937 seeds(9);
  int refusals = 0;
  int failures = 0;
  for (int i = 0; i < 2000 && failures < 3; ++i) {
    const std::uint32_t seed = static_cast<std::uint32_t>(seeds());
    Code code = RandomPairs(seed).make();
    const auto second = [&](Code candidate) -> std::string {
      if (optimise(PSOPT_CLEAN, candidate)) return {};
      const TesterResult before = run(candidate);
      for (const auto& target : before.output)
        for (const double v : target)
          if (!(std::fabs(v) < 1e6)) return {};
      Code after(capacity);
      after[0].header.capacity = capacity;
      if (PSO2Optimise(candidate.data(), &constants, after.data(), area.data(), area.size(), capacity)) {
        ++refusals;
        return {};
      }
      after.resize(after[0].header.count + 1);
      const std::string found = difference(before, run(after));
      return found.empty() ? found : found + "from\n" + text(candidate) + "to\n" + text(after);
    };
    if (second(code).empty()) continue;
    for (std::size_t at = code.size(); --at > 4;) {
      Code fewer = code;
      fewer.erase(fewer.begin() + static_cast<std::ptrdiff_t>(at));
      if (!second(fewer).empty()) code = fewer;
    }
    ADD_FAILURE() << "seed " << seed << ": " << second(code);
    ++failures;
  }
  // It does not support some patterns, and the first optimiser's result is used then; they must be rare.
  EXPECT_LT(refusals, 50);
}

int allocationsLeft;

TEST(OptimiserContext, SurvivesFailedAllocations) {
  const auto allocate = [](std::size_t size) { return allocationsLeft-- > 0 ? std::malloc(size) : nullptr; };
  Code small = RandomPairs(1).make(), large = small;
  while (large.size() < 1000) large.insert(large.end(), small.begin() + 5, small.end());
  for (Code* code : {&small, &large}) (*code)[0].header.count = static_cast<std::uint32_t>(code->size() - 1);
  const auto optimise = [](const Code& code, PSOptContext* context) {
    NeutralInstruction* result = nullptr;
    const std::uint32_t error =
        tavikPSOptOptimizer(PSOPT_DEFAULT, code.data(), &result, &constants, &tavikLimits, context);
    std::free(result);
    return error;
  };
  for (int limit = 0;; ++limit) {
    allocationsLeft = limit;
    PSOptContext* context;
    if (tavikPSOptCreate_EXP(allocate, std::free, &context)) continue;
    const std::uint32_t error = optimise(large, context);
    allocationsLeft = 100;
    EXPECT_EQ(optimise(small, context), 0u) << limit;
    EXPECT_EQ(optimise(large, context), 0u) << limit;
    tavikPSOptDestroy(context);
    if (!error) break;
    EXPECT_EQ(error, PSOPT_NO_MEMORY);
  }
}

TEST_F(Optimiser, WritesOnlyWhatFitsTheCallersBuffer) {
  Code code = RandomPairs(1).make(), whole = code;
  code[0].header.count = static_cast<std::uint32_t>(code.size() - 1);
  ASSERT_EQ(optimise(PSOPT_DEFAULT, whole), 0u);
  for (const std::uint32_t missing : {1u, 0u}) {
    Code buffer(whole.size() - missing);
    buffer[0].header.capacity = static_cast<std::uint32_t>(buffer.size());
    NeutralInstruction* place = buffer.data();
    EXPECT_EQ(tavikPSOptOptimizer(PSOPT_DEFAULT, code.data(), &place, &constants, &ferronLimits, context),
              missing ? PSOPT_NO_MEMORY : 0u);
    EXPECT_EQ(buffer[0].header.count, missing ? 0 : whole.size() - 1);
    EXPECT_EQ(buffer[0].header.capacity, buffer.size());
  }
}

struct Image {
  InterpolatorBlock inputs = {};
  TavikMicrocodeImage words = {};

  TavikMicrocodeRecord record() {
    TavikMicrocodeRecord record = {.configuration = words.configuration,
                                   .size = words.size,
                                   .texture = words.texture,
                                   .rgbAddress = words.rgbAddress,
                                   .alphaAddress = words.alphaAddress,
                                   .rgb = words.rgb,
                                   .alpha = words.alpha};
    std::copy_n(words.level, 4, record.level);
    return record;
  }
  // False: the program is too large.
  bool pack(Code& code) {
    TavikMicrocodeRecord packed = record();
    if (tavikPSOptTavikPacker(code.data(), &inputs, &packed)) return false;
    words.configuration = packed.configuration;
    words.size = packed.size;
    std::copy_n(packed.level, 4, words.level);
    return true;
  }
  Code unpack(PSOptContext* context) {
    const TavikMicrocodeRecord packed = record();
    NeutralInstruction* back = nullptr;
    EXPECT_EQ(tavikPSOptUnpacker(&inputs, &packed, &back, context), 0u);
    const Code code(back, back + back->header.count + 1);
    std::free(back);
    return code;
  }
};

struct WideImage {
  ExtendedInterpolatorBlock inputs = {};
  ExtendedMicrocodeImage words = {};

  explicit WideImage(const Image& image) {
    inputs.control = image.inputs.control & 15;
    for (unsigned i = 0; i < 16; ++i)
      inputs.word[i] =
          static_cast<std::uint32_t>(packFields(ExtendedWords::input, TavikWords::readInput(image.inputs.word[i])));
    words.configuration = image.words.configuration;
    words.size = image.words.size;
    for (unsigned i = 0; i < TavikFormat::levelCount(image.words); ++i)
      words.level[8 - TavikFormat::levelCount(image.words) + i] =
          ExtendedFormat::levelWord(TavikFormat::levelOf(image.words, i));
    for (unsigned i = 0; i < 32; ++i)
      words.texture[i] = static_cast<std::uint32_t>(
          packFields(ExtendedWords::texture, TavikWords::readTexture(image.words.texture[i])));
    for (unsigned i = 0; i < 64; ++i) ExtendedWords::writePair(words, i, TavikWords::readPair(image.words, i));
  }
};

TEST_F(Optimiser, OptimisesMicrocodeImages) {
  int compared = 0;
  for (std::uint32_t seed = 0; seed < 100; ++seed) {
    SCOPED_TRACE(seed);
    Code code = RandomPairs(seed).make();
    if (optimise(PSOPT_CLEAN, code)) continue;
    const TesterResult expected = run(code);
    Image image;
    if (!image.pack(code)) continue;
    PSOptImageInfo before, after;
    EXPECT_EQ(tavikPixelShaderOptimizer(0, &image.inputs, &image.words, nullptr, nullptr, &before), 0u);
    EXPECT_EQ(before.pairs, code[0].header.aluSlots);
    EXPECT_EQ(before.textures, code[0].header.texCount);

    // Converted to the extended format and back, the image must be the same, and its optimised program must be
    // equivalent.
    WideImage wide(image);
    Image narrowed;
    ASSERT_EQ(tavikPSOptExpPack(&wide.inputs, &wide.words, &narrowed.inputs, &narrowed.words), 0u);
    EXPECT_EQ(std::memcmp(&narrowed, &image, sizeof image), 0);
    ASSERT_EQ(tavikPixelShaderOptimizer_EXP(PSOPT_DEFAULT, &wide.inputs, &wide.words, &constants, context, &after), 0u);
    EXPECT_LE(after.pairs, before.pairs);
    ASSERT_EQ(tavikPSOptExpPack(&wide.inputs, &wide.words, &narrowed.inputs, &narrowed.words), 0u);

    ASSERT_EQ(tavikPixelShaderOptimizer(PSOPT_DEFAULT, &image.inputs, &image.words, &constants, context, &after), 0u);
    EXPECT_LE(after.pairs, before.pairs);
    // Microcode does not say which channels a texture instruction reads, so the tester would read the others too.
    if (after.textures) continue;
    EXPECT_EQ(difference(expected, run(image.unpack(context))), "");
    EXPECT_EQ(difference(expected, run(narrowed.unpack(context))), "");
    ++compared;
  }
  EXPECT_GT(compared, 20);
}

TEST(ExtendedImage, ConvertsToTheFirstFormatIfSmallEnough) {
  Image image, packed;
  image.words.configuration = 0;
  WideImage wide(image);
  const auto pack = [&] { return tavikPSOptExpPack(&wide.inputs, &wide.words, &packed.inputs, &packed.words); };
  NeutralAlu pair = {.kind = NEUTRAL_ALU, .rgbSrc = {5, neutralConstant + 20, neutralUnusedSource}};
  ExtendedWords::writePair(wide.words, 0, pair);
  EXPECT_EQ(pack(), 0u);
  EXPECT_EQ(packed.words.rgbAddress[0] & 0xFFF, 52u << 6 | 5u);
  pair.rgbSrc[1] = neutralConstant + 40;
  ExtendedWords::writePair(wide.words, 0, pair);
  EXPECT_EQ(pack(), PSOPT_PACK_REGISTERS);
  wide.words.level[7] = ExtendedFormat::levelWord({.firstPair = 0, .pairs = 65});
  EXPECT_EQ(pack(), PSOPT_PACK_PAIRS);
  wide.words.configuration = 4;
  EXPECT_EQ(pack(), PSOPT_PACK_LEVELS);
  wide.inputs.control = 16;
  EXPECT_EQ(pack(), PSOPT_PACK_INPUTS);
}

// Number of pairs of short programs, after the clean-up alone and after the passes for their patterns.
TEST(OptimiserPasses, SavePairs) {
  struct Case {
    const char* body;
    std::uint32_t flags;
    unsigned before, after;
  };
  const Case cases[] = {
      {"mul r0, t0, t1|mov out0, r0", PSOPT_PROPAGATE, 2, 1},
      {"mul r0, t0, t1|add out0, r0, t2", PSOPT_PROPAGATE, 2, 1},
      {"rcp r0.x, t0.x|mul r1.xyz, t1, t2|mul out0.xyz, r1, r0.x", PSOPT_PAIR_NEIGHBOURS, 3, 3},
      {"rcp r0.x, t0.x|mul r1.xyz, t1, t2|mul out0.xyz, r1, r0.x", PSOPT_PAIR_NEIGHBOURS | PSOPT_SCALAR_TO_ALPHA, 3, 2},
      {"mul r0.xyz, t0, t1|add r0.xyz, r0, t2|rcp r0.w, t0.w|mov out0, r0", PSOPT_PAIR_NEIGHBOURS, 4, 3},
      {"mul r0.xyz, t0, t1|add r1.xyz, r0, t2|add r1.xyz, r1, r0|rcp r1.w, t0.w|mul out0, r1, t2", PSOPT_COISSUE, 5, 4},
      {"mul r0, t0, t1|add r0, r0, r0|mul out0, r0, t2", PSOPT_DOUBLING, 3, 3},
      {"mul r0, t0, t1|add r0, r0, r0|mul out0, r0, t2", PSOPT_DOUBLING | PSOPT_FORWARD_MOVES, 3, 2},
      {"mov r0.xyz, t0.x|mul out0.xyz, r0, t1", PSOPT_FORWARD_MOVES, 2, 1},
      {"def c9, 2, 2, 2, 2|mad r0, t0, c9, -c9.1|mul out0, r0, t1", PSOPT_SIGNED_EXPAND | PSOPT_KNOWN_CONSTANTS, 2, 1},
      {"sub r0, t0, t1|mad out0.xyz, r0, t2, t1", PSOPT_SECOND, 2, 1},
      {"sub r0, t0, t1|mad out0, r0, t2, t1", PSOPT_SECOND, 2, 1},
      {"mul r0, t0, t1|mul r1, t0, t1|rsq r2.w, t2.x|mad out0.xyz, r0, r1, r2.wwww", PSOPT_SECOND, 4, 2},
      {"def c9, 4, 4, 4, 4|mul r0, t0, c9|add out0.xyz, r0, t1", PSOPT_SECOND | PSOPT_KNOWN_CONSTANTS, 2, 1},
      {"sub r0.xyz, r0.1, t0|mul r1.xyz, r0, t1|mad out0.xyz, r1, r0, t2", PSOPT_SECOND, 3, 2},
      {"sub r0.x, r0.1, t0.w|mul out0, t1, r0.x", PSOPT_SECOND, 2, 1},
      {"sub r0, r0.1, t0|mul out0, t1, r0", PSOPT_SECOND, 2, 1},
      {"def c9, 0.5, 0.5, 0.5, 0.5|add r0, t0, t1|mul out0, r0, c9", PSOPT_SECOND | PSOPT_KNOWN_CONSTANTS, 2, 1},
      {"mul r0, t0, c0.xxxx|mul r0, r0, c1.xxxx|add out0, r0, t1", PSOPT_SECOND, 3, 2},
      {"mul r0.xyz, t0, t1|sub r1.xyz, r1.1, r0|mul r1.xyz, r1, t2|add out0.xyz, r0, r1", PSOPT_SECOND, 4, 2},
      {"add r0.xyz, t0, t0|mul r1.xyz, t1, t2|mad out0.xyz, r0, r1, t2", PSOPT_SECOND, 3, 2},
      {"dp3 r0.xyz, t0, t1|add r1.xyz, r0, r0|add r2.xyz, r0, t2|mul out0.xyz, r1, r2", PSOPT_SECOND, 4, 3},
  };
  TestContext context;
  for (const Case& c : cases) {
    const auto program = ilAssemble("fragment|dcl#1ff t0|dcl#1ff t1|dcl#1ff t2|" + std::string(c.body) + "|end");
    const auto pairs = [&](std::uint32_t flags) {
      context->fragmentPrograms.optimiserFlags = flags;
      const TranslatedProgram translated(context.get(), program, chip::Generation::tavik);
      EXPECT_EQ(translated.result, FS_OK);
      return translated.layout().aluCount;
    };
    EXPECT_EQ(pairs(PSOPT_CLEAN), c.before) << c.body;
    EXPECT_EQ(pairs(c.flags), c.after) << c.body << " with " << c.flags;
  }
}

}  // namespace
