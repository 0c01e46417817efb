// State changes between recorded primitives. Calls that repeat the current value are skipped. For a new value, the
// recorded data before it is submitted.
#include "client/context/state/errors.h"
#include "client/context/state/setter.h"
#include "client/context/timmo/routines.h"
#include "client/dispatch/recording_routines.h"

namespace {

bool masksColors(const ContextRecord* ctx, GLboolean red, GLboolean green, GLboolean blue, GLboolean alpha) {
  const std::uint32_t mask = ctx->attribs.colorBuffer.colorMaskBits();
  return mask && red == (mask & 1) && green == (mask >> 1 & 1) && blue == (mask >> 2 & 1) && alpha == mask >> 3;
}

bool blends(const ContextRecord* ctx, GLenum source, GLenum destination) {
  const ColorBufferAttribs& now = ctx->attribs.colorBuffer;
  return now.blendSrcRGB == source && now.blendSrcAlpha == source && now.blendDstRGB == destination &&
         now.blendDstAlpha == destination;
}

}  // namespace

#define LINE ctx->attribs.line
#define POLYGON ctx->attribs.polygon
#define LIGHTING ctx->attribs.lighting
// name, parameters, arguments, and whether the state already has these values
#define STIPPLE_CALL(CALL)                                               \
  CALL(LineStipple, (GLint factor, GLushort pattern), (factor, pattern), \
       LINE.stippleRepeat == factor && LINE.stipplePattern == pattern)
#define STATE_CALLS(CALL)                                                                                       \
  CALL(LineWidth, (GLfloat width), (width), LINE.width == width)                                                \
  CALL(PolygonOffset, (GLfloat factor, GLfloat units), (factor, units),                                         \
       POLYGON.offsetFactor == factor && POLYGON.offsetUnits == units)                                          \
  CALL(ColorMaterial, (GLenum face, GLenum mode), (face, mode),                                                 \
       LIGHTING.colorMaterialFace == face && LIGHTING.colorMaterialMode == mode)                                \
  CALL(BlendFunc, (GLenum source, GLenum destination), (source, destination), blends(ctx, source, destination)) \
  CALL(DepthMask, (GLboolean on), (on), (ctx->attribs.depth.depthFlags & DEPTH_WRITES) == on)                   \
  CALL(ColorMask, (GLboolean red, GLboolean green, GLboolean blue, GLboolean alpha), (red, green, blue, alpha), \
       masksColors(ctx, red, green, blue, alpha))

#define ENTRY(routine, name, parameters, arguments, unchanged, context, before) \
  void routine parameters {                                                     \
    ContextRecord* ctx = context();                                             \
    if (!ctx || (unchanged)) return;                                            \
    before;                                                                     \
    ctx->dispatch.immediateDispatch.name arguments;                             \
  }
#define SUSPEND \
  if (ctx->chip.uncompleteTIMMOBuffer) ctx->chip.uncompleteTIMMOBuffer(ctx, TIMMO_SUSPEND)

extern "C" {

#define CALL(name, parameters, arguments, unchanged)                                                      \
  ENTRY(__glim_##name##InsertTIMMO, name, parameters, arguments, unchanged, contextOutsideBegin, SUSPEND) \
  ENTRY(__glim_##name##CompareTIMMO, name, parameters, arguments, unchanged, contextOutsideBegin, SUSPEND)
STATE_CALLS(CALL)
STIPPLE_CALL(CALL)
#undef CALL

// In replay, the chip's state is only emitted at the next glBegin, which submits the data before it.
#define CALL(name, parameters, arguments, unchanged)                                                           \
  ENTRY(__glim_Tavik##name##InsertTIMMO, name, parameters, arguments, unchanged, contextOutsideBegin, SUSPEND) \
  ENTRY(__glim_Tavik##name##CompareTIMMO, name, parameters, arguments, unchanged, contextOutsideBegin, )
STATE_CALLS(CALL)
#undef CALL

#define CAPABILITY(name)                                                                         \
  void __glim_TavikTCL##name##InsertTIMMO(GLenum capability) {                                   \
    ContextRecord* ctx = currentContext();                                                       \
    if (capability == GL_OCCLUSION_TEST_HP) __TavikTCLUncompleteTIMMOBuffer(ctx, TIMMO_SUSPEND); \
    ctx->dispatch.immediateDispatch.name(capability);                                            \
  }                                                                                              \
  void __glim_TavikTCL##name##CompareTIMMO(GLenum capability) {                                  \
    ContextRecord* ctx = currentContext();                                                       \
    if (capability == GL_OCCLUSION_TEST_HP) __TavikTCLUncompleteTIMMOBuffer(ctx, TIMMO_SUSPEND); \
    ctx->dispatch.immediateDispatch.name(capability);                                            \
  }
CAPABILITY(Enable)
CAPABILITY(Disable)

#define CLIENT_STATE(name)                                                                            \
  ENTRY(__glim_Tavik##name##InsertTIMMO, name, (GLenum array), (array), false, contextOutsideBegin, ) \
  ENTRY(__glim_Tavik##name##CompareTIMMO, name, (GLenum array), (array), false, contextOutsideBegin, )
CLIENT_STATE(EnableClientState)
CLIENT_STATE(DisableClientState)

}  // extern "C"

void installStateCalls(DispatchTable* insert, DispatchTable* compare) {
#define CALL(name, ...)                           \
  insert->name = __glim_Tavik##name##InsertTIMMO; \
  compare->name = __glim_Tavik##name##CompareTIMMO;
  STATE_CALLS(CALL)
  CALL(EnableClientState)
  CALL(DisableClientState)
#undef CALL
}
