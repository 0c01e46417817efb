#include "client/testing/test_context.h"

#include "client/core/current_context.h"

TestContext::TestContext() : record_(new ContextRecord()) {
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
