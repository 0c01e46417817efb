#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cstring>

#include "abi/gl_library_records.h"
#include "client/context/current_context.h"
#include "client/context/dispatch/dispatch_table.h"

namespace {

// Calls of the registration functions, and the names that both reject.
struct Registration {
  int byPlace, byFunction, wrong;
  uint32_t last;
};
Registration seen;

class RegisterExtensions : public testing::Test {
 protected:
  void SetUp() override {
    seen = {};
    saved_ = tnx_glapi;
  }
  void TearDown() override { tnx_glapi = saved_; }

 private:
  GlapiTable saved_;
};

int refuse(const char*, uint32_t) { return 0; }

TEST_F(RegisterExtensions, RegistersEachSlotOnce) {
  tnx_glapi.addEntrypoint = [](const char* name, uint32_t offset) {
    ++seen.byPlace;
    seen.wrong += offset != glFixedEntryCount - 1u + uint32_t(seen.byPlace);
    if (offset == 897) seen.wrong += std::strcmp(name, "glGenerateMipmapEXT") != 0;
    return 1;
  };
  tnx_glapi.addEntrypoint2 = [](const char*, uint32_t, void (*)()) { return seen.byFunction++; };
  __driRegisterExtensions();
  EXPECT_EQ(seen.byPlace, 320);
  EXPECT_EQ(seen.byFunction, 0);
  EXPECT_EQ(seen.wrong, 0);
}

TEST_F(RegisterExtensions, RegistersItsOwnFunctionForAnUnknownName) {
  tnx_glapi.addEntrypoint = refuse;
  tnx_glapi.addEntrypoint2 = [](const char* name, uint32_t, void (*function)()) {
    ++seen.byFunction;
    seen.wrong += dlsym(RTLD_DEFAULT, name) != reinterpret_cast<void*>(function);
    return 1;
  };
  __driRegisterExtensions();
  EXPECT_EQ(seen.byFunction, 320);
  EXPECT_EQ(seen.wrong, 0);
}

TEST_F(RegisterExtensions, ReportsAllFailuresAndEndsTheProcess) {
  tnx_glapi.addEntrypoint = refuse;
  tnx_glapi.addEntrypoint2 = [](const char* name, uint32_t, void (*)()) {
    return int(std::strcmp(name, "glClientActiveVertexStreamZOX") && std::strcmp(name, "glGenerateMipmapEXT"));
  };
  EXPECT_EXIT(__driRegisterExtensions(), testing::ExitedWithCode(255),
              "^\\[mirvo\\] API ERROR: could not register entrypoint for ClientActiveVertexStreamZOX\n"
              "\\[mirvo\\] API ERROR: could not register entrypoint for GenerateMipmapEXT\n$");
}

}  // namespace
