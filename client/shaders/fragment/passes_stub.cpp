#include "client/shaders/fragment/passes.h"
std::uint32_t tavikPSOptPropagateValues(const PassState&) { return 0; }
std::uint32_t tavikPSOptMoveScalarToAlpha(const PassState&) { return 0; }
std::uint32_t tavikPSOptPairNeighbours(const PassState&) { return 0; }
std::uint32_t tavikPSOptCoissue(const PassState&) { return 0; }
std::uint32_t tavikPSOptFoldDoublingMoves(const PassState&) { return 0; }
std::uint32_t tavikPSOptForwardMoves(const PassState&) { return 0; }
std::uint32_t tavikPSOptFoldSignedExpand(const PassState&) { return 0; }
