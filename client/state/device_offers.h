// What GL offers on some boards and chips only. Enables, queries and the extension string ask here, so that they agree.
#pragma once

#include "client/context/context.h"
#include "client/context/entry/device.h"

inline bool offersImaging() { return __glDevice->asic.workstation && __glDevice->asic.chipClass == 3; }

inline bool offersPNTriangles(const ContextRecord* ctx) {
  return __glDevice->asic.has(SUPPORT_TRANSFORM) && (ctx->options.curvedSurfaces || ctx->options.curvedTriangles);
}
