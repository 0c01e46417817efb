// Copies current attributes to a new vertex. Validation selects a routine that copies only those that will be read.
#include <algorithm>

#include "client/context/context.h"
#include "client/vertex/vertex_pipeline.h"

namespace {

template <int form, int sets>
void save(ContextRecord* ctx, SoftwareVertex* vertex) {
  const CurrentAttributes& current = ctx->attribs.current;
  if constexpr (form & SAVED_NORMAL) std::copy_n(current.streamNormal[0], 3, vertex->normal);
  if constexpr (form & SAVED_FOG) vertex->fogCoord = current.fogCoord;
  if constexpr (form & (SAVED_COLOR | SAVED_BOTH_COLORS)) std::copy_n(current.appliedColor, 4, vertex->frontColor);
  if constexpr (form & SAVED_BOTH_COLORS) {
    std::copy_n(current.appliedSecondaryColor, 3, vertex->secondaryColor);
    vertex->secondaryColor[3] = 1;  // as on all paths
  }
  for (int set = 0; set < sets; ++set) std::copy_n(current.texCoord[set], 4, vertex->texture[set]);
}

void saveForm(ContextRecord* ctx, SoftwareVertex* vertex) {
  if (const auto procedure = RGBSaveProcs[ctx->vertex.cache.saveForm]) procedure(ctx, vertex);
}

void saveTextures(ContextRecord* ctx, SoftwareVertex* vertex) {
  const VertexCacheRecord& cache = ctx->vertex.cache;
  for (int i = 0; i < cache.unitCount; ++i)
    std::copy_n(ctx->attribs.current.texCoord[cache.units[i]], 4, vertex->texture[cache.units[i]]);
}

void saveWeights(ContextRecord* ctx, SoftwareVertex* vertex) {
  std::copy_n(ctx->attribs.current.weight, 4, vertex->weights);
}

void saveSecondStream(ContextRecord* ctx, SoftwareVertex* vertex) {
  std::copy_n(ctx->attribs.current.streamPosition[1], 4, vertex->obj1);
  std::copy_n(ctx->attribs.current.streamNormal[1], 3, vertex->normal1);
}

void saveVariants(ContextRecord* ctx, SoftwareVertex* vertex) {
  if (ctx->chip.vertexShader.copyVariants) ctx->chip.vertexShader.copyVariants(ctx, vertex);
}

}  // namespace

// The letters of a name say what is copied: normal, fog coordinate, colour, secondary colour.
#define SAVE_FORMS(FORM, suffix, sets) \
  FORM(N, 1, suffix, sets)             \
  FORM(F, 2, suffix, sets)             \
  FORM(NF, 3, suffix, sets)            \
  FORM(C, 4, suffix, sets)             \
  FORM(NC, 5, suffix, sets)            \
  FORM(FC, 6, suffix, sets)            \
  FORM(NFC, 7, suffix, sets)           \
  FORM(CS, 8, suffix, sets)            \
  FORM(NCS, 9, suffix, sets)           \
  FORM(FCS, 10, suffix, sets)          \
  FORM(NFCS, 11, suffix, sets)

extern "C" {

#define FORM(letters, form, suffix, sets) \
  void __glVCSave##letters##suffix(ContextRecord* ctx, SoftwareVertex* vertex) { save<form, sets>(ctx, vertex); }
SAVE_FORMS(FORM, , 0)
FORM(, 0, T0, 1)
SAVE_FORMS(FORM, T0, 1)
FORM(, 0, T01, 2)
SAVE_FORMS(FORM, T01, 2)
#undef FORM

#define FORM(letters, form, suffix, sets) __glVCSave##letters##suffix,
void (*const RGBSaveProcs[36])(ContextRecord* ctx, SoftwareVertex* vertex) = {
    nullptr, SAVE_FORMS(FORM, , 0) __glVCSaveT0, SAVE_FORMS(FORM, T0, 1) __glVCSaveT01, SAVE_FORMS(FORM, T01, 2)};
#undef FORM

void __glVCSaveTextures(ContextRecord* ctx, SoftwareVertex* vertex) {
  saveForm(ctx, vertex);
  saveTextures(ctx, vertex);
}

void __glVCSaveWeights(ContextRecord* ctx, SoftwareVertex* vertex) {
  saveForm(ctx, vertex);
  saveWeights(ctx, vertex);
  saveSecondStream(ctx, vertex);
}

void __glVCSaveTexturesAndWeights(ContextRecord* ctx, SoftwareVertex* vertex) {
  __glVCSaveTextures(ctx, vertex);
  saveWeights(ctx, vertex);
  saveSecondStream(ctx, vertex);
}

void __glVCSaveVertexShader(ContextRecord* ctx, SoftwareVertex* vertex) {
  __glVCSaveTextures(ctx, vertex);
  saveVariants(ctx, vertex);
}

void __glVCSaveVertexShaderWeights(ContextRecord* ctx, SoftwareVertex* vertex) {
  saveWeights(ctx, vertex);
  __glVCSaveVertexShader(ctx, vertex);
}

void __glVCSaveILVertexShader(ContextRecord* ctx, SoftwareVertex* vertex) {
  __glVCSaveTextures(ctx, vertex);
  saveWeights(ctx, vertex);
  const VertexCacheRecord& cache = ctx->vertex.cache;
  for (int i = 0; i < cache.outputCount; ++i)
    std::copy_n(ctx->attribs.current.genericAttrib[cache.outputs[i]], 4, vertex->attrib[cache.outputs[i]]);
}

}  // extern "C"
