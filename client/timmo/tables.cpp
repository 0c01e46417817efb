// The entries of the chip's path in the two tables of a context that records frames.
#include <algorithm>

#include "client/context/timmo/routines.h"
#include "client/dispatch/linked_entries.h"

extern "C" void installStateCalls(DispatchTable* insert, DispatchTable* compare);

namespace {

template <class Routine>
void copyTable(Routine (&routines)[timmoFormatCount], const Routine* table) {
  if (table) std::copy_n(table, timmoFormatCount, routines);
}

}  // namespace

extern "C" {

void __TavikTCLInitializeTIMMO(ContextRecord* ctx) {
  DispatchTable &insert = *recordingTable(ctx), &compare = *replayTable(ctx);
#define GL_ENTRY(slot, name, ...)                             \
  putLinked(insert.name, __glim_TavikTCL##name##InsertTIMMO); \
  putLinked(compare.name, __glim_TavikTCL##name##CompareTIMMO);
#include "client/core/gl_entries.def"
#undef GL_ENTRY
  compare.ArrayElement = __glim_TavikTCLArrayElementCompareTIMMOGeneral;
  installStateCalls(&insert, &compare);
  TimmoFormatRoutines& routines = ctx->timmo->routines;
  copyTable(routines.arrayElementInsert, TavikArrayElementInsertTIMMOTable);
  copyTable(routines.arrayElementCompare, TavikArrayElementCompareTIMMOTable);
  copyTable(routines.drawArraysInsert, TavikDrawArrayInsertTIMMOTable);
  copyTable(routines.drawArraysCompare, TavikDrawArrayCompareTIMMOTable);
  copyTable(routines.drawElementsInsert, TavikDrawElementsInsertTIMMOTable);
  copyTable(routines.drawElementsCompare, TavikDrawElementsCompareTIMMOTable);
}

// Replaces the entries that compare values by those of by-reference mode.
void __TavikTCLInitializeTIMMOEXTREME(ContextRecord* ctx) {
  DispatchTable &insert = *recordingTable(ctx), &compare = *replayTable(ctx);
#define GL_ENTRY(slot, name, ...)                                    \
  putLinked(insert.name, __glim_TavikTCL##name##InsertTIMMOEXTREME); \
  putLinked(compare.name, __glim_TavikTCL##name##CompareTIMMOEXTREME);
#include "client/core/gl_entries.def"
#undef GL_ENTRY
  TimmoFormatRoutines& routines = ctx->timmo->routines;
  std::fill_n(routines.drawArraysInsert, timmoFormatCount, __TavikTCLDrawArraysInsertTIMMOEXTREME);
  std::fill_n(routines.drawArraysCompare, timmoFormatCount, __TavikTCLDrawArraysCompareTIMMOEXTREME);
}
}
