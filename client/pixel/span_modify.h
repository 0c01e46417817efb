// Lookup tables with the result of pixel transfer for each byte value. Out of memory: their valid flag stays off.
#pragma once

#include "client/context/pixel/transfer_state.h"

float mapColor(const PixelMap& map, float value);  // the map must have an entry

extern "C" {
void __glBuildRGBAModifyTables(ContextRecord* ctx, PixelModifyState* modify);
void __glBuildItoIModifyTables(ContextRecord* ctx, PixelModifyState* modify);
void __glBuildItoRGBAModifyTables(ContextRecord* ctx, PixelModifyState* modify);
}
