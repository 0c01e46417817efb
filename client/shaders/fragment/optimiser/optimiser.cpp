// Front end of the optimiser: its buffers, and the sequence of passes.
#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <span>
#include <tuple>
#include <utility>

#include "client/shaders/fragment/microcode/microcode_image.h"
#include "client/shaders/fragment/optimiser/passes.h"
#include "client/shaders/fragment/optimiser/pso2.h"
#include "client/shaders/fragment/optimiser/tester.h"

namespace {

constexpr std::size_t bufferAlignment = 16;

template <class T>
T* aligned(void* block) {
  return reinterpret_cast<T*>((reinterpret_cast<std::uintptr_t>(block) + bufferAlignment - 1) & ~(bufferAlignment - 1));
}

constexpr std::uint32_t roundUp(std::uint32_t n, std::uint32_t step) { return (n + step - 1) / step * step; }

// Old buffers are freed only after new ones have been allocated: the context is shared by the whole process, and the
// next program may fit again.
bool ReserveWorkArea(PSOptContext& context, std::size_t size) {
  if (context.workAreaSize >= size) return true;
  void* block = context.allocHook(size + bufferAlignment);
  if (!block) return false;
  if (context.workAreaRaw) context.freeHook(context.workAreaRaw);
  context.workAreaRaw = block;
  context.workArea = aligned<std::byte>(block);
  context.workAreaSize = size;
  return true;
}

bool ReserveProgramBuffers(PSOptContext& context, std::uint32_t capacity) {
  void* blocks[] = {context.allocHook((capacity + std::size_t{1}) * sizeof(NeutralInstruction)),
                    context.allocHook((capacity + std::size_t{1}) * sizeof(NeutralInstruction)),
                    context.allocHook(capacity * sizeof(DependRecord) + bufferAlignment)};
  if (std::ranges::find(blocks, nullptr) != std::end(blocks)) {
    for (void* block : blocks)
      if (block) context.freeHook(block);
    return false;
  }
  for (void* old :
       {static_cast<void*>(context.workProgram), static_cast<void*>(context.altProgram), context.depListRaw})
    if (old) context.freeHook(old);
  for (unsigned i = 0; i < 2; ++i) {
    auto* program = new (blocks[i]) NeutralInstruction();
    program->header.capacity = capacity + 1;
    (i ? context.altProgram : context.workProgram) = program;
  }
  context.depListRaw = blocks[2];
  context.depList = aligned<DependRecord>(blocks[2]);
  context.programCapacity = capacity;
  return true;
}

// Maximum number of live ranges: each starts at a write, or at a register that is never written.
std::uint32_t namesNeeded(const NeutralHeader& stats) {
  return stats.maxTemp + 1u + stats.texCount + 2u * stats.aluCount + 2u * stats.inputCount;
}

// Work area size for the second optimiser and the tester, which use it in turn.
std::size_t areaForSecond(std::uint32_t flags, const PSOptContext& context) {
  if (!(flags & PSOPT_SECOND)) return 0;
  return std::max(PSO2QueryContextSize(context.programCapacity), flags & PSOPT_SELF_TEST ? sizeof(TesterState) : 0);
}

// Runs the second optimiser, if enabled. Returns the better one of the two programs, ready for the packer.
NeutralInstruction* chooseProgram(std::uint32_t flags, const PSOptContext& context, const KnownConstants* constants,
                                  const ProgramLimits& limits) {
  NeutralInstruction *classic = context.workProgram, *second = context.altProgram;
  const auto test = [&](const NeutralInstruction* program, TesterResult& result) {
    return PSO2TesterRunShader(program, constants, 0, &result, context.workArea, context.workAreaSize);
  };
  const std::span written(classic + 1, classic->header.count);
  bool useSecond = flags & PSOPT_SECOND && std::ranges::count_if(written, &NeutralInstruction::isAlu) > 1;
  if (useSecond) {
    const bool checks = flags & PSOPT_SELF_TEST;
    TesterResult expected, found;
    const bool known = checks && test(classic, expected);
    const std::uint32_t capacity = second->header.capacity;
    std::fill_n(second, capacity, NeutralInstruction{});
    second->header.capacity = capacity;
    useSecond =
        !PSO2Optimise(classic, constants, second, context.workArea, context.workAreaSize, context.programCapacity);
    // A program that cannot be tested is treated as different.
    if (useSecond && checks) useSecond = known && test(second, found) && PSO2TesterCompareResults(&expected, &found);
  }
  tavikPSOptRenameRegsNeutral(classic);
  if (!useSecond) return classic;
  tavikPSOptRenameRegsNeutral(second);
  const auto worth = [&](NeutralInstruction* program) {
    tavikPSOptUpdateStats(program);
    const NeutralHeader& stats = program->header;
    return std::tuple(exceededLimit(stats, limits) != 0, stats.cost, stats.maxTemp, stats.indirections);
  };
  return worth(second) <= worth(classic) ? second : classic;
}

std::uint32_t copyOut(const NeutralInstruction* result, NeutralInstruction** output, const PSOptContext& context) {
  const std::uint32_t count = result->header.count;
  if (!*output) {
    void* block = context.allocHook((count + std::size_t{1}) * sizeof(NeutralInstruction));
    if (!block) return PSOPT_NO_MEMORY;
    *output = new (block) NeutralInstruction();
    (*output)->header.capacity = count + 1;
  }
  const std::uint32_t capacity = (*output)->header.capacity;
  if (capacity <= count) return PSOPT_NO_MEMORY;
  std::memcpy(*output, result, (count + std::size_t{1}) * sizeof(NeutralInstruction));
  (*output)->header.capacity = capacity;
  return 0;
}

// Bytes per register for value propagation, which has the largest table.
constexpr std::size_t bytesForRegister = 96;

template <class Inputs, class Image>
std::uint32_t create(void* (*alloc)(std::size_t), void (*release)(void*), PSOptContext** out, std::uint32_t program,
                     std::uint32_t registers) {
  *out = nullptr;
  void* block = alloc(sizeof(PSOptContext));
  if (!block) return PSOPT_NO_MEMORY;
  auto* context = new (block) PSOptContext{.allocHook = alloc, .freeHook = release, .magic = psOptMagic};
  context->routingImage = static_cast<std::byte*>(alloc(sizeof(Inputs)));
  context->programImage = static_cast<std::byte*>(alloc(sizeof(Image)));
  context->programImageSize = sizeof(Image);
  if (!context->routingImage || !context->programImage || tavikPSOptReserveProgram(*context, program) ||
      tavikPSOptReserveRename(*context, registers)) {
    tavikPSOptDestroy(context);
    return PSOPT_NO_MEMORY;
  }
  *out = context;
  return 0;
}

}  // namespace

