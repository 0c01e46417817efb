// Stands in for vertex state. Nothing is lit yet, so nothing has to be derived from a material.
#include "client/pending/pending.h"
#include "client/vertex/derived_lighting.h"

extern "C" {
PENDING void __glValidateMaterial(ContextRecord*, int, int) {}
}
