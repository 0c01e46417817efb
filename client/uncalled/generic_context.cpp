// A context without chip-specific parts, and the routine for unimplemented extensions.
#include <new>

#include "client/context/context.h"
#include "client/context/dispatch/dispatch_state.h"
#include "client/context/entry/gl_modes.h"

extern "C" {

int __glCoreDestroyContext(ContextRecord* ctx) {
  void* allocation = ctx->misc.allocation;
  void (*release)(void*) = ctx->imports.free;
  ctx->~ContextRecord();
  release(allocation);
  return 1;
}

ContextRecord* __glCoreCreateContext(const ContextImports* imports, const GLModes* modes) {
  // The allocator does not guarantee the record's alignment.
  constexpr std::size_t alignment = alignof(ContextRecord);
  void* allocation = imports->calloc(1, sizeof(ContextRecord) + alignment);
  if (!allocation) return nullptr;
  const auto begin = (reinterpret_cast<std::uintptr_t>(allocation) + alignment - 1) / alignment * alignment;
  auto* ctx = new (reinterpret_cast<void*>(begin)) ContextRecord();
  ctx->imports = *imports;
  ctx->exports.destroy = __glCoreDestroyContext;
  ctx->misc.visual.colorIndexMode = modes->colorIndexMode;
  ctx->misc.allocation = allocation;
  return ctx;
}

void __glim_UnimplementedExtension() { __glSetError(GL_INVALID_OPERATION); }

}  // extern "C"
