#include "client/dispatch/recording_routines.h"

#include <gtest/gtest.h>

#include "client/testing/entry_probe.h"
#include "client/testing/test_context.h"

namespace {

int left;  // how the recording was notified of the last call

class RecordingRoutines : public testing::TestWithParam<DispatchTable* (*)(ContextRecord*)> {
 protected:
  RecordingRoutines() {
    test->dispatch.immediateDispatch = probeTable();
    test->chip.uncompleteTIMMOBuffer = [](ContextRecord*, int type) { left = type; };
    __glSetCurrentDispatch(test.get(), GetParam()(test.get()));
  }
  auto routine(const EntryProbe& entry) {
    return reinterpret_cast<void (*const*)()>(test->dispatch.currentDispatch)[entry.slot];
  }
  TestContext test;
};

TEST_P(RecordingRoutines, NotifyTheRecordingBeforeEveryCall) {
  int count[3] = {};
  for (const EntryProbe& entry : entryProbes) {
    left = 0;
    EXPECT_TRUE(entry.check(routine(entry), Expected::Reached)) << entry.name;
    ++count[left];
  }
  EXPECT_EQ(count[0], 43);
  EXPECT_EQ(count[2], 32);
}

TEST_P(RecordingRoutines, RejectInvalidCallsBetweenBeginAndEnd) {
  test->dirty.inBeginEnd = 1;
  int refused = 0;
  for (const EntryProbe& entry : entryProbes) {
    test->misc.error = 0;
    left = 0;
    if (!entry.check(routine(entry), Expected::Nothing)) continue;
    ++refused;
    EXPECT_EQ(test->misc.error, GLenum(GL_INVALID_OPERATION)) << entry.name;
    EXPECT_EQ(left, 0) << entry.name;
  }
  EXPECT_EQ(refused, 898 - 269);
}

INSTANTIATE_TEST_SUITE_P(Both, RecordingRoutines, testing::Values(recordingTable, replayTable));

TEST(RecordingTables, AreSeparateForEachContext) {
  TestContext first, second;
  recordingTable(first.get())->ArrayElement = nullptr;
  EXPECT_EQ(recordingTable(first.get())->ArrayElement, nullptr);
  EXPECT_EQ(recordingTable(second.get())->ArrayElement, __glInsertStateTIMMO.ArrayElement);
}

}  // namespace
