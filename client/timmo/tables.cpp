// Fills the dispatch tables for recording and replay with the chip's routines.
#include <algorithm>

#include "client/context/timmo/routines.h"

extern "C" {

void __TavikTCLInitializeTIMMO(ContextRecord* ctx) {
  DispatchTable &insert = *recordingTable(ctx), &compare = *replayTable(ctx);
#define GL_ENTRY(slot, name, result, parameters, arguments, imm, list, record, direct, chip) \
  GL_CHIP_##chip(, insert.name = __glim_TavikTCL##name##InsertTIMMO;                         \
                 , compare.name = __glim_TavikTCL##name##CompareTIMMO;, )
#include "client/core/gl_entries.def"
#undef GL_ENTRY
  compare.ArrayElement = __glim_TavikTCLArrayElementCompareTIMMOGeneral;
  installStateCalls(&insert, &compare);
  TimmoFormatRoutines& routines = ctx->timmo->routines;
  std::ranges::copy(TavikArrayElementInsertTIMMOTable, routines.arrayElementInsert);
  std::ranges::copy(TavikArrayElementCompareTIMMOTable, routines.arrayElementCompare);
  std::ranges::copy(TavikDrawArrayInsertTIMMOTable, routines.drawArraysInsert);
  std::ranges::copy(TavikDrawArrayCompareTIMMOTable, routines.drawArraysCompare);
  std::ranges::copy(TavikDrawElementsInsertTIMMOTable, routines.drawElementsInsert);
  std::ranges::copy(TavikDrawElementsCompareTIMMOTable, routines.drawElementsCompare);
}

// Replaces the routines that compare values by those of by-reference mode.
void __TavikTCLInitializeTIMMOEXTREME(ContextRecord* ctx) {
  DispatchTable &insert = *recordingTable(ctx), &compare = *replayTable(ctx);
#define GL_ENTRY(slot, name, result, parameters, arguments, imm, list, record, direct, chip) \
  GL_CHIP_##chip(, , , insert.name = __glim_TavikTCL##name##InsertTIMMOEXTREME;              \
                 compare.name = __glim_TavikTCL##name##CompareTIMMOEXTREME;)
#include "client/core/gl_entries.def"
#undef GL_ENTRY
  TimmoFormatRoutines& routines = ctx->timmo->routines;
  std::fill_n(routines.drawArraysInsert, timmoFormatCount, &__TavikTCLDrawArraysInsertTIMMOEXTREME);
  std::fill_n(routines.drawArraysCompare, timmoFormatCount, &__TavikTCLDrawArraysCompareTIMMOEXTREME);
}
}
