// Stand-ins for what the interpreter of shaders needs of the vertex area.
#include "client/core/forward.h"
#include "client/pending/pending.h"

struct VertexShaderVariant;

extern "C" {
// There are no vertex shader objects.
PENDING VertexShaderVariant* __TavikTCLVSCurrentVariant(ContextRecord*) { return nullptr; }

// The vertex keeps what the program wrote.
PENDING int __glVertexShaderPostRun(ContextRecord*, SoftwareVertex*) { return 0; }
}
