// GL_CHIP_<value> expands to the variants of a routine that a row of gl_entries.def has in its column `chip`. These
// routines must exist.
#pragma once

#define GL_CHIP_NONE(tcl, insert, compare, extreme)
#define GL_CHIP_TCL(tcl, insert, compare, extreme) tcl
#define GL_CHIP_TIMMO(tcl, insert, compare, extreme) insert compare
#define GL_CHIP_BOTH(tcl, insert, compare, extreme) tcl insert compare
#define GL_CHIP_ALL(tcl, insert, compare, extreme) tcl insert compare extreme
#define GL_CHIP_ELEMENT(tcl, insert, compare, extreme) tcl insert
