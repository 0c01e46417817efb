// A vertex program with many generic attributes uses latches of other GL attributes. The calls for these then only
// store the current value.
#include "client/chip/immediate/entries.h"
#include "client/context/chip/validation.h"
#include "client/context/state/errors.h"
#include "client/context/vertex/texture_enums.h"
#include "client/dispatch/gl_routines.h"
#include "client/shaders/vertex_programs/vertex_shader.h"

namespace {

enum : std::uint32_t {
  LATCH_SECONDARY = 1u << 3,
  LATCH_TEXCOORD = 1u << 10,
  LATCH_FOG = 1u << 18,
  LATCH_WEIGHTS = 1u << 19
};

// The entry for glTexCoord (set 0) is selected with the others; the set of glMultiTexCoord is known only when it is
// called.
template <auto chip, auto generic, class... Arguments>
void multiTexCoord(GLenum target, Arguments... arguments) {
  const ContextRecord* ctx = currentContext();
  const GLuint unit = textureUnitOf(target);
  if (unit >= static_cast<GLuint>(ctx->limits.textureCoords)) return __glSetError(GL_INVALID_ENUM);
  (shaderState(ctx).foreignLatches & LATCH_TEXCOORD << unit ? generic : chip)(target, arguments...);
}

}  // namespace

#define TYPES(FORM, size) \
  FORM(size, d, GLdouble) \
  FORM(size, f, GLfloat)  \
  FORM(size, i, GLint)    \
  FORM(size, s, GLshort)
#define PARAMETERS_1(type) type s
#define PARAMETERS_2(type) type s, type t
#define PARAMETERS_3(type) type s, type t, type r
#define PARAMETERS_4(type) type s, type t, type r, type q
#define ARGUMENTS_1 s
#define ARGUMENTS_2 s, t
#define ARGUMENTS_3 s, t, r
#define ARGUMENTS_4 s, t, r, q
#define ROUTINES(form) __glim_TavikTCLMultiTexCoord##form##ARB, __glim_MultiTexCoord##form##ARB
#define WRAPPERS(size, letter, type)                                                               \
  void __glim_TavikTCLVSMultiTexCoord##size##letter##ARB(GLenum target, PARAMETERS_##size(type)) { \
    multiTexCoord<ROUTINES(size##letter)>(target, ARGUMENTS_##size);                               \
  }                                                                                                \
  void __glim_TavikTCLVSMultiTexCoord##size##letter##vARB(GLenum target, const type* v) {          \
    multiTexCoord<ROUTINES(size##letter##v)>(target, v);                                           \
  }

extern "C" {
TYPES(WRAPPERS, 1)
TYPES(WRAPPERS, 2)
TYPES(WRAPPERS, 3)
TYPES(WRAPPERS, 4)

void __TavikTCLILVSPickProcs(ContextRecord* ctx) {
  VertexShaderState& state = shaderState(ctx);
  if (ctx->chipContext.path.buffersVertices() || state.foreignLatches == state.entriesFor) return;
  state.entriesFor = state.foreignLatches;
  // Values that are still in packets would later overwrite those that some entries only store from now on.
  __TavikUpdateDeferredState(ctx);
  DispatchTable& table = ctx->dispatch.immediateDispatch;
  const auto own = [&state](std::uint32_t latch) { return !(state.foreignLatches & latch); };
#define CHOOSE(name, latch) table.name = own(latch) ? __glim_TavikTCL##name : __glim_##name;
#define COORDINATES(size, letter, type)                                                       \
  CHOOSE(TexCoord##size##letter, LATCH_TEXCOORD)                                              \
  CHOOSE(TexCoord##size##letter##v, LATCH_TEXCOORD)                                           \
  table.MultiTexCoord##size##letter##ARB = __glim_TavikTCLVSMultiTexCoord##size##letter##ARB; \
  table.MultiTexCoord##size##letter##vARB = __glim_TavikTCLVSMultiTexCoord##size##letter##vARB;
  TYPES(COORDINATES, 1)
  TYPES(COORDINATES, 2)
  TYPES(COORDINATES, 3)
  TYPES(COORDINATES, 4)
#define SECONDARY(letter)                               \
  CHOOSE(SecondaryColor3##letter##EXT, LATCH_SECONDARY) \
  CHOOSE(SecondaryColor3##letter##vEXT, LATCH_SECONDARY)
  SECONDARY(b)
  SECONDARY(d)
  SECONDARY(f)
  SECONDARY(i)
  SECONDARY(s)
  SECONDARY(ub)
  SECONDARY(ui)
  SECONDARY(us)
#define WEIGHT(letter) CHOOSE(Weight##letter##vARB, LATCH_WEIGHTS)
  WEIGHT(b)
  WEIGHT(d)
  WEIGHT(f)
  WEIGHT(i)
  WEIGHT(s)
  WEIGHT(ub)
  WEIGHT(ui)
  WEIGHT(us)
  CHOOSE(FogCoordfEXT, LATCH_FOG)
  CHOOSE(FogCoordfvEXT, LATCH_FOG)
  CHOOSE(FogCoorddEXT, LATCH_FOG)
  CHOOSE(FogCoorddvEXT, LATCH_FOG)
  if (ctx->dispatch.currentDispatch == &table) __glSetCurrentDispatch(ctx, &table);
}
}
