// Services of the GL library for the driver. It accepts every extension function.
#include "abi/glapi.h"
#include "client/testing/test_context.h"

thread_local TestGlLibrary testGlLibrary;

extern "C" {
void _glapi_check_multithread() { ++testGlLibrary.multithreadChecks; }
void _glapi_set_context(void* context) { testGlLibrary.context = context; }
void* _glapi_get_context() { return testGlLibrary.context; }
void _glapi_set_dispatch(void* table) {
  testGlLibrary.dispatch = table;
  ++testGlLibrary.dispatchChanges;
}
std::uint32_t _glapi_get_dispatch_table_size() { return glEntryCount; }
int _glapi_add_entrypoint(const char*, std::uint32_t) { return 1; }
int _glapi_add_entrypoint2(const char*, std::uint32_t, void (*)()) { return 1; }
}