std::uint32_t tavikPSOptReserveProgram(PSOptContext& context, std::uint32_t count) {
  return context.programCapacity >= count || ReserveProgramBuffers(context, roundUp(count, 128)) ? 0u : PSOPT_NO_MEMORY;
}

std::uint32_t tavikPSOptReserveRename(PSOptContext& context, std::uint32_t registers) {
  if (context.workCapacity >= registers) return 0;
  const std::uint32_t capacity = roundUp(registers, 64);
  if (!ReserveWorkArea(context, capacity * bytesForRegister)) return PSOPT_NO_MEMORY;
  context.workCapacity = capacity;
  return 0;
}

std::uint32_t tavikPSOptRunPasses(std::uint32_t flags, const PassState& state) {
  using Pass = std::uint32_t (*)(const PassState&);
  constexpr std::pair<std::uint32_t, Pass> passes[] = {
      {PSOPT_PROPAGATE, tavikPSOptPropagateValues},      {PSOPT_SCALAR_TO_ALPHA, tavikPSOptMoveScalarToAlpha},
      {PSOPT_PAIR_NEIGHBOURS, tavikPSOptPairNeighbours}, {PSOPT_COISSUE, tavikPSOptCoissue},
      {PSOPT_DOUBLING, tavikPSOptFoldDoublingMoves},     {PSOPT_FORWARD_MOVES, tavikPSOptForwardMoves},
      {PSOPT_SIGNED_EXPAND, tavikPSOptFoldSignedExpand}};
  std::uint32_t error = state.clean();
  for (const auto& [flag, pass] : passes)
    if (!error && flags & flag) error = pass(state);
  return error;
}

// Nothing calls it: programs for all chips are optimised in the extended format.
std::uint32_t tavikPSOptCreate(void* (*alloc)(std::size_t), void (*release)(void*), PSOptContext** context) {
  return create<InterpolatorBlock, TavikMicrocodeImage>(alloc, release, context, 1040, 128);
}

std::uint32_t tavikPSOptCreate_EXP(void* (*alloc)(std::size_t), void (*release)(void*), PSOptContext** context) {
  return create<ExtendedInterpolatorBlock, ExtendedMicrocodeImage>(alloc, release, context, 224, 512);
}

std::uint32_t tavikPSOptDestroy(PSOptContext* context) {
  if (!context || context->magic != psOptMagic) return PSOPT_BAD_ARGUMENT;
  for (void* block : {static_cast<void*>(context->routingImage), static_cast<void*>(context->programImage),
                      static_cast<void*>(context->workProgram), static_cast<void*>(context->altProgram),
                      context->depListRaw, context->workAreaRaw})
    if (block) context->freeHook(block);
  context->magic = 0;
  context->freeHook(context);
  return 0;
}

std::uint32_t tavikPSOptOptimizer(std::uint32_t flags, const NeutralInstruction* input, NeutralInstruction** output,
                                  const KnownConstants* constants, const ProgramLimits* limits, PSOptContext* context) {
  if (!context || context->magic != psOptMagic || !output) return PSOPT_BAD_ARGUMENT;
  if (!flags) return *output == input ? 0 : copyOut(input, output, *context);

  const std::uint32_t count = input->header.count;
  if (const std::uint32_t error = tavikPSOptReserveProgram(*context, count)) return error;
  NeutralInstruction* program = context->workProgram;
  const std::uint32_t capacity = program->header.capacity;
  std::memcpy(program, input, (count + std::size_t{1}) * sizeof(NeutralInstruction));
  program->header.capacity = capacity;
  program->header.statsValid = 0;
  tavikPSOptUpdateStats(program);
  if (const std::uint32_t error = tavikPSOptReserveRename(*context, namesNeeded(program->header))) return error;

  if (!ReserveWorkArea(*context, areaForSecond(flags, *context))) return PSOPT_NO_MEMORY;

  constexpr KnownConstants unknown = {};
  DependGraph graph = {.records = context->depList, .workArea = context->workArea};
  tavikPSOptInitDependNeutral(&graph, program);
  const PassState state = {context, &graph, constants && flags & PSOPT_KNOWN_CONSTANTS ? constants : &unknown};
  std::uint32_t error = tavikPSOptRunPasses(flags, state), outFlags;
  if (!error) error = state.clean();
  if (!error) error = tavikPSOptUpdateProgramNeutral(&graph, program, &outFlags);
  if (error) return error;
  return copyOut(chooseProgram(flags, *context, state.constants, *limits), output, *context);
}
