// Stands in for what the vertex-shader front ends make of a finished vertex: it keeps what the program wrote.
#include "client/core/forward.h"

extern "C" __attribute__((weak, section("pending"))) int __glVertexShaderPostRun(ContextRecord*, SoftwareVertex*) {
  return 0;
}
