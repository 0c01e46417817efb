// Test fixtures of the driver: a minimal GL library, and contexts without a screen. A TestContext is current in its
// thread from its creation:
//
//   TestContext test;
//   glDepthFunc(GL_LESS);               // as a program calls it
//   EXPECT_EQ(glGetError(), GL_NO_ERROR);
//   EXPECT_EQ(test->attribs..., ...);   // resulting state
#pragma once

#include <span>
#include <vector>

#include "client/context/context.h"

class TestContext {
 public:
  TestContext();
  ~TestContext();
  TestContext(const TestContext&) = delete;
  TestContext& operator=(const TestContext&) = delete;

  ContextRecord* operator->() const { return record_; }
  ContextRecord* get() const { return record_; }
  void makeCurrent() const;

  // The packets in the command buffer, which is plain memory.
  std::span<const std::uint32_t> packets() const;

 private:
  ContextRecord* record_;
  std::vector<std::uint32_t> memory_;
  IndirectBuffer buffer_;
  std::uint32_t owner_ = 1;
  Stamp age_ = 0;
};

// A context that is initialised like a program's, but has no drawable.
struct WholeContext : TestContext {
  WholeContext();
  ~WholeContext();
  GLenum error() const;  // returns and clears the error
};

// What the driver has passed to the test's GL library in this thread.
struct TestGlLibrary {
  void* context;
  void* dispatch;  // as the library gets it: one word after the start of a DispatchTable
  int dispatchChanges;
  int multithreadChecks;
};
extern thread_local TestGlLibrary testGlLibrary;
