// Front buffers that lie beside the window, because their pixels have samples or others cover them. Flushes bring them to
// the window when something was drawn: submissions look through their packets for that.
#pragma once

#include "client/core/forward.h"

// The processor draws without telling. It is called before the last wait for the chip, which may have to copy.
void giveFrontToProcessor(ContextRecord* ctx);
