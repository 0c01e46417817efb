// Stand-ins for what the interpreter of shaders needs of the vertex and texture areas.
#include "client/core/forward.h"
#include "client/pending/pending.h"

struct VertexShaderVariant;

extern "C" {
// There are no vertex shader objects.
PENDING VertexShaderVariant* __TavikTCLVSCurrentVariant(ContextRecord*) { return nullptr; }

// The vertex keeps what the program wrote.
PENDING int __glVertexShaderPostRun(ContextRecord*, SoftwareVertex*) { return 0; }

// Everything lies at one corner of one face.
PENDING int __glSetCubeMapCoords(TextureObject*, float, float, float, float* s, float* t) {
  *s = *t = 0;
  return 0;
}
PENDING void __glTweakCubeMapCoords(float, float, int, float, float, int, float* difference) {
  difference[0] = difference[1] = 0;
}
}
