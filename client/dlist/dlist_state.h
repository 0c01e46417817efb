// Display lists.
#pragma once

#include "client/core/forward.h"

struct DisplayList;

struct DisplayListState {
  GLuint name;    // of the list being compiled; 0 none
  GLenum mode;    // GL_COMPILE or GL_COMPILE_AND_EXECUTE; 0 none
  DisplayList* compiling;  // null outside glNewList and glEndList
};

extern "C" {
int __glInitDlistState(ContextRecord* ctx);  // 0: out of memory
void __glFreeDlistState(ContextRecord* ctx, int freeLists);
void __glShareDlist(ContextRecord* ctx, ContextRecord* other);
}
