#include "client/testing/test_context.h"

#include <new>

#include "client/core/current_context.h"

TestContext::TestContext()
    : record_(static_cast<ContextRecord*>(::operator new(sizeof(ContextRecord), std::align_val_t(64)))) {
  __builtin_memset(static_cast<void*>(record_), 0, sizeof(ContextRecord));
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
  ::operator delete(record_, std::align_val_t(64));
}

void TestContext::makeCurrent() const {
  _glapi_set_context(record_);
  __glSetCurrentDispatch(record_, record_->dispatch.baseDispatch);
}
