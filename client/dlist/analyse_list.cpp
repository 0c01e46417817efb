// Selects the optimiser passes that are worth running on a list. These are cheap heuristics: each pass checks for
// itself what it can do.
#include <algorithm>

#include "client/dlist/list_optimizer.h"
#include "client/dlist/rewrite_list.h"

namespace {

enum Class : std::uint8_t {
  BEGIN,
  END,
  VERTEX,    // two or three components
  VERTEX_4,  // its w need not be 1: boxes cannot contain it
  EVALUATOR,
  RECTANGLE,
  COLOR,
  MATERIAL,
  ATTRIBUTE,
  CALL,
  MATRIX,
  OTHER,
};

consteval OpcodeClasses __glDlistOptInitAnalysisClasses() {
  OpcodeClasses classes;
  classes.fill(OTHER);
  const auto set = [&classes](int first, int last, Class is) {
    for (int opcode = first; opcode <= last; ++opcode) classes[static_cast<std::size_t>(opcode)] = is;
  };
  set(LIST_CallList, LIST_CallLists, CALL);
  set(LIST_Begin, LIST_Begin, BEGIN);
  set(LIST_End, LIST_End, END);
  set(LIST_Color3fv, LIST_Color4ubv, COLOR);
  set(LIST_Normal3fv, LIST_Normal3fv, ATTRIBUTE);
  set(LIST_Rectfv, LIST_Rectfv, RECTANGLE);
  set(LIST_TexCoord1fv, LIST_TexCoord4fv, ATTRIBUTE);
  set(LIST_Vertex2fv, LIST_Vertex3fv, VERTEX);
  set(LIST_Vertex4fv, LIST_Vertex4fv, VERTEX_4);
  set(LIST_Materialfv, LIST_Materialiv, MATERIAL);
  set(LIST_EvalCoord1fv, LIST_EvalPoint2, EVALUATOR);
  set(LIST_Frustum, LIST_MultMatrixf, MATRIX);
  set(LIST_Ortho, LIST_Translatef, MATRIX);
  set(LIST_LoadTransposeMatrixfARB, LIST_MultTransposeMatrixfARB, MATRIX);
  set(LIST_MultiTexCoord1fvARB, LIST_MultiTexCoord4fvARB, ATTRIBUTE);
  return classes;
}
constexpr OpcodeClasses classes = __glDlistOptInitAnalysisClasses();

// Is all drawing in one sequence, with only attributes in between? 0: nothing drawn yet, 1: in a primitive, 2: between
// two primitives, 3: after the sequence, 4: no.
enum Column : std::uint8_t { ON_BEGIN, ON_END, ON_VERTEX, ON_ATTRIBUTE, ON_RECTANGLE, ON_REFUSED, ON_OTHER };
constexpr std::uint8_t nextState[5][7] = {
    {1, 0, 4, 0, 2, 4, 0}, {1, 2, 1, 1, 2, 4, 4}, {1, 2, 4, 2, 2, 4, 3}, {3, 3, 4, 3, 4, 4, 3}, {4, 4, 4, 4, 4, 4, 4}};

constexpr Column columnOf(Class is) {
  switch (is) {
    case BEGIN:
      return ON_BEGIN;
    case END:
      return ON_END;
    case VERTEX:
      return ON_VERTEX;
    case VERTEX_4:
    case EVALUATOR:
      return ON_REFUSED;
    case RECTANGLE:
      return ON_RECTANGLE;
    case COLOR:
    case MATERIAL:
    case ATTRIBUTE:
      return ON_ATTRIBUTE;
    default:
      return ON_OTHER;
  }
}

// Counts how often a primitive sets an attribute: in total, and before its first vertex (`early`).
struct Count {
  std::uint32_t early, all;
  bool once() const { return early && early == all; }
};

class Analysis {
 public:
  void take(const ListRecord& record) {
    const auto is = static_cast<Class>(classes[record.opcode & 0x1FF]);
    state_ = nextState[state_][columnOf(is)];
    switch (is) {
      case BEGIN:
        return begin(record);
      case END:
        return end();
      case VERTEX_4:
      case VERTEX:
        if (is == VERTEX_4) refused_ |= LIST_TREES | LIST_LOCAL_BOXES;
        ++vertices_;
        ++inPrimitive_;
        run_ += inside_;
        return;
      case RECTANGLE:
        vertices_ += 2;
        longestRun_ = std::max(longestRun_, run_ += 2);
        return;
      case COLOR:
        return count(colors_);
      case MATERIAL:
        return count(materials_);
      case EVALUATOR:
        refused_ |= LIST_TREES | LIST_LOCAL_BOXES;
        run_ = 0;
        return;
      case CALL:
        inside_ = false;
        run_ = 0;
        return;
      case MATRIX:
        run_ = 0;
        return;
      default:
        return;
    }
  }

  std::uint32_t passes(const ListOptimizerSettings& settings) const {
    std::uint32_t found = found_;
    if (vertices_ >= settings.boxVertices) {
      if (state_ == 2 || state_ == 3) {
        found |= LIST_TREES | LIST_GLOBAL_BOX;
        if (longestRun_ >= settings.localBoxVertices && primitives_ > 1) found |= LIST_LOCAL_BOXES;
      }
      if (longestRun_ >= settings.boxVertices) {
        if (primitives_ > 1 || !(found & LIST_GLOBAL_BOX)) found |= LIST_LOCAL_BOXES;
        found |= LIST_TREES;
      }
    }
    return found & settings.passes & ~refused_;
  }
  std::uint32_t primitives() const { return primitives_; }

 private:
  void begin(const ListRecord& record) {
    GLenum mode;
    std::memcpy(&mode, record.payload, sizeof mode);
    found_ |= LIST_PACK | LIST_MERGE | LIST_GATHER | LIST_TREES | LIST_CHIP_BUFFERS;
    if (mode == GL_LINES || mode == GL_TRIANGLES) found_ |= LIST_INDEX;
    inside_ = true;
    ++primitives_;
    inPrimitive_ = 0;
    colors_ = materials_ = {};
  }
  void end() {
    if (!inside_) return;
    inside_ = false;
    longestRun_ = std::max(longestRun_, run_);
    const bool one = !colors_.early != !materials_.early;
    if (inPrimitive_ >= 2 && one && (colors_.once() || materials_.once())) found_ |= LIST_HOIST;
  }
  void count(Count& of) const {
    ++of.all;
    of.early += !inPrimitive_;
  }

  std::uint8_t state_ = 0;
  bool inside_ = false;
  std::uint32_t found_ = 0, refused_ = 0;
  std::uint32_t primitives_ = 0, vertices_ = 0, inPrimitive_ = 0, run_ = 0, longestRun_ = 0;
  Count colors_{}, materials_{};
};

}  // namespace

extern "C" void __glDlistOptAnalyseList(ContextRecord* ctx, DisplayList* list, ListAnalysis* analysis) {
  *analysis = {};
  list->bytes = 0;
  for (const DisplayListBlock* block = list->first; block; block = block->next) list->bytes += block->used;
  if (!ctx->lists.optimizer.passes) return;
  Analysis found;
  for (ListRecords at(list->first); !at.atEnd(); at.next()) found.take(at.record());
  analysis->passes = found.passes(ctx->lists.optimizer);
  analysis->primitives = found.primitives();
}
