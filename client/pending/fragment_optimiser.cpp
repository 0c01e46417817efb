// Without the optimiser, fragment programs are packed as the translator wrote them.
#include "client/pending/pending.h"
#include "client/shaders/fragment/psopt.h"

extern "C" {
PENDING std::uint32_t tavikPSOptCreate(void* (*)(std::size_t), void (*)(void*), PSOptContext** context) {
  *context = nullptr;
  return PSOPT_NO_MEMORY;
}
PENDING std::uint32_t tavikPSOptCreate_EXP(void* (*)(std::size_t), void (*)(void*), PSOptContext** context) {
  *context = nullptr;
  return PSOPT_NO_MEMORY;
}
PENDING std::uint32_t tavikPSOptOptimizer(std::uint32_t, const NeutralInstruction*, NeutralInstruction**,
                                          const KnownConstants*, const ProgramLimits*, PSOptContext*) {
  return PSOPT_BAD_ARGUMENT;
}
}
