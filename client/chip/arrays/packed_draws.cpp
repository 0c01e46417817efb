// Packed primitives of display lists as draws from arrays, which lie in the list.
#include "client/chip/arrays/array_streams.h"
#include "client/chip/arrays/format_emitters.h"
#include "client/chip/arrays/vertex_route.h"
#include "client/chip/immediate/entries.h"
#include "client/dlist/packed_vertices.h"

namespace {

// The block stands where the application's arrays are, while the emitter is chosen and reads them.
class LentArrays {
 public:
  LentArrays(ContextRecord* ctx, const PackedVertexBlock& block)
      : arrays_(ctx->vertex.arrays),
        state_(ctx->chipContext.arrays),
        enableMask_(arrays_.enableMask),
        format_(state_.format),
        elementForm_(state_.elementForm),
        usesBuffers_(state_.usesBuffers) {
    arrays_.enableMask = 0;
    state_.usesBuffers = false;
    const bool bytes = (block.format & PACKED_COLOR_4) == PACKED_COLOR_BYTES;
    lend(0, block, ARRAY_VERTEX, LAYOUT_POSITION);
    lend(1, block, ARRAY_NORMAL, LAYOUT_NORMAL);
    lend(2, block, ARRAY_COLOR, LAYOUT_COLOR, bytes);
    lend(3, block, ARRAY_TEX_COORD, LAYOUT_COORDINATES);
    __TavikTCLPickFastFormat(ctx);
  }
  ~LentArrays() {
    for (const Kept& kept : kept_) {
      VertexArrayDescriptor& array = arrays_.arrays[kept.array];
      array.address = kept.address;
      array.size = kept.size;
      array.type = kept.type;
      array.stride = kept.stride;
      array.bufferName = kept.bufferName;
    }
    arrays_.enableMask = enableMask_;
    state_.format = format_;
    state_.elementForm = elementForm_;
    state_.usesBuffers = usesBuffers_;
  }
  LentArrays(const LentArrays&) = delete;
  LentArrays& operator=(const LentArrays&) = delete;

 private:
  struct Kept {
    int array;
    const void* address;
    std::int32_t size;
    GLenum type;
    std::int32_t stride;
    std::uint32_t bufferName;
  };

  void lend(int place, const PackedVertexBlock& block, int index, LayoutPlace where, bool bytes = false) {
    VertexArrayDescriptor& array = arrays_.arrays[index];
    kept_[place] = {index, array.address, array.size, array.type, array.stride, array.bufferName};
    const VertexLayout::Attribute attribute = block.layout->attributes[where];
    if (!attribute.size) return;
    array.address = block.vertex(0) + attribute.offset;
    array.size = bytes ? 4 : attribute.size;
    array.type = bytes ? GL_UNSIGNED_BYTE : GL_FLOAT;
    array.stride = static_cast<std::int32_t>(block.stride);
    array.bufferName = 0;
    arrays_.enableMask |= 1u << index;
  }

  VertexArrayState& arrays_;
  AosStreamState& state_;
  const std::uint32_t enableMask_, format_, elementForm_;
  const bool usesBuffers_;
  Kept kept_[4];
};

// False: it goes vertex by vertex.
bool drawByEmitter(ContextRecord* ctx, const PackedVertexBlock& block) {
  const std::uint32_t coordinates = block.format / PACKED_COORDINATES;
  const DispatchTable& table = ctx->dispatch.immediateDispatch;
  if (ctx->dirty.inBeginEnd || block.format & PACKED_FOUR || (coordinates && coordinates != 2)) return false;
  const auto chipDraws = [&] { return !ctx->path.softwareTransform && table.beginNonTIMMO == __glim_TavikTCLBegin; };
  if (!chipDraws()) return false;
  const auto mode = static_cast<GLenum>(block.mode);
  if (ctx->path.bufferDataWritten) __glZOXSubmitBM(ctx);
  for (int round = 0; round < 3 && validateForRoute(ctx, ROUTE_INLINE, mode); ++round)
    if (!chipDraws()) return false;
  // A long polygon that a buffer's end cuts would not look as it does through glBegin.
  if (mode == GL_POLYGON && block.vertices > 60) return false;
  // Edge flags and curved triangles are for glBegin alone.
  if (ctx->chipContext.path.polygonNotFilled || ctx->chipContext.path.pnTessellation) return false;
  const LentArrays arrays(ctx, block);
  const std::uint32_t format = ctx->chipContext.arrays.format;
  if (format == noVertexFormat) return false;
  loadRoute(ctx, ROUTE_INLINE);
  prepareEmulation(ctx, mode);
  TavikDrawArrayTable[format](ctx, mode, 0, static_cast<GLsizei>(block.vertices));
  return true;
}

}  // namespace

extern "C" void __TavikTCLProcessFastDrawArrays(ContextRecord* ctx, const PackedVertexBlock* block) {
  if (!drawByEmitter(ctx, *block)) __glZOXProcessFastDrawArrays(ctx, block);
}
