// What each word in the column `chip` of gl_entries.def stands for: which of four texts a call has. A routine that the
// column asks for must exist.
#pragma once

#define GL_CHIP_NONE(tcl, insert, compare, extreme)
#define GL_CHIP_TCL(tcl, insert, compare, extreme) tcl
#define GL_CHIP_TIMMO(tcl, insert, compare, extreme) insert compare
#define GL_CHIP_BOTH(tcl, insert, compare, extreme) tcl insert compare
#define GL_CHIP_ALL(tcl, insert, compare, extreme) tcl insert compare extreme
#define GL_CHIP_ELEMENT(tcl, insert, compare, extreme) tcl insert
