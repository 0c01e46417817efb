// Stands in for vertex state. Nothing is lit yet, so nothing has to be derived from a material.
#include "client/pending/pending.h"
#include "client/state/errors.h"
#include "client/vertex/derived_lighting.h"
#include "client/vertex/matrix.h"

extern "C" {
PENDING void __glValidateMaterial(ContextRecord*, int, int) {}
PENDING void __glWindowPos2(ContextRecord*, const float*) { __glSetError(GL_INVALID_OPERATION); }
PENDING void __glWindowPos3(ContextRecord*, const float*) { __glSetError(GL_INVALID_OPERATION); }
}
