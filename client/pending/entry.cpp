// Stands in for drawables' buffers and for submission: there is no further buffer, and nothing is taken from the command
// buffer, which is then full once.
#include "client/entry/command_buffer.h"
#include "client/entry/drawable.h"
#include "client/pending/pending.h"

extern "C" {
PENDING int tnxX11AllocateAuxBuffer(GLDrawable*, ContextRecord*, int) { return 0; }
PENDING void __glZOXSubmitBM(ContextRecord*) {}
}
