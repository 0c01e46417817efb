// What the driver's tests stand on: a GL library of a few lines, and contexts without a screen. A TestContext is
// current in its thread from its creation on:
//
//   TestContext test;
//   glDepthFunc(GL_LESS);               // as a program calls it
//   EXPECT_EQ(glGetError(), GL_NO_ERROR);
//   EXPECT_EQ(test->attribs..., ...);   // what it did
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

  // The packets that lie in the command buffer, which is plain memory.
  std::span<const std::uint32_t> packets() const;

 private:
  ContextRecord* record_;
  std::vector<std::uint32_t> memory_;
  IndirectBuffer buffer_;
  std::uint32_t owner_ = 1;
  Stamp age_ = 0;
};

// With everything that a program's context has, save a drawable.
struct WholeContext : TestContext {
  WholeContext();
  ~WholeContext();
  GLenum error() const;  // and none from then on
};

// What the driver told the stand-in GL library in this thread.
struct TestGlLibrary {
  void* context;
  void* dispatch;  // as the library gets it: one word behind the beginning of a DispatchTable
  int dispatchChanges;
  int multithreadChecks;
};
extern thread_local TestGlLibrary testGlLibrary;
