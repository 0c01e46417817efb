// Which of a program's pages were written, as the kernel sees it: also by other threads and by system calls. One
// question costs as much as reading some 150 vertices.
//
// What it does not see: transfers into memory that a device was given before the first question about it.
#pragma once

#include <cstddef>
#include <cstdint>

#include "client/core/forward.h"

extern "C" {
// Can pages be watched in this process? The first context settles it.
int __glZOXInitializePTE(ContextRecord* ctx);

// A number for all pages of a range. While it stays the same nothing was written there; ask before reading what is to
// be compared. 0: not known.
std::uint64_t __glZOXCheckPTE(const void* address, std::size_t bytes);

void __glZOXCleanupPTE();  // lets all memory go; later questions begin anew
}
