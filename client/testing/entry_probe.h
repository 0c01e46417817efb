// Tells whether a GL function leads where it should: to its own place in the table, with every argument and the result
// unharmed. A probe table notes how its routines are called; `check` calls a function and looks at what was noted.
#pragma once

#include "client/context/dispatch/dispatch_table.h"

enum class Expected {
  Reached,  // the probe table's routine of this function
  Nothing,  // no routine: the call returns 0
};

struct EntryProbe {
  const char* name;  // with its gl
  int slot;
  bool (*ofItsType)(int slot, void (*function)(), Expected);
  bool check(void (*function)(), Expected expected) const { return ofItsType(slot, function, expected); }
};
extern const EntryProbe entryProbes[glEntryCount];

DispatchTable probeTable();
