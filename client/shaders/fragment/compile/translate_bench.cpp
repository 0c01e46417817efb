// Translation of typical fragment programs, compared with copying their tokens: first without optimisation, then with
// one more optimiser pass each time. The labels show the result: ALU pairs before and after the pass, texture
// instructions, levels (texture indirections), registers.
#include <benchmark/benchmark.h>

#include <cstring>
#include <memory>
#include <string>

#include "client/context/chip/register_fields.h"
#include "client/context/context.h"
#include "client/context/shaders/compiled.h"
#include "client/shaders/fragment/optimiser/psopt.h"
#include "client/shaders/il/text.h"
#include "client/testing/test_context.h"

namespace {

struct Program {
  const char* name;
  const char* text;
};
const Program programs[] = {
    {"modulated texture",
     "fragment|dcl#1ff t0|dcl#1ff col0|dclsampler#a00|tex r0, t0|mul r0, r0, col0|mov out0, r0|end"},
    // Diffuse and specular lighting with a normal map, and fog: 30 instructions
    {"bumped light",
     "fragment|dcl#1ff t0|dcl#1ff t1|dcl#1ff t2|dcl#1ff t3|dcl#1ff col0|dclsampler#a00|dclsampler#a01|dclsampler#a02|"
     "tex r0, t0|tex#1 r1, t0|mad r1.xyz, r1, c0.x, -c0.y|nrm r1.xyz, r1|nrm r2.xyz, t1|dp3 r3.x, r1, r2|"
     "max r3.x, r3.xxxx, c0.z|nrm r4.xyz, t2|add r5.xyz, r4, r2|nrm r5.xyz, r5|dp3 r5.x, r5, r1|"
     "max r5.x, r5.xxxx, c0.z|pow r5.x, r5.xxxx, c0.w|mul r6.xyz, r0, r3.xxxx|mul r6.xyz, r6, c1|"
     "mad r6.xyz, r5.xxxx, c2, r6|mad r6.xyz, r0, c3, r6|dp3 r7.x, t1, t1|rsq r7.y, r7.xxxx|rcp r7.z, r7.yyyy|"
     "mad r7.x, r7.zzzz, c4.x, c4.y|mul r6.xyz, r6, r7.xxxx|tex#2 r8, t3|mul r6.xyz, r6, r8|mov r6.w, r0|"
     "mul r6, r6, col0|sub r9.x^sat, c5.x, r7.zzzz|lrp r6.xyz, r9.xxxx, r6, c6|mov r10, r6|mov out0, r10|end"},
    {"box blur",
     "fragment|dcl#1ff t0|dclsampler#a00|add r0, t0, c0|add r1, t0, c1|add r2, t0, c2|add r3, t0, c3|tex r0, r0|"
     "tex r1, r1|tex r2, r2|tex r3, r3|add r0, r0, r1|add r2, r2, r3|add r0, r0, r2|mul r0, r0, c4.x|mov out0, r0|end"},
};

// Nearly the maximum length for Ferron.
std::string longProgram() {
  std::string text = "fragment|dcl#1ff t0|dcl#1ff t1|dclsampler#a00|tex r0, t0|mov r1, t1|mov r2, t0|";
  for (unsigned i = 0; i < 120; ++i) {
    const std::string a = std::to_string(i % 3), b = std::to_string((i + 1) % 3);
    text += "mad r" + a + ".xyz, r" + b + ", c0, r" + a + "|dp3 r3.x, r" + a + ", r" + b + "|rsq r3.w, r3.x|mul r" + b +
            ", r" + b + ", r3.wwww|";
  }
  return text + "mov out0, r0|end";
}

void copyTokens(benchmark::State& state) {
  const auto tokens = ilAssemble(programs[1].text);
  std::vector<std::uint32_t> copy(tokens.size());
  for (auto _ : state) {
    std::memcpy(copy.data(), tokens.data(), tokens.size() * sizeof(std::uint32_t));
    benchmark::DoNotOptimize(copy.data());
    benchmark::ClobberMemory();
  }
}
BENCHMARK(copyTokens)->Name("fragment program/copy its tokens");

class Translation {
 public:
  explicit Translation(const char* text) : tokens_(ilAssemble(text)) { context_->chipContext.flags = CHIP_FERRON; }
  ~Translation() { releaseMicrocode(*shader_); }

  const CompiledLayout* run(std::uint32_t flags) {
    context_->fragmentPrograms.optimiserFlags = flags;
    const FSTranslateRequest request = {.tokens = tokens_.data(),
                                        .tokenCount = static_cast<std::uint32_t>(tokens_.size()),
                                        .microcodeFormat = FS_FORMAT_TAVIK};
    const bool refused = __TranslateILtoTavikFS(context_.get(), scan_.get(), work_.get(), &request, shader_.get());
    return refused ? nullptr : &shader_->layout[LAYOUT_PLAIN];
  }

 private:
  TestContext context_;
  std::vector<std::uint32_t> tokens_;
  std::unique_ptr<FSScanState> scan_ = std::make_unique<FSScanState>();
  std::unique_ptr<FSTranslateState> work_ = std::make_unique<FSTranslateState>();
  std::unique_ptr<CompiledPixelShader> shader_ = std::make_unique<CompiledPixelShader>();
};

// `without`: the flags before this pass was added.
void translate(benchmark::State& state, const char* text, std::uint32_t flags, std::uint32_t without) {
  Translation translation(text);
  const CompiledLayout* layout = translation.run(without);
  const std::uint32_t before = layout ? layout->aluCount : 0;
  for (auto _ : state)
    if (!(layout = translation.run(flags))) return state.SkipWithError("refused");
  state.SetLabel((flags == without ? "" : std::to_string(before) + " > ") + std::to_string(layout->aluCount) +
                 " pairs, " + std::to_string(layout->texCount) + " samples, " +
                 std::to_string(programLevels(layout->tavik.configuration)) + " levels, " +
                 std::to_string(layout->tavik.size + 1) + " registers");
}

const int registered = [] {
  struct Stage {
    const char* name;
    std::uint32_t flag;
  };
  constexpr Stage stages[] = {{"as it stands", PSOPT_CLEAN},      {"values", PSOPT_PROPAGATE | PSOPT_KNOWN_CONSTANTS},
                              {"scalars", PSOPT_SCALAR_TO_ALPHA}, {"neighbours", PSOPT_PAIR_NEIGHBOURS},
                              {"distant halves", PSOPT_COISSUE},  {"doubling", PSOPT_DOUBLING},
                              {"moves", PSOPT_FORWARD_MOVES},     {"signed expansion", PSOPT_SIGNED_EXPAND},
                              {"second optimiser", PSOPT_SECOND}};
  for (const Program& program : programs) {
    std::uint32_t flags = 0;
    for (const Stage& stage : stages) {
      const std::uint32_t without = flags ? flags : stage.flag;
      flags |= stage.flag;
      benchmark::RegisterBenchmark((std::string("fragment program/") + program.name + "/+" + stage.name).c_str(),
                                   translate, program.text, flags, without);
    }
  }
  static const std::string text = longProgram();
  for (const std::uint32_t all :
       {std::uint32_t{PSOPT_CLEAN}, std::uint32_t{PSOPT_DEFAULT}, PSOPT_DEFAULT | PSOPT_SECOND})
    benchmark::RegisterBenchmark(("fragment program/480 instructions/flags " + std::to_string(all)).c_str(), translate,
                                 text.c_str(), all, PSOPT_CLEAN);
  return 0;
}();

}  // namespace
