// Stands in for fragment programs: there is none that anything could follow from.
#include "client/core/forward.h"
#include "client/pending/pending.h"
#include "client/shaders/arb/arb_program_state.h"

extern "C" PENDING void __glSetupFragmentProgramDerivedState(ContextRecord*) {}
