// Stands in for vertex programs: every one is refused.
#include "client/pending/pending.h"
#include "client/shaders/arb/program_table.h"
#include "client/state/errors.h"

extern "C" PENDING void __glVertexProgramString(ContextRecord*, GLenum, std::string_view) {
  __glSetError(GL_INVALID_OPERATION);
}
