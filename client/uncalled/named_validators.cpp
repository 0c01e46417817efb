// Interface names that nothing calls: one routine validates for all vertex stages, and loads the fragment program
// itself.
#include "client/context/context.h"
#include "client/context/shaders/pixel_shader.h"

#define VALIDATORS(VALIDATOR)                  \
  VALIDATOR(__TavikTCLValidate)                \
  VALIDATOR(__TavikTCLVSValidate)              \
  VALIDATOR(__TavikTCLValidateFastPathDoom3)   \
  VALIDATOR(__TavikTCLVSValidateFastPathDoom3) \
  VALIDATOR(__TavikTCLFFXValidate)             \
  VALIDATOR(__glZOXTCLFFXValidate)             \
  VALIDATOR(__TavikTCLFFXValidatePunt)

extern "C" {
#define VALIDATOR(name) \
  void name(ContextRecord* ctx) { __glZOXValidate(ctx); }
VALIDATORS(VALIDATOR)
#undef VALIDATOR

void __TavikUpdateLightingState(ContextRecord* ctx) { __TavikLoadCurrentPixelShader(ctx); }
}
