// Copies ranges of the client arrays to the vertices of the array cache, element by element.
#include <algorithm>
#include <cstring>

#include "client/context/context.h"
#include "client/context/vertex/array_formats.h"
#include "client/context/vertex/normalized.h"
#include "client/context/vertex/weights.h"

namespace {

// An integer: for disabled arrays the address is computed, but not read.
std::uintptr_t elementAt(const VertexArrayDescriptor& array, int index) {
  return reinterpret_cast<std::uintptr_t>(array.address) +
         static_cast<std::uintptr_t>(std::max(index, 0)) * static_cast<std::uintptr_t>(array.stride);
}

float* fieldOf(SoftwareVertex* vertex, const VertexArrayDescriptor& array) {
  return reinterpret_cast<float*>(reinterpret_cast<std::uint8_t*>(vertex) + array.vertexSlot);
}

template <class Work>
void forEachElement(const VertexArrayDescriptor& array, SoftwareVertex* vertices, int first, int count, Work work) {
  std::uintptr_t element = elementAt(array, first);
  for (int i = 0; i < count; ++i, element += static_cast<std::uintptr_t>(array.stride))
    work(vertices[i], reinterpret_cast<const std::uint8_t*>(element));
}

template <class Work>
void batch(ContextRecord* ctx, const VertexArrayDescriptor& array, SoftwareVertex* vertices, int first, int count,
           Work afterwards) {
  forEachElement(array, vertices, first, count, [&](SoftwareVertex& vertex, const void* element) {
    float* field = fieldOf(&vertex, array);
    array.fetchProc(ctx, element, field);
    afterwards(vertex, field);
  });
}

constexpr auto nothing = [](SoftwareVertex&, float*) {};

template <int textureUnits>
void compile(ContextRecord* ctx, int slot, int first, int count) {
  const VertexArrayState& state = ctx->vertex.arrays;
  SoftwareVertex* vertices = state.arrayCache.vertices + slot;
  forEachElement(state.arrays[ARRAY_VERTEX], vertices, first, count, [&](SoftwareVertex& vertex, const void* element) {
    std::memcpy(vertex.obj, element, 3 * sizeof(float));
    vertex.obj[3] = 1;
    vertex.flags = VERTEX_EDGE;
  });
  for (int unit = 0; unit < textureUnits; ++unit) {
    const VertexArrayDescriptor& array = state.arrays[ARRAY_TEX_COORD + unit];
    forEachElement(array, vertices, first, count, [&](SoftwareVertex& vertex, const void* element) {
      float* field = fieldOf(&vertex, array);
      std::memcpy(field, element, 2 * sizeof(float));
      field[2] = 0;
      field[3] = 1;
    });
  }
  forEachElement(state.arrays[ARRAY_COLOR], vertices, first, count,
                 [](SoftwareVertex& vertex, const std::uint8_t* rgba) {
                   for (int i = 0; i < 4; ++i) vertex.frontColor[i] = normalized(rgba[i]);
                 });
}

}  // namespace

extern "C" {

void BatchCopyGeneric(ContextRecord* ctx, VertexArrayDescriptor* array, SoftwareVertex* vertices, int first,
                      int count) {
  batch(ctx, *array, vertices, first, count, nothing);
}

void BatchCopyVertexGeneric(ContextRecord* ctx, VertexArrayDescriptor* array, SoftwareVertex* vertices, int first,
                            int count) {
  batch(ctx, *array, vertices, first, count, [](SoftwareVertex& vertex, float*) { vertex.flags = VERTEX_EDGE; });
}

void BatchCopyWeightGeneric(ContextRecord* ctx, VertexArrayDescriptor* array, SoftwareVertex* vertices, int first,
                            int count) {
  const bool unity = ctx->attribs.enables.flags[ENABLE_WEIGHT_SUM_UNITY];
  const int given = weightsRead(ctx);
  batch(ctx, *array, vertices, first, count,
        [=](SoftwareVertex& vertex, float*) { completeWeights(vertex.weights, given, unity); });
}

void CompileElements(ContextRecord* ctx, int slot, int first, int count) {
  VertexArrayState& state = ctx->vertex.arrays;
  for (int i = 0; i < state.fetchCount; ++i) {
    VertexArrayDescriptor& array = state.arrays[state.fetchList[i]];
    array.batchProc(ctx, &array, state.arrayCache.vertices + slot, first, count);
  }
}

void CompileElementsT0CV(ContextRecord* ctx, int slot, int first, int count) { compile<1>(ctx, slot, first, count); }
void CompileElementsT0T1CV(ContextRecord* ctx, int slot, int first, int count) { compile<2>(ctx, slot, first, count); }

}  // extern "C"
