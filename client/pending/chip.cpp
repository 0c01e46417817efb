// What the chip's context calls of routines that are not built yet. Most of them write packets for features that no
// context can have switched on without the same code; those that must not be missed write the plainest state there is.
#include "client/chip/geometry_state.h"
#include "client/chip/pixel_state.h"
#include "client/chip/register_rows.h"
#include "client/chip/texture_units.h"
#include "client/chip/transform_path.h"
#include "client/core/context.h"
#include "client/entry/drawable.h"
#include "client/pending/pending.h"
#include "client/shaders/fragment/pixel_shader.h"

extern "C" {

#define NOTHING_TO_DO(routine) \
  PENDING void routine(ContextRecord*) {}
NOTHING_TO_DO(__TavikTCLWritePointSpriteData)
NOTHING_TO_DO(__TavikTCLWriteUserClipPlaneData)
NOTHING_TO_DO(__TavikGLSLVertexShaderWriteData)
NOTHING_TO_DO(__ZOXTCLFFXFreeHashTable)
NOTHING_TO_DO(__ZOXTCLWriteFFXData)
NOTHING_TO_DO(__glZOXAppendOptsToRendererString)

PENDING void __ZOXTCLFFXInit(ContextRecord*, std::uint32_t) {}
PENDING void __TavikGLSLFSLoadParameters(ContextRecord*, int) {}

PENDING int __glZOXPuntNPOTtextureToSW(ContextRecord*, TextureObject*) { return 0; }
}
