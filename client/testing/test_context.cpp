#include "client/testing/test_context.h"

#include <cstdio>
#include <cstdlib>
#include <new>

#include "client/core/current_context.h"

namespace {

ContextImports testImports() {
  ContextImports imports{};
  imports.malloc = [](size_t size) { return std::calloc(1, size); };
  imports.calloc = std::calloc;
  imports.realloc = std::realloc;
  imports.free = std::free;
  imports.reportError = [](const char* message) { std::fputs(message, stderr); };
  imports.fatalError = [](const char* message) {
    std::fputs(message, stderr);
    std::abort();
  };
  return imports;
}

// As on a chip with 8 texture units and an ordinary visual: double-buffered, 8 bits of stencil.
void setLimits(ContextRecord* ctx) {
  Limits& limits = ctx->limits;
  limits.textureUnits = limits.textureCoords = 8;
  limits.textureImageUnits = limits.textureSlots = 16;
  limits.drawBuffers = limits.drawBufferSlots = 4;
  limits.stencilBits = 8;
  limits.alphaLevels = 256;
  ctx->misc.visual.doubleBuffered = true;
}

}  // namespace

TestContext::TestContext() : record_(new ContextRecord()) {
  record_->imports = testImports();
  setLimits(record_);
  record_->dispatch.immediateDispatch = __glImmedState;
  record_->dispatch.listCompileDispatch = __glListCompState;
  record_->dispatch.baseDispatch = &record_->dispatch.immediateDispatch;
  makeCurrent();
}

TestContext::~TestContext() {
  if (currentContext() == record_) {
    _glapi_set_context(&tnxX11NoContext);
    _glapi_set_dispatch(nullptr);
  }
  delete record_;
}

void TestContext::makeCurrent() const {
  _glapi_set_context(record_);
  __glSetCurrentDispatch(record_, record_->dispatch.baseDispatch);
}
