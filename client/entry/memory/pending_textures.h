#pragma once

#include "client/core/forward.h"

// Generates the missing mipmap levels of the bound textures and uploads large textures level by level. The hardware
// lock is released in between, so the caller must not have read any shared object yet.
void finishPendingTextures(ContextRecord* ctx);
