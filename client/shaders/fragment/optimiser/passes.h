// The optimiser's passes, each behind its flag. They return 0 or why the program cannot be had, and rely on names that
// tavikPSOptKillAndSqueeze has given: a register below DependGraph::tempCount holds one live range.
#pragma once

#include "client/shaders/fragment/optimiser/psopt.h"

struct PassState {
  PSOptContext* context;
  DependGraph* graph;
  const KnownConstants* constants;  // never null

  // After a pass that changed something.
  std::uint32_t clean() const { return tavikPSOptKillAndSqueeze(context, graph, 0); }
};

// Make room for so many instructions, and for so many registers in the tables of the passes.
std::uint32_t tavikPSOptReserveProgram(PSOptContext& context, std::uint32_t count);
std::uint32_t tavikPSOptReserveRename(PSOptContext& context, std::uint32_t registers);

// All passes that the flags ask for, after a first cleaning.
std::uint32_t tavikPSOptRunPasses(std::uint32_t flags, const PassState& state);

std::uint32_t tavikPSOptPropagateValues(const PassState& state);
std::uint32_t tavikPSOptMoveScalarToAlpha(const PassState& state);
std::uint32_t tavikPSOptPairNeighbours(const PassState& state);
std::uint32_t tavikPSOptCoissue(const PassState& state);
std::uint32_t tavikPSOptFoldDoublingMoves(const PassState& state);
std::uint32_t tavikPSOptForwardMoves(const PassState& state);
std::uint32_t tavikPSOptFoldSignedExpand(const PassState& state);
