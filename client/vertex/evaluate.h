// One point of the enabled maps, as the calls that a program would make for it.
#pragma once

#include "client/context/context.h"

// What a point of a surface was, for the neighbour that needs it again.
struct EvalVertexRecord {
  enum : std::uint32_t { COLOR = 1, NORMAL = 2, TEXCOORD = 4, VERTEX_3 = 8, VERTEX_4 = 16 };
  std::uint32_t has;
  int coordinates;  // of the texture coordinate
  float color[4], normal[4], texCoord[4], position[4];
};

// The table that evaluated values go through.
const DispatchTable& evaluatedCalls(const ContextRecord* ctx);

// Evaluating leaves the current colour, normal and texture coordinate as they were.
class KeepCurrentValues {
 public:
  explicit KeepCurrentValues(ContextRecord* ctx);
  ~KeepCurrentValues();
  KeepCurrentValues(const KeepCurrentValues&) = delete;
  KeepCurrentValues& operator=(const KeepCurrentValues&) = delete;

 private:
  ContextRecord* ctx_;
  float color_[4], normal_[4], texCoord_[4];
};

extern "C" {
void __glEvalMaps1(ContextRecord* ctx, float u);
// `record` may be null.
void __glEvalMaps2(ContextRecord* ctx, float u, float v, EvalVertexRecord* record);
}
void replayEvaluated(ContextRecord* ctx, const EvalVertexRecord& record);
