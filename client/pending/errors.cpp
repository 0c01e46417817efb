// Stands in for the record of GL errors. Nobody can ask for an error yet, so none has to be kept.
#include "client/state/errors.h"

extern "C" __attribute__((weak, section("pending"))) void __glSetError(GLenum) {}
