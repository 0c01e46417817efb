// Vertex state that glPushAttrib does not save.
#pragma once

#include "client/vertex/arrays.h"
#include "client/vertex/current.h"
#include "client/vertex/curved_grid.h"
#include "client/vertex/derived_lighting.h"
#include "client/vertex/evaluator.h"
#include "client/vertex/feedback.h"
#include "client/vertex/matrix.h"
#include "client/vertex/pn_triangles.h"
#include "client/vertex/vertex_cache.h"

struct VertexState {
  VertexArrayState arrays;
  TransformState transform;
  LightingState lighting;
  EvaluatorState eval;
  FeedbackState feedback;
  SelectionState selection;
  PNTriangleState pnTriangles;
  HosControl curved;
  VertexCacheRecord cache;  // immediate mode
  VertexCacheProcs cacheProcs;
  SoftwareVertex* provoking;  // whose colour a flat primitive takes
};
