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

constexpr std::size_t bufferDwords = 16384;
constexpr std::size_t closingDwords = 256;  // behind the hard end

}  // namespace

TestContext::TestContext()
    : record_(new ContextRecord()), memory_(bufferDwords), buffer_{&owner_,          &age_,    0, memory_.data(),
                                                                   bufferDwords * 4, 0x1000000} {
  CommandBuffer& commands = record_->chipContext.commands;
  commands.begin = commands.write = commands.flushMark = commands.drawMark = memory_.data();
  commands.hardEnd = commands.begin + bufferDwords - closingDwords;
  commands.buffer = &buffer_;
  commands.chipAddress = buffer_.chipAddress;
  commands.submissionEnabled = true;
  record_->imports = testImports();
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

std::span<const std::uint32_t> TestContext::packets() const {
  const CommandBuffer& commands = record_->chipContext.commands;
  return {commands.begin, commands.write};
}
