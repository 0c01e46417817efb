// Which of a fragment's colours count.
#pragma once

#include "client/context/context.h"

// The alpha test looks at the first one even where glDrawBuffer(GL_NONE) leaves no buffer to take it.
inline bool hasOutput(const ContextRecord* ctx, int i) { return !i || ctx->procs.drawBufferRecord[i]; }
