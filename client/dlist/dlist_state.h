// Display lists.
#pragma once

struct ContextRecord;
struct DisplayList;

struct DisplayListState {
  DisplayList* compiling;  // null outside glNewList and glEndList
};

extern "C" {
int __glInitDlistState(ContextRecord* ctx);  // 0: out of memory
void __glFreeDlistState(ContextRecord* ctx, int freeLists);
void __glShareDlist(ContextRecord* ctx, ContextRecord* other);
}
