// Display lists.
#pragma once

struct DisplayList;

struct DisplayListState {
  DisplayList* compiling;  // null outside glNewList and glEndList
};
