// Restores hints, for glPopAttrib.
#pragma once

#include "client/context/context.h"

void restoreHintState(ContextRecord* ctx, const HintAttribs& hints);
