// Stands in for the fixed-function vertex programs.
#include "client/core/context.h"
#include "client/pending/pending.h"

extern "C" {
#define CHAINS_ON(routine) \
  PENDING void routine(ContextRecord* ctx) { ctx->procs.chainedValidate(ctx); }
CHAINS_ON(__TavikTCLFFXValidate)
CHAINS_ON(__glZOXTCLFFXValidate)
PENDING void __TavikTCLFFXValidatePunt(ContextRecord* ctx) { __glZOXValidate(ctx); }

#define NOTHING_TO_DO(routine) \
  PENDING void routine(ContextRecord*) {}
NOTHING_TO_DO(__TavikTCLFFXSetupPassthrough)
NOTHING_TO_DO(__TavikTCLFFXProgramPassthroughShader)
NOTHING_TO_DO(__TavikTCLSetupPassthroughMode)
NOTHING_TO_DO(__TavikSetupVAPPassthroughMode)
NOTHING_TO_DO(__ZOXTCLFFXRestoreShader)
NOTHING_TO_DO(__ZOXTCLFFXValidateffxKeyFog)
NOTHING_TO_DO(__ZOXTCLFFXValidateffxKeyVertexBlending)
NOTHING_TO_DO(__TavikTCLComputeTextureState)
NOTHING_TO_DO(__TavikTCLUpdateLightingModelView)
PENDING std::uint32_t* __TavikTCLFFXProgramNullShader(ContextRecord*, std::uint32_t* out) { return out; }
}
