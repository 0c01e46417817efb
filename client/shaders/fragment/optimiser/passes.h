// Passes of the optimiser, each with its flag. They return 0 or an error. They rely on register names that
// tavikPSOptKillAndSqueeze has assigned: a register below DependGraph::tempCount holds one live range.
#pragma once

#include "client/shaders/fragment/optimiser/psopt.h"

struct PassState {
  PSOptContext* context;
  DependGraph* graph;
  const KnownConstants* constants;  // never null

  // To be called after a pass that has changed something.
  std::uint32_t clean() const { return tavikPSOptKillAndSqueeze(context, graph, 0); }
};

// Make room for `count` instructions, and for `registers` registers in the tables of the passes.
std::uint32_t tavikPSOptReserveProgram(PSOptContext& context, std::uint32_t count);
std::uint32_t tavikPSOptReserveRename(PSOptContext& context, std::uint32_t registers);

// Runs all passes that the flags select, after a first clean-up.
std::uint32_t tavikPSOptRunPasses(std::uint32_t flags, const PassState& state);

std::uint32_t tavikPSOptPropagateValues(const PassState& state);
std::uint32_t tavikPSOptMoveScalarToAlpha(const PassState& state);
std::uint32_t tavikPSOptPairNeighbours(const PassState& state);
std::uint32_t tavikPSOptCoissue(const PassState& state);
std::uint32_t tavikPSOptFoldDoublingMoves(const PassState& state);
std::uint32_t tavikPSOptForwardMoves(const PassState& state);
std::uint32_t tavikPSOptFoldSignedExpand(const PassState& state);
