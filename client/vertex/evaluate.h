// Evaluates a point of the enabled maps, and makes the GL calls that set its attributes.
#pragma once

#include "client/context/context.h"

// Attributes of an evaluated point, for reuse by the next row.
struct EvalVertexRecord {
  enum : std::uint32_t { COLOR = 1, NORMAL = 2, TEXCOORD = 4, VERTEX_3 = 8, VERTEX_4 = 16 };
  std::uint32_t has;
  int coordinates;  // components of texCoord
  float color[4], normal[4], texCoord[4], position[4];
};

// Dispatch table for calls with evaluated values.
const DispatchTable& evaluatedCalls(const ContextRecord* ctx);

// Restores the current colour, normal and texture coordinate after evaluators have changed them.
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
// `record` receives the attributes; can be null.
void __glEvalMaps2(ContextRecord* ctx, float u, float v, EvalVertexRecord* record);
}
void replayEvaluated(ContextRecord* ctx, const EvalVertexRecord& record);
