// Checks that a GL function calls its own slot of the dispatch table, and passes all arguments and the result
// unchanged. The routines of a probe table record how they are called; `check` calls a function and compares the
// record.
#pragma once

#include "client/context/dispatch/dispatch_table.h"

enum class Expected {
  Reached,  // the probe table's routine of this function
  Nothing,  // no routine: the call returns 0
};

struct EntryProbe {
  const char* name;  // with the prefix gl
  int slot;
  bool (*ofItsType)(int slot, void (*function)(), Expected);
  bool check(void (*function)(), Expected expected) const { return ofItsType(slot, function, expected); }
};
extern const EntryProbe entryProbes[glEntryCount];

DispatchTable probeTable();
