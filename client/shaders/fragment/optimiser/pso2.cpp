/*
 * Runs the steps on one context in the caller's work area; each step continues from the graph or
 * slots that the one before left there, and the first failure ends the run.
 */
#include "client/shaders/fragment/optimiser/pso2_graph.h"

std::uint32_t PSO2Optimise(const NeutralInstruction* input, const KnownConstants* constants, NeutralInstruction* output,
                           std::byte* workArea, std::size_t workLength, std::uint32_t capacity) {
  PSO2Context context;
  if (!PSO2InitialiseContext(&context, workArea, workLength, capacity)) return 0x40004;
  context.program = input;
  context.machine = &tavikinterface;
  context.constants = constants;
  // A stored error takes precedence; 0x80004 covers a step that failed without storing one.
  if (!PSO2ImportProgram(&context) || !PSO2TemplateTransformOptimiser(&context) || !PSO2Schedule(&context))
    return context.error ? context.error : 0x80004;
  return context.machine->exportProgram(&context, output) ? 0 : 0x100002;
}
