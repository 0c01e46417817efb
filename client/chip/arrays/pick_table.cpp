// Puts the chip's own entry points into the context's dispatch table, and the generic ones back when it leaves the
// transform path. An entry that is not linked leaves the generic one in its place.
#include "client/chip/arrays/fast_path.h"
#include "client/chip/arrays/format_emitters.h"
#include "client/chip/gathered/gathered_vertices.h"
#include "client/chip/immediate/entries.h"
#include "client/chip/lists/list_draws.h"
#include "client/context/chip/validation.h"
#include "client/context/shaders/ffx_state.h"
#include "client/context/timmo/routines.h"
#include "client/dispatch/gl_routines.h"
#include "client/dispatch/linked_entries.h"
#include "client/shaders/vertex_programs/vertex_shader.h"
#include "client/state/stages.h"

extern "C" {
decltype(__glim_DrawElementsTNX) __glim_TavikDrawElementsTNX;
decltype(__glim_DrawWireTrianglesTNX) __glim_TavikDrawWireTrianglesTNX;
void __TavikInitHardwareStateMachineTCL(ContextRecord* ctx);
void __TavikInitHardwareStateMachineNonTCL(ContextRecord* ctx);
[[gnu::weak]] void __glGenericPickVcacheProcs(ContextRecord* ctx);
void __glim_TavikTCLVcacheBegin(GLenum mode);
void __glim_TavikTCLVcacheEnd();
void __glim_TavikTCLVcacheMeshBegin(GLenum mode);
void __glim_TavikTCLVcacheMeshEnd();
void __glim_TavikTCLVcacheEdgeFlag(GLboolean flag);
void __glim_TavikTCLVcacheEdgeFlagv(const GLboolean* flag);
#define FORM(form) std::remove_pointer_t<decltype(DispatchTable::Vertex##form)> __glim_TavikTCLVcacheVertex##form;
VERTEX_FORMS(FORM)
#undef FORM
#define FORM(form) std::remove_pointer_t<decltype(DispatchTable::Material##form)> __glim_TavikTCLVcacheMaterial##form;
FORM(f)
FORM(fv)
FORM(i)
FORM(iv)
#undef FORM
// For polygons that are not filled or are curved: one by one.
[[gnu::weak]] void __glim_TavikTCLDrawArrays_Slow(GLenum mode, GLint first, GLsizei count);
[[gnu::weak]] void __glim_TavikTCLDrawElements_Slow(GLenum mode, GLsizei count, GLenum type, const void* indices);
void __glim_TavikTCLDrawElementArrayZOX_Slow(GLenum mode, GLsizei count);
void __glim_TavikTCLDrawRangeElementArrayZOX_Slow(GLenum mode, GLuint start, GLuint end, GLsizei count);
}

