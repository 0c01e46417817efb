#include "client/shaders/vertex/optimizer.h"

#include <algorithm>

#include "client/shaders/vertex/optimizer_state.h"

using pvsopt::Optimizer;

namespace {

// Copies the program unchanged and fills in the statistics that the caller requests.
int copyInput(Optimizer& o) {
  if (o.outputCapacity < o.inputCount) return PVS_OPT_TOO_LONG;
  std::uint32_t position = 0, input = 0, temporaries = 0;
  for (std::uint32_t i = 0; i < o.inputCount; ++i) {
    const PvsInstruction& code = o.input[i];
    if (pvsWritesPosition(code)) position = i;
    if (pvsReadsInput(code)) input = i;
    if (pvsDestinationType(code.word[0]) == PVS_DST_TEMP)
      temporaries = std::max(temporaries, pvsDestinationIndex(code.word[0]) + 1);
  }
  std::copy_n(o.input, o.inputCount, o.output);
  *o.outputCount = o.inputCount;
  if (o.positionIndex) *o.positionIndex = position;
  if (o.inputReadIndex) *o.inputReadIndex = input;
  if (o.temporariesCount) *o.temporariesCount = temporaries;
  if (o.positionProgramCount) *o.positionProgramCount = 0;
  return PVS_OPT_OK;
}

int run(Optimizer& o) {
  if (o.flags & PVS_OPT_NO_SCHEDULING) return copyInput(o);
  if (const int error = pvsopt::takeInput(o)) return error;
  if (const int error = pvsopt::analyse(o)) return error;
  return pvsopt::schedule(o);
}

}  // namespace

PvsOptimizerRecord* PvsOptCreate(void* (*allocate)(std::size_t), void (*release)(void*)) {
  auto* const o = static_cast<Optimizer*>(allocate(sizeof(Optimizer)));
  if (!o) return nullptr;
  *o = {};
  o->allocate = allocate;
  o->release = release;
  return o;
}

int PvsOptimize(PvsOptimizerRecord* record) {
  Optimizer& o = *static_cast<Optimizer*>(record);
  if (o.inputCount > pvsopt::maxNodes) return PVS_OPT_TOO_LONG;
  if (!o.inputCount) return PVS_OPT_EMPTY;
  const bool dump = o.flags & PVS_OPT_DUMP;
  if (dump) PvsOpt_DumpShader(o.input, o.inputCount);
  const int error = run(o);
  if (dump && !error) PvsOpt_DumpShader(o.output, *o.outputCount);
  return error;
}

void PvsOptDestroy(PvsOptimizerRecord* record) {
  if (!record) return;
  auto* const o = static_cast<Optimizer*>(record);
  if (o->nodes) o->release(o->nodes);
  if (o->edges) o->release(o->edges);
  o->release(o);
}

void PvsOpt_DumpShader(const PvsInstruction* program, std::uint32_t count) {
  // Keeps the compiler from removing the call and its arguments.
  asm volatile("" : : "r"(program), "r"(count) : "memory");
}
