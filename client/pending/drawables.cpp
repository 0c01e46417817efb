// Stand in for what a context asks of its drawable.
#include "client/core/context.h"
#include "client/entry/drawable.h"
#include "client/pending/pending.h"

extern "C" {
PENDING int __glDrawingToFront(ContextRecord*) { return 0; }
}