// The vertex forms and colours have a choice; these have none.
#define COORDINATE_NAMES(NAME, size) \
  NAME(TexCoord##size##d)            \
  NAME(TexCoord##size##dv)           \
  NAME(TexCoord##size##f)            \
  NAME(TexCoord##size##fv)           \
  NAME(TexCoord##size##i)            \
  NAME(TexCoord##size##iv)           \
  NAME(TexCoord##size##s)            \
  NAME(TexCoord##size##sv)           \
  NAME(MultiTexCoord##size##dARB)    \
  NAME(MultiTexCoord##size##dvARB)   \
  NAME(MultiTexCoord##size##fARB)    \
  NAME(MultiTexCoord##size##fvARB)   \
  NAME(MultiTexCoord##size##iARB)    \
  NAME(MultiTexCoord##size##ivARB)   \
  NAME(MultiTexCoord##size##sARB)    \
  NAME(MultiTexCoord##size##svARB)
#define STREAM_NAMES(NAME, size)  \
  NAME(VertexStream##size##sZOX)  \
  NAME(VertexStream##size##svZOX) \
  NAME(VertexStream##size##iZOX)  \
  NAME(VertexStream##size##ivZOX) \
  NAME(VertexStream##size##fZOX)  \
  NAME(VertexStream##size##fvZOX) \
  NAME(VertexStream##size##dZOX)  \
  NAME(VertexStream##size##dvZOX)
#define ATTRIBUTE_NAMES(NAME) \
  NAME(EdgeFlag)              \
  NAME(EdgeFlagv)             \
  NAME(Materialf)             \
  NAME(Materialfv)            \
  NAME(Materiali)             \
  NAME(Materialiv)            \
  NAME(Normal3b)              \
  NAME(Normal3bv)             \
  NAME(Normal3d)              \
  NAME(Normal3dv)             \
  NAME(Normal3f)              \
  NAME(Normal3fv)             \
  NAME(Normal3i)              \
  NAME(Normal3iv)             \
  NAME(Normal3s)              \
  NAME(Normal3sv)             \
  COORDINATE_NAMES(NAME, 1)   \
  COORDINATE_NAMES(NAME, 2)   \
  COORDINATE_NAMES(NAME, 3)   \
  COORDINATE_NAMES(NAME, 4)   \
  NAME(SecondaryColor3bEXT)   \
  NAME(SecondaryColor3bvEXT)  \
  NAME(SecondaryColor3dEXT)   \
  NAME(SecondaryColor3dvEXT)  \
  NAME(SecondaryColor3fEXT)   \
  NAME(SecondaryColor3fvEXT)  \
  NAME(SecondaryColor3iEXT)   \
  NAME(SecondaryColor3ivEXT)  \
  NAME(SecondaryColor3sEXT)   \
  NAME(SecondaryColor3svEXT)  \
  NAME(SecondaryColor3ubEXT)  \
  NAME(SecondaryColor3ubvEXT) \
  NAME(SecondaryColor3uiEXT)  \
  NAME(SecondaryColor3uivEXT) \
  NAME(SecondaryColor3usEXT)  \
  NAME(SecondaryColor3usvEXT) \
  NAME(WeightbvARB)           \
  NAME(WeightsvARB)           \
  NAME(WeightivARB)           \
  NAME(WeightfvARB)           \
  NAME(WeightdvARB)           \
  NAME(WeightubvARB)          \
  NAME(WeightusvARB)          \
  NAME(WeightuivARB)          \
  STREAM_NAMES(NAME, 2)       \
  STREAM_NAMES(NAME, 3)       \
  STREAM_NAMES(NAME, 4)       \
  NAME(NormalStream3bZOX)     \
  NAME(NormalStream3bvZOX)    \
  NAME(NormalStream3sZOX)     \
  NAME(NormalStream3svZOX)    \
  NAME(NormalStream3iZOX)     \
  NAME(NormalStream3ivZOX)    \
  NAME(NormalStream3fZOX)     \
  NAME(NormalStream3fvZOX)    \
  NAME(NormalStream3dZOX)     \
  NAME(NormalStream3dvZOX)    \
  NAME(FogCoordfEXT)          \
  NAME(FogCoordfvEXT)         \
  NAME(FogCoorddEXT)          \
  NAME(FogCoorddvEXT)
#define DRAW_NAMES(NAME)  \
  NAME(DrawRangeElements) \
  NAME(DrawRangeElementsEXT)
#define ARRAY_ELEMENT_NAMES(NAME) \
  NAME(ArrayElement)              \
  NAME(MultiDrawArraysEXT)        \
  NAME(MultiDrawElementsEXT)

namespace {

void install(ContextRecord* ctx) {
  DispatchTable* table = &ctx->dispatch.immediateDispatch;
  if (ctx->dispatch.currentDispatch == table) __glSetCurrentDispatch(ctx, table);
  table->pickState = 0;
}

// Each polygon by itself?
bool drawsSlowly(const ContextRecord* ctx) {
  return ctx->chipContext.path.pnTessellation || ctx->chipContext.path.polygonNotFilled;
}

// Programs may compute with the material, which then follows every colour.
bool colorsAreMaterial(const ContextRecord* ctx) {
  return ctx->attribs.enables.flags[ENABLE_COLOR_MATERIAL] &&
         (vertexStageProgrammed(ctx) || fragmentStageReplaced(ctx));
}

// The fixed-function validators make the vertex program first and go on with the chained procedure.
void pickValidator(ContextRecord* ctx) {
  ContextProc& validate = ctx->procs.validate;
  if (vertexStage(ctx) == VertexStage::glsl) {
    validate = __TavikTCLValidate;
    return;
  }
  const bool fast = onFastPath(ctx);
  ctx->procs.chainedValidate = fast ? __TavikTCLValidateFastPathDoom3 : __TavikTCLValidate;
  if (vertexStageProgrammed(ctx)) {
    validate = fast ? __TavikTCLVSValidateFastPathDoom3 : __TavikTCLVSValidate;
    return;
  }
  putLinked(ctx->chip.updateVertexFormat, __TavikTCLUpdateVertexFormat);
  const ContextProc wanted = ctx->options.ilVertexShader ? __glZOXTCLFFXValidate : __TavikTCLFFXValidate;
  if (validate == wanted) return;
  validate = wanted;
  ctx->chipContext.path.formatChanged = true;
  queueGroup(ctx, DIRTY_LIGHTING);
  ctx->dirty.stateChanged = 1;
}

bool records(const ContextRecord* ctx) { return ctx->timmo && ctx->timmo->active; }

void pickBegin(ContextRecord* ctx, DispatchTable& table) {
  table.beginNonTIMMO = __glim_TavikTCLBegin;
  table.Begin = records(ctx) ? __glim_TavikTCLBeginTIMMO : __glim_TavikTCLBegin;
  table.End = __glim_TavikTCLEnd;
}

decltype(DispatchTable::DrawElements) elementsEntry(const ContextRecord* ctx) {
  return drawsSlowly(ctx)  ? __glim_TavikTCLDrawElements_Slow
         : onFastPath(ctx) ? __glim_TavikTCLDrawElementsFastPathDoom3
                           : __glim_TavikTCLDrawElements;
}

void pickDraws(ContextRecord* ctx, DispatchTable& table) {
  const bool slow = drawsSlowly(ctx);
  putLinked(table.DrawElements, elementsEntry(ctx));
  putLinked(table.DrawArrays, slow ? __glim_TavikTCLDrawArrays_Slow : __glim_TavikTCLDrawArrays);
  table.DrawElementArrayZOX = slow ? __glim_TavikTCLDrawElementArrayZOX_Slow : __glim_TavikTCLDrawElementArrayZOX;
  table.DrawRangeElementArrayZOX =
      slow ? __glim_TavikTCLDrawRangeElementArrayZOX_Slow : __glim_TavikTCLDrawRangeElementArrayZOX;
  table.drawElementsNonTIMMO = table.DrawElements;
  table.drawArraysNonTIMMO = table.DrawArrays;
  if (!records(ctx)) return;
  table.DrawElements = __glim_TavikTCLDrawElementsTIMMO;
  table.DrawArrays = __glim_TavikTCLDrawArraysTIMMO;
}

// What recordings can hold of the present state.
void noteRecordableState(ContextRecord* ctx, bool chipDraws) {
  if (!ctx->timmo) return;
  TimmoState& timmo = *ctx->timmo;
  const TransformPath& path = ctx->chipContext.path;
  const EnableFlags& enabled = ctx->attribs.enables.flags;
  timmo.stateAllows = chipDraws && !vertexStageProgrammed(ctx) && !enabled[ENABLE_POINT_SPRITE] &&
                      !path.vertexCacheMode && !path.pnTessellation;
}

bool isGathering(const DispatchTable& table) {
  return table.Begin == __glim_TavikTCLVcacheBegin || table.Begin == __glim_TavikTCLVcacheMeshBegin;
}

// Nothing is written before glEnd, so the attributes stay with the processor.
void keepAttributes(ContextRecord* ctx, DispatchTable& table) {
  __TavikUpdateDeferredState(ctx);  // values in packets would come back over those that are set from now on
  const DispatchTable& generic = __glImmedState;
#define NAME(name) table.name = generic.name;
  ATTRIBUTE_NAMES(NAME)
#define FORM(form) NAME(Color##form)
  COLOR_FORMS(FORM)
#undef FORM
#undef NAME
}

}  // namespace

extern "C" {

void __TavikTCLPickProcTableForVcache(ContextRecord* ctx) {
  const TransformPath& path = ctx->chipContext.path;
  if (!path.gathersVertices()) return __TavikTCLPickProcTable(ctx);
  __TavikInitHardwareStateMachineTCL(ctx);
  DispatchTable& table = ctx->dispatch.immediateDispatch;
  if (table.pickState == 1 && isGathering(table)) return install(ctx);
  table.Begin = table.beginNonTIMMO =
      path.vertexCacheMode ? __glim_TavikTCLVcacheBegin : __glim_TavikTCLVcacheMeshBegin;
  table.End = path.vertexCacheMode ? __glim_TavikTCLVcacheEnd : __glim_TavikTCLVcacheMeshEnd;
  pickValidator(ctx);
  ctx->procs.pickVertexProcs = nop;
  ctx->procs.pickVcacheProcs = __TavikTCLPickProcs;
  pickDraws(ctx, table);
#define NAME(name) putLinked(table.name, __glim_TavikTCL##name);
  DRAW_NAMES(NAME)
  ARRAY_ELEMENT_NAMES(NAME)
#undef NAME
  table.DrawElementsTNX = __glim_TavikDrawElementsTNX;
  table.DrawWireTrianglesTNX = __glim_TavikDrawWireTrianglesTNX;
  keepAttributes(ctx, table);
#define NAME(name) table.name = __glim_TavikTCLVcache##name;
#define FORM(form) NAME(Vertex##form)
  VERTEX_FORMS(FORM)
#undef FORM
  NAME(Materialf)
  NAME(Materialfv)
  NAME(Materiali)
  NAME(Materialiv)
  NAME(EdgeFlag)
  NAME(EdgeFlagv)
#undef NAME
  installArrayElement(ctx);
  install(ctx);
}

void __TavikTCLPickProcTable(ContextRecord* ctx) {
  __TavikInitHardwareStateMachineTCL(ctx);
  DispatchTable& table = ctx->dispatch.immediateDispatch;
  if (table.pickState == 1) return install(ctx);
  pickBegin(ctx, table);
  pickValidator(ctx);
  ctx->procs.pickVertexProcs = nop;
  ctx->procs.pickVcacheProcs = __TavikTCLPickProcs;
  pickDraws(ctx, table);
#define NAME(name) putLinked(table.name, __glim_TavikTCL##name);
  DRAW_NAMES(NAME)
  ARRAY_ELEMENT_NAMES(NAME)
  ATTRIBUTE_NAMES(NAME)
#undef NAME
  shaderState(ctx).entriesFor = 0;
  __TavikTCLILVSPickProcs(ctx);
  installArrayElement(ctx);
  table.DrawElementsTNX = __glim_TavikDrawElementsTNX;
  table.DrawWireTrianglesTNX = __glim_TavikDrawWireTrianglesTNX;
  const bool counts = ctx->chipContext.path.countsVertices, material = colorsAreMaterial(ctx);
#define FORM(form) table.Vertex##form = counts ? __glim_TavikTCLVertex##form##_vcount : __glim_TavikTCLVertex##form;
  VERTEX_FORMS(FORM)
#undef FORM
#define FORM(form) table.Color##form = material ? __glim_TavikTCLColorMatColor##form : __glim_TavikTCLColor##form;
  COLOR_FORMS(FORM)
#undef FORM
  installFastPath(ctx);
  install(ctx);
}

// The caller validates next, and that installs the table.
void __TavikTCLResetProcTable(ContextRecord* ctx) {
  __TavikInitHardwareStateMachineNonTCL(ctx);
  DispatchTable& table = ctx->dispatch.immediateDispatch;
  const DispatchTable& generic = __glImmedState;
  keepAttributes(ctx, table);
#define NAME(name) table.name = generic.name;
  NAME(DrawElementsTNX)
  NAME(DrawWireTrianglesTNX)
  NAME(Begin)
  NAME(End)
  NAME(DrawElements)
  NAME(DrawArrays)
  NAME(DrawElementArrayZOX)
  NAME(DrawRangeElementArrayZOX)
  DRAW_NAMES(NAME)
  ARRAY_ELEMENT_NAMES(NAME)
#define FORM(form) NAME(Vertex##form)
  VERTEX_FORMS(FORM)
#undef FORM
#undef NAME
  table.beginNonTIMMO = table.Begin;
  table.drawElementsNonTIMMO = table.DrawElements;
  table.drawArraysNonTIMMO = table.DrawArrays;
  if (ctx->timmo) ctx->timmo->stateAllows = false;
  installListDraws(ctx, false);
  putLinked(ctx->procs.pickVcacheProcs, __glGenericPickVcacheProcs);
  ctx->procs.validate = __glZOXValidate;
  ctx->procs.pickVertexProcs = __glGenericPickVertexProcs;
}

// After a change of state: are the entries still those that it needs?
void __TavikTCLPickProcs(ContextRecord* ctx) {
  TransformPath& path = ctx->chipContext.path;
  const bool chipDraws = !ctx->path.softwareTransform && !ctx->path.softwareRaster;
  noteRecordableState(ctx, chipDraws);
  installListDraws(ctx, chipDraws);
  DispatchTable& table = ctx->dispatch.immediateDispatch;
  const auto draw = elementsEntry(ctx);
  path.meshMode &= ctx->chipContext.gathered != nullptr;
  if (path.gathersVertices()) {
    pickGatheredProcs(ctx);
    const auto begin = path.vertexCacheMode ? __glim_TavikTCLVcacheBegin : __glim_TavikTCLVcacheMeshBegin;
    if (table.Begin != begin || table.DrawElements != draw) {
      table.pickState = 4;
      __TavikTCLPickProcTableForVcache(ctx);
    }
    return;
  }
  if (isGathering(table)) table.pickState = 4;  // all entries are others
  const bool wrongDraws = table.Begin != (records(ctx) ? __glim_TavikTCLBeginTIMMO : __glim_TavikTCLBegin) ||
                          (draw && table.drawElementsNonTIMMO != draw) ||
                          (table.DrawElements == __glim_TavikTCLDrawElementsTIMMO) != records(ctx);
  const bool wrongColors = (table.Color3ub == __glim_TavikTCLColorMatColor3ub) != colorsAreMaterial(ctx);
  if (fastPathChanged(ctx)) {
    table.pickState = 4;
    return __TavikTCLPickProcTable(ctx);
  }
  if (!wrongDraws && !wrongColors) return;
  if (!wrongColors) {
    pickBegin(ctx, table);
    pickDraws(ctx, table);
    table.pickState |= 1;
  }
  __TavikTCLPickProcTable(ctx);
}

void __TavikTCLILPickProcs(ContextRecord* ctx) { __TavikTCLPickProcs(ctx); }
}
