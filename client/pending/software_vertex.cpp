// Stand-ins for what the interpreter of shaders needs of the vertex area.
#include "client/core/forward.h"
#include "client/pending/pending.h"

extern "C" {
// The vertex keeps what the program wrote.
PENDING int __glVertexShaderPostRun(ContextRecord*, SoftwareVertex*) { return 0; }
}
