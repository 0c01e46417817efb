#include "client/shaders/vertex_programs/own_positions.h"

#include "client/shaders/vertex_programs/arb_vertex_program.h"
#include "client/state/stages.h"

bool ownPositionsNeedCorrection(const ContextRecord* ctx) {
  if (!ctx->vertex.transform.viewportCorrected || !vertexStageProgrammed(ctx)) return false;
  // With the option ARB_position_invariant, positions are computed with the fixed-function matrix, which includes the
  // correction.
  return vertexStage(ctx) != VertexStage::arb || !ctx->vertexPrograms.shaders ||
         !vertexProgramShader(ctx)->positionInvariant;
}

Matrix modelviewProjection(const ContextRecord* ctx) {
  const TransformState& transform = ctx->vertex.transform;
  if (!ownPositionsNeedCorrection(ctx)) return transform.modelview[0]->mvp;
  Matrix product;
  __glMultMatrix(&product, &transform.modelview[0]->matrix, &transform.projection->matrix);
  return product;
}
