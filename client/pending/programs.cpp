// Stands in for vertex programs: a text is read, so that its author learns what is wrong with it, and then refused.
#include "client/pending/pending.h"
#include "client/shaders/arb/program_table.h"
#include "client/shaders/arb/vertex_text.h"
#include "client/state/errors.h"

extern "C" PENDING void __glVertexProgramString(ContextRecord* ctx, GLenum, std::string_view text) {
  PPStream stream;
  __glParseVertexProgramString(ctx, text, false, stream);
  __glSetError(GL_INVALID_OPERATION);
}
